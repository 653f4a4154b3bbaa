/** The businesses that are measured. */

import { plumber } from './businesses/australia'
import { webshop } from './businesses/brazil'
import { lifts } from './businesses/bulgaria'
import { brewery } from './businesses/czechia'
import { printers } from './businesses/egypt'
import { landlord } from './businesses/england'
import { sweeps } from './businesses/finland'
import { café, judo } from './businesses/france'
import { club } from './businesses/germany'
import { boatyard } from './businesses/greece'
import { haulier } from './businesses/hungary'
import { shop, workshop } from './businesses/illinois'
import { wholesaler } from './businesses/india'
import { tenants } from './businesses/ireland'
import { lawFirm } from './businesses/italy'
import { englishSchool } from './businesses/japan'
import { buses } from './businesses/kenya'
import { flowers } from './businesses/korea'
import { cleaners } from './businesses/mexico'
import { clinic } from './businesses/netherlands'
import { shearers } from './businesses/new-zealand'
import { eventHall } from './businesses/nigeria'
import { lettingAgent } from './businesses/northern-ireland'
import { farm } from './businesses/norway'
import { builder } from './businesses/oregon'
import { divers } from './businesses/philippines'
import { dentist } from './businesses/poland'
import { vet } from './businesses/portugal'
import { restaurant } from './businesses/quebec'
import { tennisClub } from './businesses/scotland'
import { tuitionCentre } from './businesses/singapore'
import { drivingSchool } from './businesses/south-africa'
import { musicSchool } from './businesses/spain'
import { choir } from './businesses/sweden'
import { architects } from './businesses/switzerland'
import { homeowners } from './businesses/texas'
import { textiles } from './businesses/turkey'
import { venue } from './businesses/victoria'
import { nursery } from './businesses/wales'
import { dairyFarm } from './businesses/wisconsin'

/**
 * Gathers the made-up businesses of many countries into one array, so that whoever goes through
 * them needs a single name. Nothing is computed here: the elements are the very objects that the
 * country modules export, not copies, so a change made to one in use is seen by whoever reads it
 * later. An import alone does not put a business in the list, so a new one has to be named in both
 * places. The array keeps an order of its own: `plumber` is imported first but stands far down,
 * while `workshop` opens the list.
 */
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
  englishSchool,
  lawFirm,
  cleaners,
  textiles,
  buses,
  plumber,
  homeowners,
  farm,
  tenants,
  nursery,
  boatyard,
  lifts,
  flowers,
  printers,
  sweeps,
  brewery,
  eventHall,
  divers,
  architects,
  shearers,
  musicSchool,
  haulier,
  vet,
  tennisClub,
  lettingAgent,
  tuitionCentre,
  venue,
  dairyFarm,
  café,
  judo,
]
