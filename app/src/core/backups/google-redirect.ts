/**
 * Receives the person's browser after they signed in at Google, on a small server that only this computer can reach.
 */
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { html } from '../html'

const PATIENCE_MS = 180_000

interface Reply {
  status: number
  heading: string
  sentence: string
  /** The authorisation code or the refusal. Either one ends the waiting. */
  code?: string
  refusal?: string
}

/** The answer to a request. One without the right `state` did not start in this program, and decides nothing. */
function replyTo(url: string, state: string): Reply {
  if (!URL.canParse(url, 'http://127.0.0.1')) {
    return { status: 400, heading: 'Not for us', sentence: 'That address was not understood.' }
  }
  const address = new URL(url, 'http://127.0.0.1')
  if (address.pathname !== '/') {
    return { status: 404, heading: 'Nothing here', sentence: 'This address is only used once, while connecting.' }
  }
  const query = address.searchParams
  if (query.get('state') !== state) {
    return { status: 400, heading: 'Not for us', sentence: 'That did not come from Orvane Viziv, so it was ignored.' }
  }
  const [error, code] = [query.get('error'), query.get('code')]
  if (error !== null) {
    const refusal =
      error === 'access_denied'
        ? 'You did not give Orvane Viziv permission, so nothing was connected.'
        : `Google refused: ${error}.`
    const sentence = 'You can close this tab and go back to Orvane Viziv.'
    return { status: 200, heading: 'Not connected', sentence, refusal }
  }
  if (!code) return { status: 400, heading: 'Nothing came back', sentence: 'Google sent no authorisation code.' }
  const sentence = 'Orvane Viziv can now put backups in your Drive. You can close this tab.'
  return { status: 200, heading: 'Connected', sentence, code }
}

const pageOf = ({ heading, sentence }: Reply): string =>
  html`<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>Orvane Viziv</title>
<style>
  :root { color-scheme: light dark; }
  body { max-width: 32em; margin: 20vh auto; padding: 0 1em; font: 16px/1.5 system-ui, sans-serif; }
</style>
<h1>${heading}</h1>
<p>${sentence}</p>
</html>
`.text

interface Redirect {
  port: number
  address: string
  redirectUri: string
  /** Gives the authorisation code, or fails with the refusal. */
  result: Promise<string>
  close(): void
}

export async function startLoopback({
  state,
  timeoutMs = PATIENCE_MS,
}: {
  state: string
  timeoutMs?: number
}): Promise<Redirect> {
  if (!state) throw new Error('A loopback listener needs a state value to check against.')
  const server = createServer().listen(0, '127.0.0.1')
  await once(server, 'listening')
  let givingUp: NodeJS.Timeout
  const result = new Promise<string>((resolve, reject) => {
    const refuse = (refusal: string) => reject(new Error(refusal))
    givingUp = setTimeout(
      () => refuse('Google never came back. The window may have been closed, or it timed out.'),
      timeoutMs,
    )
    server.on('request', ({ url }, response) => {
      const reply = replyTo(url ?? '', state)
      const headers = { 'content-type': 'text/html; charset=utf-8', 'cache-control': 'no-store', connection: 'close' }
      response.writeHead(reply.status, headers).end(pageOf(reply))
      if (reply.code) resolve(reply.code)
      if (reply.refusal) refuse(reply.refusal)
    })
  })
  const close = () => {
    clearTimeout(givingUp)
    server.close()
  }
  result.then(close, close)
  const { port, address } = server.address() as AddressInfo
  return { port, address, redirectUri: `http://127.0.0.1:${port}/`, result, close }
}
