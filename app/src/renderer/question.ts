/** Short questions that stand above whatever is open, so that a sheet keeps what was typed in it. */
import { html, type Markup } from '../core/html'
import { $, $$, draw } from './dom'
import { ignoreSecondPress } from './double-press'
import { enterSheet } from './keyboard'

/** Asks for a yes or a no. `yes` names what is about to happen: "Delete", "Void the invoice". */
export async function confirmBox(question: string, { yes = 'Yes', danger = false } = {}): Promise<boolean> {
  const box = await answered(
    html`<p>${question}</p>`,
    html`<button class="btn ${danger ? 'danger' : 'primary'}" value="yes" ${!danger && 'autofocus'}>${yes}</button>`,
  )
  return box.returnValue === 'yes'
}

/** Asks for a line of text; null when the person cancels. */
export async function ask(question: string, filledIn = ''): Promise<string | null> {
  const box = await answered(
    html`<label class="field"><span>${question}</span><input name="answer" value="${filledIn}" autocomplete="off" autofocus></label>`,
    html`<button class="btn primary" value="yes">OK</button>`,
  )
  return box.returnValue === 'yes' ? ($<HTMLInputElement>('[name=answer]', box)?.value ?? null) : null
}

/** Takes the open questions back, unanswered. */
export function closeQuestions(): void {
  for (const question of $$<HTMLDialogElement>('.question')) question.close()
}

function answered(body: Markup, yes: Markup): Promise<HTMLDialogElement> {
  const box = document.createElement('dialog')
  box.className = 'question'
  draw(
    box,
    html`<form method="dialog">
      ${body}
      <div class="question-foot"><button class="btn" type="button" data-no>Cancel</button>${yes}</div>
    </form>`,
  )
  document.body.append(box)
  $('[data-no]', box)?.addEventListener('click', () => box.close())
  // The keys belong to the question: what lies under it must not answer them too.
  box.addEventListener('keydown', (event) => event.stopPropagation())
  return new Promise((resolve) => {
    box.addEventListener('close', () => {
      box.remove()
      ignoreSecondPress()
      // A sheet that has opened under the question could not take the keyboard until now.
      if (document.activeElement === document.body) enterSheet()
      resolve(box)
    })
    box.showModal()
    ignoreSecondPress()
    $<HTMLInputElement>('input', box)?.select()
  })
}
