import { api } from '@varlo/backend/api'
import { expect, it } from 'vitest'
import { button, docText, openChannel, openFiles, openTeam } from './support'

it('takes back by Ctrl+Z only what was written in the focused field', async () => {
  const { ana, ben } = await openTeam(['Ana'], { others: ['Ben'] })
  const { page } = ana
  const { keyboard } = page
  const undo = async (times: number) => {
    for (let count = 0; count < times; count++) await keyboard.press('Control+z')
  }

  const box = await openChannel(page)
  await box.pressSequentially('Half a message')
  await button(page.locator('.sidebar'), 'New task').click()
  const title = page.getByLabel('Title')
  await title.pressSequentially('Feries')
  await undo('Feries'.length + 2)
  expect([await title.inputValue(), await box.inputValue()]).toEqual(['', 'Half a message'])
  await keyboard.press('Control+Shift+z')
  await title.and(page.locator(':focus')).waitFor()
  await keyboard.press('Escape')
  await title.waitFor({ state: 'detached' })
  await keyboard.type('!')
  await undo(1)
  expect(await box.inputValue()).toBe('Half a message')

  const projectId = await ana.mutation(api.projects.create, { name: 'Ferry', repos: [] })
  const { fileId } = await ana.mutation(api.files.save, { projectId, name: 'a.md', content: 'Cars first.' })
  await ben.mutation(api.comments.add, { fileId, body: 'And bikes?', pin: { kind: 'file' } })
  await openFiles(page, 'Ferry')
  const doc = docText(page)
  await doc.getByText('Cars').click()
  await keyboard.press('End')
  await keyboard.type(' Then bikes.')
  await page.getByRole('group', { name: 'Comment 1' }).click()
  await button(page, 'Resolve').click()
  await page.getByText('No open comments.').waitFor()
  await undo(1)
  expect(await doc.textContent()).toBe('Cars first. Then bikes.')
  await doc.getByText('Cars').click()
  await undo(1)
  expect(await doc.textContent()).toBe('Cars first.')
  await keyboard.press('Control+y')
  expect(await doc.textContent()).toBe('Cars first. Then bikes.')
})
