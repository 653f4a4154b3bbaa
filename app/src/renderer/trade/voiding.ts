/** Taking a document out of the books: its entry is reversed, and it stays in its list. */
import { dateField, today } from '../frame'

/** Asks for the day of the reversal. One that is dated ahead cannot be taken back before it was there. */
export const voidingDate = (dated: string) =>
  dateField('Date of the reversal', dated > today() ? dated : today(), {
    hint:
      dated < today() &&
      `It counts until that day. If it was a mistake from the beginning, type its own date, ${dated}.`,
  })
