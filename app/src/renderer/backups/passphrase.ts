/** Asks for the passphrase of a backup. */
import { api, checkField, form, html, secretField } from '../frame'

interface Prompt<Result> {
  title: string
  /** Explains which passphrase is needed. */
  note: string
  /** Fails when the passphrase is wrong. It runs before `submit`. */
  check?(secret: string): Promise<void>
  /** Does the work that needs the passphrase. The dialog stays open until it has finished. */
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

/** Fails unless this is the company's present passphrase. */
export async function checkRecorded(secret: string): Promise<void> {
  const { matches } = await api('backup:key:check', { secret })
  if (matches) return
  throw new Error(
    "That is not this company's backup passphrase. Check for a mistyped character. In a printed key, capitals, spaces and dashes do not matter.",
  )
}
