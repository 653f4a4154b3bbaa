/** Shows whether locations, lots and FIFO layers add up to the stock. */
import { api, empty, finding, html, modal, money, qty } from '../frame'

export const showRoomCheck = (): Promise<void> =>
  modal(async () => {
    const { findings } = await api('stock:roomCheck', {})
    return {
      title: 'Does the stockroom add up?',
      body: findings.length
        ? html`${findings.map(({ code, says, gapMilli, gapCents }) =>
            finding(
              'medium',
              `${code}: ${says}.`,
              gapCents === undefined ? `${qty(Math.abs(gapMilli ?? 0))} apart` : `${money(Math.abs(gapCents))} apart`,
            ),
          )}`
        : empty(
            'It does.',
            'The goods at every place and in every lot add up to the stock on hand, and so does what they cost.',
          ),
    }
  })
showRoomCheck.comesTo = 'stock:roomCheck' as const
