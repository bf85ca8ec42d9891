import { expect, it } from 'vitest'
import { repoOptions } from './repoOptions'

const WIDGETS = { repo: 'github.com/acme/widgets', fullName: 'acme/widgets', private: true, archived: false }

it.each([
  ['a typed repository', 'acme/gears', [], [], [{ repo: 'github.com/acme/gears' }]],
  ['nothing for a single word', 'gears', [], [], []],
  [
    'only the synced one for another form of it',
    'Acme/Widgets.git',
    [WIDGETS],
    [],
    [{ repo: WIDGETS.repo, synced: WIDGETS }],
  ],
  ['nothing that is chosen already', 'https://github.com/acme/widgets', [WIDGETS], ['github.com/Acme/widgets'], []],
])('the repository picker offers %s', (_what, text, found, chosen, options) => {
  expect(repoOptions(text, found, chosen)).toEqual(options)
})
