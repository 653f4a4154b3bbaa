/** The businesses that are measured. */
import { webshop } from './businesses/brazil'
import { landlord } from './businesses/england'
import { club } from './businesses/germany'
import { shop, workshop } from './businesses/illinois'
import { wholesaler } from './businesses/india'
import { clinic } from './businesses/netherlands'
import { builder } from './businesses/oregon'
import { dentist } from './businesses/poland'
import { restaurant } from './businesses/quebec'
import { drivingSchool } from './businesses/south-africa'
import { choir } from './businesses/sweden'

export const BUSINESSES = [
  workshop,
  shop,
  landlord,
  club,
  clinic,
  builder,
  dentist,
  webshop,
  wholesaler,
  choir,
  drivingSchool,
  restaurant,
]
