/**
 * Lets the person allow the keys, webhooks, addresses and pay links that came with the company's file from another
 * computer. Until then they are off.
 */
import type { Answer } from '../../api'
import { api, booksComputer, counted, deed, done, html, leadsTo, type Markup, mayAsk, overview, panel } from '../frame'

overview.links = async () => {
  const links = mayAsk('company:allow') ? await api('company:links') : []
  if (!links.length) return {}
  return {
    waiting: [
      {
        urgency: 'warn',
        title: `${counted(links.length, 'link')} to these books ${links.length === 1 ? 'is' : 'are'} off on this computer`,
        detail: 'See what came with the books, and allow what you know',
        open: leadsTo('connections'),
      },
    ],
  }
}

export const offHere = (links: Answer<'company:links'>): Markup =>
  html`${
    links.length > 0 &&
    panel(
      `Off on ${booksComputer()}`,
      html`<div class="panel-body"><p>These came with the books, and nobody has allowed them on ${booksComputer()}. Until somebody does, they let nobody in, and neither data nor customers are sent to them. Allow only what you know: a key or a webhook is taken away under “Keys and webhooks”, an address by setting another one, and a pay link is switched off on its invoice.</p>
        <ul class="off-here">
          ${links.map((link) => html`<li><span>${link.about}</span> ${allowButton('Allow', [link], 'sm')}</li>`)}
        </ul>
        ${links.length > 1 && allowButton(`Allow all ${links.length}`, links, 'primary')}</div>`,
    )
  }`

const allowButton = (words: string, links: Answer<'company:links'>, kind: string): Markup =>
  deed(
    'company:allow',
    words,
    async () => {
      await api('company:allow', { ids: links.map(({ id }) => id) })
      await done('Allowed on this computer.')
    },
    kind,
  )
