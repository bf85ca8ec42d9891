// For tests that need the real `varlo-bridge`: `const bridge = await startTestBridge(host, ana)`.
export * from './testing/claudeRun'
export * from './testing/temporaryFolder'
export * from './testing/testBridge'
