/**
 * Tells the person once that the program now posts some things to other accounts. This concerns companies that were
 * imported from another program by an older version.
 */
import type { Answer } from '../../api'
import { api, apiIfMay, counted, deed, done, html, modal, moneyIfAny, note, opens, overview, table } from '../frame'
import { DUTIES } from './duties'

type Moved = Answer<'accounts:changes'>[number]

overview.accounts = async () => {
  const { length } = (await apiIfMay('accounts:changes')) ?? []
  if (!length) return {}
  return {
    waiting: [
      {
        urgency: 'warn',
        title: `${counted(length, 'kind')} of posting ${length === 1 ? 'goes' : 'go'} to another account now`,
        detail: 'Your accounts came with numbers of their own. Look at what has changed',
        open: opens(showMoved),
      },
    ],
  }
}

const showMoved = (): Promise<void> =>
  modal(async (close) => ({
    title: 'What posts elsewhere from now on',
    body: html`<p>This program used to go by the numbers of accounts. Yours came with the company, and some of their numbers
        mean something else. From now on their names decide.</p>
      ${table({
        label: 'What posts elsewhere from now on',
        rows: await api('accounts:changes'),
        columns: [
          { head: 'What', cell: ({ purpose }) => wordsFor(purpose) },
          { head: 'Until now', cell: ({ before: { code, name } }) => `${code} ${name}` },
          { head: 'Posted to it', class: 'n', cell: ({ posted }) => moneyIfAny(Math.abs(posted)) },
          {
            head: 'From now on',
            cell: ({ now: { code, name } }) => (code ? `${code} ${name}` : `${name} (made when needed)`),
          },
        ],
      })}
      ${note(
        'Nothing that is posted has moved. To bring an amount to its new account, post an entry between the two. What an account is for can be changed in the Chart of accounts, where you open it.',
      )}`,
    buttons: deed(
      'accounts:changesRead',
      'I have read this',
      async () => {
        await api('accounts:changesRead')
        close()
        await done('Noted.')
      },
      'primary',
    ),
  }))
showMoved.comesTo = 'accounts:changes' as const

const wordsFor = (purpose: Moved['purpose']): string =>
  purpose === 'receivables' || purpose === 'payables' ? '' : DUTIES[purpose]
