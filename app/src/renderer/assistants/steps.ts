/** Shows the remaining steps after an app was connected, and ticks them as they happen. */
import { api, button, done, follow, here, html, live, type Markup, modal } from '../frame'

const ASK_EVERY_MS = 3000

type Mark = 'done' | 'now' | 'later'

export async function showSteps(id: string, name: string, restart: string): Promise<void> {
  let isConnected = false
  const asking = setInterval(async () => {
    const apps = await api('api:apps').catch(() => [])
    if (!apps.some((app) => app.id === id && app.calls > 0)) return
    clearInterval(asking)
    isConnected = true
    follow()
  }, ASK_EVERY_MS)

  await modal((close) => ({
    title: `Connecting ${name}`,
    body: html`${live(
      () => html`<ol class="steps">
        ${step('done', `Orvane is ready for ${name}`, 'Its settings are written and the connection is switched on.')}
        ${step(isConnected ? 'done' : 'now', `Quit ${name} and open it again`, restart)}
        ${
          isConnected
            ? step('done', `${name} is connected`, 'It has reached Orvane and is working. Ask it something.')
            : step(
                'later',
                `Waiting for ${name} to reach Orvane`,
                'This ticks itself the moment it does. Start a new chat there: one that was already open will not see Orvane.',
              )
        }
      </ol>`,
    )}
      <p>Then try asking <b>What do my customers owe me?</b></p>
      <p class="dim">It keeps working tomorrow, as long as Orvane is open. If it ever stops, press Connect again. ${name} can do the day-to-day work (invoices, bills, customers, reports, Excel), not close periods or see payroll.</p>`,
    leave: null,
    buttons: button('Done', here(close), 'primary'),
  }))
  clearInterval(asking)
  if (isConnected) await done(`${name} is connected.`)
}

const step = (mark: Mark, title: string, about: string): Markup =>
  html`<li class="${mark}"><b>${title}</b><br><span class="small">${about}</span></li>`
