/** The operations of fixed assets. */
import { existingAsset, getAsset, listAssets } from '../core/assets/assets'
import { wornBefore } from '../core/assets/before-these-books'
import { countByHand, coveredByHand } from '../core/assets/by-hand'
import { dueDepreciation, postDepreciation } from '../core/assets/depreciation'
import { chargeAndDispose, disposeAsset } from '../core/assets/disposing'
import { createAsset } from '../core/assets/recording'
import { assetRegister } from '../core/assets/register'
import { depreciationSchedule } from '../core/assets/schedule'
import { voidAsset } from '../core/assets/voiding'
import { type ById, onBooks } from './engine'

export const assets = {
  'assets:list': onBooks(listAssets),
  'assets:get': onBooks((db, { id }: ById) => getAsset(db, id)),
  'assets:wornBefore': onBooks(wornBefore),
  'assets:create': onBooks(createAsset),
  'assets:schedule': onBooks((db, { id }: ById) => depreciationSchedule(existingAsset(db, id))),
  'assets:due': onBooks(dueDepreciation),
  'assets:depreciate': onBooks(postDepreciation),
  'assets:byHand': onBooks(coveredByHand),
  'assets:countByHand': onBooks(countByHand),
  'assets:register': onBooks(assetRegister),
  'assets:dispose': onBooks(disposeAsset),
  'assets:chargeAndDispose': onBooks(chargeAndDispose),
  'assets:void': onBooks(voidAsset),
}
