import { expect, it } from 'vitest'
import { isHardToUndo } from './hardToUndo'

it.each([
  ...[
    'rm x',
    '/bin/rm -r x',
    'find . -name x -delete',
    'sh -c "cd x && rm *"',
    'Remove-Item x',
    'psql -c "DROP TABLE x"',
  ],
  ...[
    'git push -f',
    'git push origin +main',
    'git push origin :old',
    'git -C x push --force-with-lease',
    'git reset --hard',
  ],
  ...['npm publish', 'docker push x', 'gh release create v1', 'npm run deploy:web', './deploy.sh', 'vercel --prod'],
  ...['git checkout .', 'git checkout HEAD -- src', 'git restore .', 'docker compose -f x.yml down -v', 'dropdb x'],
  ...['npx prisma migrate reset', 'redis-cli FLUSHALL', 'aws s3 rb s3://x', 'shutdown now'],
  ...['sudo ls', 'kubectl apply -f x', 'make &&\n  sudo make install'],
])('%s is hard to undo', (command) => {
  expect(isHardToUndo(command)).toBe(true)
})

it.each([
  ...['ls', 'npm test', 'npm install ics', 'git push', 'git push -u origin new-form', 'git commit -m "Format dates"'],
  ...[
    'docker run --rm x',
    'cat src/farm.ts',
    'git checkout -b deployed',
    'git checkout main',
    'docker compose down',
    'cargo build --release',
  ],
])('%s is not', (command) => {
  expect(isHardToUndo(command)).toBe(false)
})

it('judges a long text that repeats such words at once', () => {
  const start = performance.now()
  expect(isHardToUndo('then git push it to main. '.repeat(1500))).toBe(false)
  expect(performance.now() - start).toBeLessThan(1000)
})
