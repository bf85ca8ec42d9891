import { execFileSync } from 'node:child_process'
import { mkdirSync } from 'node:fs'

/** A real git repository, in which each turn's work is kept as a tree. */
export class Repository {
  constructor(readonly root: string) {
    mkdirSync(root, { recursive: true })
    this.git('init', '--quiet')
  }

  snapshot(): string {
    this.git('add', '--all')
    return this.git('write-tree').trim()
  }

  diff(from: string, to: string): string {
    return this.git('diff', from, to)
  }

  changedFiles(from: string, to: string): { path: string; additions: number; deletions: number }[] {
    const lines = this.git('diff', '--numstat', from, to).split('\n').filter(Boolean)
    return lines.map((line) => {
      const [additions, deletions, path = ''] = line.split('\t')
      return { path, additions: Number(additions), deletions: Number(deletions) }
    })
  }

  private git(...words: string[]): string {
    const env = { PATH: process.env.PATH, GIT_CONFIG_GLOBAL: '/dev/null' }
    return execFileSync('git', words, { cwd: this.root, env, encoding: 'utf8', maxBuffer: 2 ** 26 })
  }
}
