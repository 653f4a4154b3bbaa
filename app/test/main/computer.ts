/** A computer of the office with the whole program, except for its window. */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createApi } from '../../src/api'
import { folderKeeper } from '../../src/core/folder/keeper'
import type { Host } from '../../src/core/host'
import { requestChannel } from '../../src/main/channel'
import { guardScreen } from '../../src/main/office/guest-door'
import { openOffice } from '../../src/main/office/office'
import { hostWith } from '../host'

export type Computer = ReturnType<typeof startComputer>

export function startComputer(machine: string, services: Partial<Host> = {}) {
  const settings = mkdtempSync(join(tmpdir(), 'settings-'))
  const shown: string[] = []
  let chosen: string | null = null
  const host = hostWith({
    configDir: settings,
    chooseFolder: async () => chosen,
    reveal: (path) => shown.push(path),
    showInFolder: (path) => shown.push(path),
    ...services,
  })
  const api = createApi(guardScreen(host), folderKeeper({ machine }))
  const office = openOffice(api, host, { machine })
  const { answer, leave } = requestChannel(office)

  /**
   * Makes the function by which one loaded page calls operations. It returns the data, or throws the engine's sentence.
   */
  const loadPage = (page = {}) =>
    async function ask<Data = unknown>(name: string, payload?: object): Promise<Data> {
      const reply = await answer(name, payload, page)
      if (!reply.ok) throw Object.assign(new Error(reply.error), { needsSignIn: reply.needsSignIn })
      return reply.data as Data
    }

  return {
    settings,
    /** The files that were opened or shown on this computer. */
    shown,
    api,
    loadPage,
    /** Calls an operation from a newly loaded page. */
    ask: <Data = unknown>(name: string, payload?: object) => loadPage()<Data>(name, payload),
    /** Creates or opens a company, with this folder as the choice in the dialog. */
    choose(operation: 'company:new' | 'company:open', folder: string, ask = loadPage()) {
      mkdirSync(folder, { recursive: true })
      chosen = folder
      return ask(operation)
    },
    leave,
    async shutDown() {
      await office.close()
      api.closeCompany()
      rmSync(settings, { recursive: true, force: true })
    },
  }
}
