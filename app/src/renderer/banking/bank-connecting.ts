/** Connects a bank, and lets the person choose which of its accounts feed the books. */
import {
  accountsOf,
  api,
  byCode,
  type Choice,
  copied,
  counted,
  done,
  form,
  html,
  modal,
  pill,
  selectField,
  table,
  toast,
  whenDrawn,
} from '../frame'

const ASKED_EVERY_MS = 3000
const PATIENCE_MS = 5 * 60_000

/** Opens the bank's sign-in page in the person's browser, and waits until they have finished there. */
export async function connectBank(): Promise<void> {
  const { hostedUrl, linkToken } = await api('bank:linkToken')
  if (!hostedUrl) throw new Error('This service cannot open a bank picker.')
  // If the browser does not open, the person can use the address in the sheet.
  api('bank:open', { url: hostedUrl }).catch(({ message }: Error) => toast(message, true))
  let publicToken = ''
  await modal((close) => ({
    title: 'Connect a bank',
    body: html`<p>Your browser is opening your bank's own sign-in page. Orvane Viziv never sees what you type there. Your bank
        hands back read-only permission and nothing else.</p>
      <p class="dim">This window will notice when you have finished. If the browser did not open, the link is below.</p>
      ${copied('The link', hostedUrl)}
      <div class="note info" role="status" ${whenDrawn(async (place) => {
        publicToken = await signedIn(place, linkToken)
        if (publicToken) close()
      })}>Waiting for you to finish at your bank…</div>`,
    leave: 'Cancel',
  }))
  if (!publicToken) return
  const { itemId, institution } = await api('bank:finish', { publicToken })
  await done(`Connected to ${institution || 'your bank'}.`)
  await chooseAccounts(itemId)
}

/** Waits until the person has signed in at the bank. Empty when they closed the sheet, or after five minutes. */
async function signedIn(place: HTMLElement, linkToken: string): Promise<string> {
  const until = Date.now() + PATIENCE_MS
  while (Date.now() < until) {
    await new Promise((resolve) => setTimeout(resolve, ASKED_EVERY_MS))
    if (!place.isConnected) return ''
    const session = await api('bank:session', { linkToken }).catch(() => null)
    if (session?.done && session.publicToken && place.isConnected) return session.publicToken
  }
  place.textContent = 'Nothing came back within five minutes. Nothing has changed.'
  return ''
}

/** Lets the person choose an account in the books for each account at the bank. */
export async function chooseAccounts(itemId: string): Promise<void> {
  const [{ institution, accounts }, links] = await Promise.all([api('bank:accounts', { itemId }), api('bank:links')])
  const feeds = new Map(links.map((link) => [link.account_code, link.institution || 'its bank']))
  const choices: Choice<string | null>[] = [
    { value: null, words: 'do not feed' },
    ...byCode(accountsOf('asset', 'liability')).map((choice) => {
      const feed = feeds.get(choice.value)
      return feed ? { ...choice, words: `${choice.words}, in place of the feed from ${feed}` } : choice
    }),
  ]
  const rows = accounts.map((account) => {
    const isFed = links.some((link) => link.item_id === itemId && link.plaid_account === account.id)
    return { ...account, into: isFed ? null : selectField('Into these books', choices) }
  })
  const fed: typeof rows = []
  await form({
    title: `Accounts at ${institution || 'this bank'}`,
    body: html`<p class="dim">Point each account you want fed at the account in your books that holds the same money. An
        account you leave as "do not feed" is not read at all.</p>
      ${table({
        label: 'Accounts at the bank',
        rows,
        columns: [
          {
            head: 'At the bank',
            cell: ({ name, mask }) => html`${name} ${mask && html`<span class="dim">••••${mask}</span>`}`,
          },
          { head: 'Kind', class: 'dim', cell: ({ subtype, type }) => subtype || type },
          { head: 'Into these books', cell: ({ into }) => into ?? pill('already fed', 'ok') },
        ],
      })}`,
    yes: 'Save',
    async submit() {
      for (const row of rows) {
        const accountCode = row.into?.value
        if (!accountCode || fed.includes(row)) continue
        await api('bank:link', {
          itemId,
          plaidAccount: row.id,
          accountCode,
          institution,
          instead: feeds.has(accountCode),
        })
        fed.push(row)
      }
      return fed.length
    },
    done: (count) =>
      count ? `${counted(count, 'account')} ${count === 1 ? 'is' : 'are'} now fed.` : 'No account was chosen.',
  })
}
