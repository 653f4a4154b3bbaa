/** The dialogs that connect a card processor. Each explains where to find its key or code. */
import type { Payload } from '../../api'
import { api, type Drawable, deed, type Field, form, html, note, secretField, textField } from '../frame'

interface Connection {
  /** The name of the processor. */
  label: string
  title?: string
  body: Drawable
  /** The keys and codes to send. If any of them is empty, `missing` is shown. */
  key(): Omit<Payload<'card:connectKey'>, 'processor'>
  missing: string
  /** For a processor with a sign-in page: that page ends with a code, which goes into this field. */
  page?: { open: 'card:squareStart' | 'card:cloverStart'; code: Field<string> }
  done?: string
}

async function connect({ label, title = `Connect ${label}`, body, key, missing, page, done }: Connection) {
  const processor = label.toLowerCase()
  await form({
    title,
    body,
    beside: () =>
      page &&
      deed(page.open, `Open ${label}`, async () => {
        await api(page.open)
        page.code.focus()
      }),
    yes: 'Connect',
    async submit() {
      const given = key()
      if (Object.values(given).includes('')) throw new Error(missing)
      await api('card:connectKey', { processor, ...given })
      // This fails when the processor is linked to an account already. Otherwise the list of connected processors
      // offers to link it.
      await api('card:link', { processor }).catch(() => null)
    },
    done: done ?? `${label} connected. Press Check now to bring in what it has.`,
  })
}

export function connectStripe(): Promise<void> {
  const key = secretField('Restricted key', { placeholder: 'rk_live_…' })
  return connect({
    label: 'Stripe',
    body: html`<p>In Stripe, go to <b>Developers → API keys → Create restricted key</b>. Give it <b>Read</b> on
        <b>Balance transactions</b> and <b>Payouts</b>, and leave everything else as None.</p>
      <p class="dim">The key starts with rk_. A secret key, which starts with sk_, will be refused. It could move your money,
        and nothing here needs that.</p>
      ${key}`,
    key: () => ({ key: key.value.trim() }),
    missing: 'Paste the key first.',
    done: 'Stripe connected.',
  })
}

export function connectSquare(): Promise<void> {
  const code = textField('Code from Square', '', { placeholder: 'sq0cgp-…' })
  return connect({
    label: 'Square',
    body: html`<ol>
        <li>Press Open Square. Your browser goes to Square's own sign-in page.</li>
        <li>Sign in and allow Orvane Viziv to read your payments, payouts and locations. It asks for nothing else.</li>
        <li>Square then sends you to a page of ours that shows a code. Copy it and paste it here.</li>
      </ol>
      <p class="dim">Payments come across a day after they happen, once Square has worked out its fee. Cash sales you record
        in Square are left out, because that money is in your till.</p>
      ${code}`,
    key: () => ({ code: code.value.trim() }),
    missing: 'Paste the code Square showed you first.',
    page: { open: 'card:squareStart', code },
  })
}

export function connectClover(): Promise<void> {
  const code = textField('Code from Clover', '', { placeholder: 'A1B2C3D4E5F6G:…' })
  return connect({
    label: 'Clover',
    body: html`<ol>
        <li>Press Open Clover. Your browser goes to Clover's own sign-in page.</li>
        <li>Sign in as the business owner and allow Orvane Viziv to read your payments.</li>
        <li>Clover then sends you to a page of ours that shows a code. Copy all of it and paste it here.</li>
      </ol>
      ${note(
        "Clover reports your payments and refunds, but not the fees it takes or the deposits it makes, so this account will not come back to zero on its own the way Stripe's does. Once a month, enter the fee total from your Clover statement, and code each deposit from your bank feed.",
      )}
      ${code}`,
    key() {
      const [merchantId = '', ...rest] = code.value.trim().split(':')
      return { merchantId, code: rest.join(':') }
    },
    missing: 'Paste everything the Clover page showed, including the part before the colon.',
    page: { open: 'card:cloverStart', code },
  })
}

export function connectPaypal(): Promise<void> {
  const typed = { clientId: textField('Client ID'), secret: secretField('Secret') }
  return connect({
    label: 'PayPal',
    body: html`${note(
      html`<b>PayPal has no read-only key.</b> The credentials below can do whatever the app you make is allowed to do, so make
        one that can do almost nothing. Orvane only ever reads with it.`,
      'warn',
    )}
      <ol>
        <li>Sign in at developer.paypal.com with your business account and switch to Live.</li>
        <li>Under Apps & Credentials, create an app called Orvane Viziv.</li>
        <li>In the app's features, tick Transaction search. Untick everything else, and leave Payouts off: that is the one
          that could send money to somebody.</li>
        <li>Copy the Client ID and the Secret into the two boxes below. Transaction search can take a few minutes to switch on
          after you tick it.</li>
      </ol>
      ${typed.clientId} ${typed.secret}
      <p class="dim">PayPal lists a payment up to three hours after it happens, so the newest ones come across on the next
        check.</p>`,
    key: () => ({ clientId: typed.clientId.value.trim(), secret: typed.secret.value.trim() }),
    missing: 'Paste both the client ID and the secret.',
  })
}

export function connectShopify(): Promise<void> {
  const shop = textField('Store address', '', { placeholder: 'your-store.myshopify.com' })
  const key = secretField('Admin API access token', { placeholder: 'shpat_…' })
  return connect({
    label: 'Shopify',
    title: 'Connect Shopify Payments',
    body: html`<p>This reads what Shopify Payments paid you: sales, refunds, its fees and payouts. If your store takes payments
        through PayPal or Stripe instead, connect those and leave this.</p>
      <ol>
        <li>In your Shopify admin, go to Settings, Apps and sales channels, Develop apps, and create an app called Orvane
          Viziv.</li>
        <li>Under Configuration, give its Admin API one permission: read_shopify_payments_payouts. Nothing else.</li>
        <li>Install the app, reveal the Admin API access token once and copy it. It starts with shpat_.</li>
      </ol>
      ${shop} ${key}`,
    key: () => ({ shop: shop.value.trim(), key: key.value.trim() }),
    missing: 'Fill in the store address and the token.',
  })
}
