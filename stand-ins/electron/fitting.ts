/** Events aside, whatever we have of a part of Electron must fit its published types. */
export type Fitting<Part> = { [Name in Exclude<keyof Part, keyof NodeJS.EventEmitter | 'prototype'>]?: Part[Name] }
