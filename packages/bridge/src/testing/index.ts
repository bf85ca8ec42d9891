// For tests that need the real `varlo-bridge`: `const bridge = await startTestBridge(host, ana)`.
export * from './claudeRun'
export * from './temporaryFolder'
export * from './testBridge'
