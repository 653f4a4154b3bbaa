/** "1 line", "2 lines"; "1 entry is", "2 entries are". */
export const counted = (count: number, one: string, many = `${one}s`): string => `${count} ${count === 1 ? one : many}`
