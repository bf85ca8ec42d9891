export { EmojiPicker } from './EmojiPicker'
export { type PickerPlace, pickerPlace } from './pickerPlace'
