import { test } from 'vitest'
import { TRADE, weatherStorm } from './storm'

test('all other rooms do all that they are asked or refuse, and the books stay sound', () =>
  weatherStorm((area) => !TRADE.has(area)))
