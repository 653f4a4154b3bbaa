/** The names of keys, which differ on a Mac. */
export const IS_MAC = navigator.platform.startsWith('Mac')

/** The key that is held down for shortcuts: "Ctrl+I" is "Cmd+I" on a Mac. */
export const CTRL = IS_MAC ? 'Cmd' : 'Ctrl'
