/**
 * Prints a document's page, or what is on the screen. The browser's own dialog asks for the printer, which may also be a
 * PDF.
 */
import type { OperationName } from '../../api'
import { today } from '../../core/dates'
import { html, Markup } from '../../core/html'
import { margins } from '../../core/printing/sheets'
import { type Asked, api } from './bridge'
import { $, $$, need } from './dom'
import { wholeList } from './lists/list'
import { type Offer, offer } from './rights'
import { state } from './state'

/** The operations that give a document's page. */
type PageOperation = Extract<OperationName, `${string}:page`>

/** A document brings all that is on it. The page may come from a joined host, so it can fetch nothing more. */
const FETCHES_NOTHING =
  '<meta http-equiv="Content-Security-Policy" content="default-src \'none\'; style-src \'unsafe-inline\'; img-src data:">'

/** The action of a button that prints a document. It stores nothing, so whoever may read the document may do it. */
export const prints = <Name extends PageOperation>(name: Name, ...payload: Asked<Name>): Offer =>
  offer(name, async () => printPage(FETCHES_NOTHING + (await api(name, ...payload))))

/** Prints the content of the screen, or of the sheet above it. A sheet that shows a document prints its page. */
export async function printWhatIsInSight(): Promise<void> {
  const sheet = $('.sheet:not([hidden])')
  const ofDocument = sheet && $('.sheet-foot [data-comes-to$=":page"]', sheet)
  if (ofDocument) ofDocument.click()
  else if (sheet) await printCopy(need('h2', sheet), need('.sheet-body', sheet))
  else if (state.company) await printCopy(need('#screenTitle'), need('#screen'))
}

async function printCopy({ textContent: title }: HTMLElement, content: HTMLElement): Promise<void> {
  const copy = await copyOf(content)
  const sender = state.company?.name ?? ''
  const page = html`<!doctype html>
    <html lang="en" data-theme="light">
      <meta charset="utf-8">
      <title>${title}</title>
      <link rel="stylesheet" href="style.css">
      ${margins({ title, sender, footer: `Printed on ${today()}` })}
      <body class="sheet-body"><div class="whose">${sender}</div><h1>${title}</h1>${new Markup(copy.innerHTML)}</body>
    </html>`
  printPage(page.text)
}

/** A copy for paper: fields became their text, and lists have all of their rows. */
async function copyOf(content: HTMLElement): Promise<HTMLElement> {
  const copy = content.cloneNode(true) as HTMLElement
  // A copied drop-down list has forgotten what was chosen.
  const chosen = $$<HTMLSelectElement>('select', content)
  for (const [at, list] of $$<HTMLSelectElement>('select', copy).entries())
    list.selectedIndex = chosen[at]?.selectedIndex ?? -1
  const places = $$('.list', copy)
  for (const [at, list] of $$('.list', content).entries()) {
    const whole = await wholeList(list)
    if (whole && places[at]) places[at].outerHTML = whole.text
  }
  for (const field of $$<HTMLInputElement>('input, select, textarea', copy)) {
    const words = document.createElement('b')
    words.textContent = wordsIn(field)
    field.replaceWith(words)
  }
  return copy
}

function wordsIn(field: HTMLInputElement | HTMLSelectElement): string {
  if (field instanceof HTMLSelectElement) return field.selectedOptions[0]?.text ?? ''
  if (field.type === 'checkbox' || field.type === 'radio') return field.checked ? '☑' : '☐'
  return field.type === 'password' ? '' : field.value
}

/** Opens the printing dialog for a complete page. */
function printPage(page: string): void {
  // The dialog still reads the page after this function, so the last one stays until the next.
  $('.paper')?.remove()
  const paper = document.createElement('iframe')
  Object.assign(paper, { className: 'paper', srcdoc: page })
  paper.addEventListener('load', () => paper.contentWindow?.print())
  document.body.append(paper)
}
