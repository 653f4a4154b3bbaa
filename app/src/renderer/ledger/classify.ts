/** Tags lines of the past to a class by what the memo of their entry says. */
import {
  byId,
  counted,
  draw,
  field,
  html,
  type Markup,
  modal,
  need,
  note,
  onClick,
  run,
  select,
  textInput,
  toast,
  value,
} from '../frame'

/** `goBack` leads to the list of classes, which the dialog also ends on. */
export async function classifySweep(goBack: () => Promise<void>): Promise<void> {
  const classes = await run('classes:list', {})
  if (!classes.length) {
    toast('Make a class first.', true)
    await goBack()
    return
  }
  const sheet = modal(
    'Tag history in bulk',
    html`${field('Where the memo contains', textInput('cyLike', '', { placeholder: 'Dallas' }))}
      <div class="row2">
        ${field('Tag it to', select('cyClass', byId(classes)))}
        ${field('Only', select('cyOnly', LINES))}
      </div>
      <div id="cyFound" role="status"></div>
      ${note(
        'The preview changes nothing. A line that already carries a different class is never overwritten. Somebody put it there on purpose.',
      )}`,
    html`<button class="btn" id="cyBack">Back</button>
      <button class="btn primary" id="cyPreview">Preview</button>
      <button class="btn" id="cyTag" disabled>Tag them</button>`,
  )
  const found = need('#cyFound')
  const tag = need<HTMLButtonElement>('#cyTag')

  // Only what the preview has shown is ever tagged: changing a field takes both back.
  let previewed: ReturnType<typeof readRule> | null = null
  need('.sheet-body', sheet).addEventListener('input', () => {
    previewed = null
    tag.disabled = true
    draw(found, html``)
  })
  onClick('#cyPreview', async () => {
    const rule = readRule()
    previewed = rule
    const preview = await run('classify:preview', rule)
    if (previewed !== rule) return
    tag.disabled = preview.would === 0
    draw(found, whatWouldHappen(preview))
  })
  onClick('#cyTag', async () => {
    if (!previewed) return
    const { changed } = await run('classify:byMemo', previewed)
    toast(`${counted(changed, 'line')} tagged.`)
    await goBack()
  })
  onClick('#cyBack', goBack)
}

const LINES = [
  { value: 'profit', words: 'revenue and expenses' },
  { value: 'all', words: 'every line' },
]

const readRule = () => ({
  like: value('#cyLike'),
  classId: Number(value('#cyClass')),
  onlyAccountTypes: value('#cyOnly') === 'profit' ? ['revenue', 'expense'] : null,
})

function whatWouldHappen({ would, alreadyOtherClass }: { would: number; alreadyOtherClass: number }): Markup {
  if (!would) return note('Nothing matches that.', 'warn')
  const others =
    alreadyOtherClass > 0 &&
    `, and ${alreadyOtherClass} already ${alreadyOtherClass === 1 ? 'carries' : 'carry'} a different class and would be left alone`
  return note(html`<b>${counted(would, 'line')}</b> would be tagged${others}.`)
}
