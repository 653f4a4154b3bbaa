/**
 * Does each call once, however often it arrives. A caller who has lost the answer may ask again, even much later, and
 * gets the same answer. The answers are remembered as long as the books are open.
 */
import { shaOfText } from './fingerprint'
import type { Books } from './ledger/books'

export interface Repeatable {
  /** What the caller names the call by. It stays the same when the call is repeated. */
  mark: string
  /** All that is asked for. A call that asks for something else under the same mark is refused. */
  asked: unknown
}

type Refusal = { ok: false; error: string }

interface Done {
  asked: string
  answer: Promise<unknown>
  /** The length of the answer as JSON; 0 until it is there. */
  length: number
}

/** The calls that were done in one company, by their marks, the oldest first. */
interface Memory {
  calls: Map<string, Done>
  /** The length of all their answers together. */
  length: number
}

const memories = new WeakMap<Books, Memory>()
/** More calls than an office makes in a month. */
const CALLS_MAX = 50_000
const LENGTH_MAX = 50_000_000

const ANOTHER_CALL: Refusal = {
  ok: false,
  error: 'Something else was already asked for under the same key, so nothing was done. Give each call its own key.',
}

/** Refusals and failures are not remembered, since the call may be allowed by then. */
export async function doneOnce<Reply extends { ok: boolean }>(
  books: Books,
  { mark, asked }: Repeatable,
  begin: () => Promise<Reply>,
): Promise<Reply | Refusal> {
  const memory = memories.get(books) ?? { calls: new Map(), length: 0 }
  memories.set(books, memory)
  // Only fingerprints are kept, which are short whatever the caller sends.
  const name = shaOfText(mark)
  const fingerprint = shaOfText(JSON.stringify(asked))
  const known = memory.calls.get(name)
  if (known) return known.asked === fingerprint ? (known.answer as Promise<Reply>) : ANOTHER_CALL

  const answer = begin()
  memory.calls.set(name, { asked: fingerprint, answer, length: 0 })
  try {
    const reply = await answer
    if (reply.ok) remember(memory, name, JSON.stringify(reply).length)
    else memory.calls.delete(name)
    return reply
  } catch (failure) {
    memory.calls.delete(name)
    throw failure
  }
}

function remember(memory: Memory, name: string, length: number): void {
  const call = memory.calls.get(name)
  if (!call) return
  call.length = length
  memory.length += length
  makeRoom(memory)
}

/**
 * Forgets the oldest calls where there are too many, and the longest answers where all together would fill the memory.
 * Those only list something, such as the statements of all customers, and change nothing if they are asked for again.
 */
function makeRoom(memory: Memory): void {
  const forget = (name: string, { length }: Done) => {
    memory.calls.delete(name)
    memory.length -= length
  }
  const [oldest] = memory.calls
  if (oldest && memory.calls.size > CALLS_MAX) forget(...oldest)
  if (memory.length <= LENGTH_MAX) return
  for (const call of [...memory.calls].sort(([, one], [, other]) => other.length - one.length)) {
    if (memory.length <= LENGTH_MAX) return
    forget(...call)
  }
}
