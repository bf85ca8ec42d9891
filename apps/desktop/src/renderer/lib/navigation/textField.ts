// A picker has a hidden one.
export const TEXT_FIELD =
  'textarea, [contenteditable="true"], input:not([type="checkbox"], [type="radio"], [type="range"], [aria-hidden="true"])'
