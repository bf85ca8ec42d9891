import { createStore, type Store } from '../react/store'
import { readStoredJson } from './storedJson'
import { openedUnsavedTexts, openUnsavedTexts, type UnsavedTexts } from './unsavedTexts'

const KEY = 'varlo.unsent.'

/** What a kind of box holds. */
export interface BoxKind<Value> {
  empty: Value
  isEmpty: (value: Value) => boolean
  /** From storage, where it may be anything. */
  read: (stored: unknown) => Value | undefined
  /** What was left from earlier, ahead of what was written before that was read. */
  join: (earlier: Value, since: Value) => Value
}

const boxes = new Map<string, Store<unknown>>()

/**
 * What someone wrote in a box and hasn't sent. It outlasts the view, the window and the app, and is for its writer alone;
 * a box that is emptied leaves nothing behind.
 */
export function unsentIn<Value>(writer: string, place: string, kind: BoxKind<Value>): Store<Value> {
  const name = `${writer} ${place}`
  const box = (boxes.get(name) as Store<Value> | undefined) ?? openBox(writer, KEY + place, kind)
  boxes.set(name, box as Store<unknown>)
  return box
}

export function joinTexts(earlier: string, since: string): string {
  return since === '' ? earlier : `${earlier}\n${since}`
}

function openBox<Value>(writer: string, key: string, kind: BoxKind<Value>): Store<Value> {
  const left = (texts: UnsavedTexts) => kind.read(readStoredJson(key, texts.of(writer)))
  const opened = openedUnsavedTexts()
  const box = createStore((opened && left(opened)) ?? kind.empty)

  function keep(texts: UnsavedTexts): void {
    const value = box.read()
    if (kind.isEmpty(value)) texts.of(writer).remove(key)
    else texts.of(writer).write(key, JSON.stringify(value))
  }

  function follow(texts: UnsavedTexts): void {
    box.subscribe(() => keep(texts))
    keep(texts)
  }

  if (opened) follow(opened)
  else {
    void openUnsavedTexts().then((texts) => {
      const earlier = left(texts)
      if (earlier !== undefined) box.write(kind.isEmpty(box.read()) ? earlier : kind.join(earlier, box.read()))
      follow(texts)
    })
  }
  return box
}
