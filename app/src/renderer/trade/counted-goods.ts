/** The question before a document is posted whose goods were counted after its date. */
import type { Payload } from '../../api'
import { api, confirmBox } from '../frame'

type Question = 'bills:counted' | 'invoices:counted'

/** Asks whether to post the document all the same. Fails if the person would rather not. */
export async function askOfCounted(question: Question, goods: Payload<Question>): Promise<void> {
  const doubts = await api(question, goods)
  if (!doubts.length || (await confirmBox(doubts.join(' '), { yes: 'Post it all the same', danger: true }))) return
  throw new Error('Nothing was posted.')
}
