import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { sendMail } from '../../src/core/mail/smtp'
import { ACCOUNT, startMailServer } from './mail-server'

test.skipIf(process.platform !== 'linux')(
  'a mail server is believed whose certificate only this computer vouches for, as it does for a virus scanner',
  async () => {
    const server = await startMailServer()
    const mail = { host: 'localhost', port: server.port, ...ACCOUNT, from: ACCOUNT.user, to: ['ola@example.com'] }
    vi.stubEnv('SSL_CERT_FILE', join(import.meta.dirname, 'localhost.pem'))
    await sendMail({ ...mail, message: 'Subject: Hei' })
    await server.stop()
    expect(server.received).toHaveLength(1)
  },
)
