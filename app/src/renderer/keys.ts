/** What differs on a Mac, in the words that the window says. */
export const IS_MAC = navigator.platform.startsWith('Mac')

/** The key that is held down with others, as the keyboard bears it: "Ctrl+I" is "Cmd+I" on a Mac. */
export const CTRL = IS_MAC ? 'Cmd' : 'Ctrl'
