/** The one prompt for the passphrase of the copies. */
import { api, checkField, form, html, secretField } from '../frame'

interface Prompt<Result> {
  title: string
  /** Which passphrase is meant. */
  note: string
  /** Refuses a passphrase that is not the one, before anything is done with it. */
  check?(secret: string): Promise<void>
  /** Does what the passphrase is asked for. The dialog stays open until it is done. */
  submit(secret: string): Promise<Result>
  done(result: Result): string | { warning: string } | null
}

export async function askPassphrase<Result>({
  title,
  note,
  check,
  submit,
  done,
}: Prompt<Result>): Promise<Result | null> {
  const secret = secretField('Passphrase', { placeholder: 'XXXX-XXXX-XXXX-XXXX-XXXX-XXXX' })
  const isShown = checkField('Show it').whenChanged(({ value }) => {
    secret.isShown = value
  })
  return form({
    title,
    body: html`<p>${note}</p>${secret} ${isShown}`,
    yes: 'Continue',
    isReady: () => secret.held !== '',
    async submit() {
      await check?.(secret.value).catch((failure) => {
        secret.focus()
        throw failure
      })
      return submit(secret.value)
    },
    done,
  })
}

/** Refuses what is not the company's recorded passphrase. */
export async function checkRecorded(secret: string): Promise<void> {
  const { matches } = await api('backup:key:check', { secret })
  if (matches) return
  throw new Error(
    "That is not this company's backup passphrase. Check for a mistyped character. In a printed key, capitals, spaces and dashes do not matter.",
  )
}
