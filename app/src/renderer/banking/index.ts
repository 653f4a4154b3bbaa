/** What reaches the bank. */
import { actions, empty, panel, screens } from '../frame'

screens.banking = async () => ({
  body:
    (await actions.deposits?.()) ??
    panel(
      '',
      empty(
        'Nothing waits to be banked.',
        'A payment that you hold until it is deposited waits here, until it goes to the bank.',
      ),
    ),
})
