/** Who asks from elsewhere than this program's own window: another computer of the office, or a program with a key. */
import { AsyncLocalStorage } from 'node:async_hooks'

export type Outsider = 'guest' | 'key'

const asking = new AsyncLocalStorage<Outsider>()

/** Runs a call for them. */
export const askedBy = <Result>(who: Outsider, call: () => Result): Result => asking.run(who, call)

/** Who makes the call that is running; undefined for the window. */
export const outsider = (): Outsider | undefined => asking.getStore()
