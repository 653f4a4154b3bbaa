import type { Bridge } from '../api/bridge'
import type { PageChannel } from '../desktop'

interface Reply {
  ok: boolean
  data?: unknown
  error?: string
  needsSignIn?: boolean
}

/** Runs in the page, before the page's own scripts and cut off from this module: it may use nothing from outside. */
export function installBridge(channel: PageChannel): void {
  class BridgeError extends Error {
    override name = 'BridgeError'
    needsSignIn: boolean
    constructor({ error, needsSignIn }: Reply) {
      super(error)
      this.needsSignIn = needsSignIn === true
    }
  }

  const vx: Bridge = {
    async call(name, payload) {
      const reply = (await channel.request(name, payload)) as Reply
      if (!reply.ok) throw new BridgeError(reply)
      return reply.data
    },
    onMenu: (command, handler) => channel.onCommand(command, handler),
  }
  Object.defineProperty(globalThis, 'vx', { value: Object.freeze(vx), enumerable: true })
}
