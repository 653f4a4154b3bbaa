/**
 * Lists AI apps whose settings point to a program that no longer exists, for example after an update, and corrects
 * them.
 */
import type { Answer } from '../../api'
import { api, deed, done, html, type Markup, panel } from '../frame'

export function strandedApps(apps: Answer<'api:apps'>): Markup {
  const names = apps.filter(({ isStranded }) => isStranded).map(({ short }) => short)
  const setRight = async () => {
    await api('api:mendApps')
    await done(`Set right. Quit ${names.join(' and ')} completely and open it again.`)
  }
  return html`${
    names.length > 0 &&
    panel(
      `${names.join(' and ')} cannot find Orvane any more`,
      html`<div class="panel-body"><p>What it starts to reach these books is no longer in its place on this computer: an update of Node.js has moved it, or somebody has moved Orvane. It keeps its key.</p>
        <p>${deed('api:mendApps', 'Set it right', setRight, 'primary')}</p></div>`,
    )
  }`
}
