import { expect, test } from 'vitest'
import { type Drawable, html } from '../../src/core/html'

test('text from the books never becomes markup, not even inside an attribute', () => {
  const name = `<b onclick='x'>"A" & B`
  expect(html`<i title="${name}">${[name]}</i>`.text).toBe(
    '<i title="&lt;b onclick=&#39;x&#39;&gt;&quot;A&quot; &amp; B">&lt;b onclick=&#39;x&#39;&gt;&quot;A&quot; &amp; B</i>',
  )
})

test('markup goes into markup as it is, lists in their order, and nothing where there is nothing', () => {
  expect(html`${[1, 2].map((n) => html`<li>${n}</li>`)}${null}${undefined}${false}${0}`.text).toBe(
    '<li>1</li><li>2</li>0',
  )
})

test('a record that only looks like markup is not taken for it', () => {
  const forged = { text: '<script>' } as unknown as Drawable
  expect(html`${forged}`.text).not.toContain('<script>')
})
