/** The list of assemblies: items that are built from others. */
import type { AssemblyListRow } from '../../core/stockroom/recipes/assemblies'
import { api, empty, html, linky, list, type Markup, modal, note, opens, panel } from '../frame'
import { buildForm } from './build-form'
import { showRecipe } from './recipe'

export const assembliesForm = (): Promise<void> =>
  modal(async () => ({
    title: 'Assemblies',
    body: html`${panel('', listOf(await api('asm:list')))}
      ${note('Recipes are defined from the Stock screen, on the item that gets built.', 'plain')}`,
  }))
assembliesForm.comesTo = 'asm:list' as const

const listOf = (recipes: AssemblyListRow[]): Markup =>
  list({
    label: 'Assemblies',
    rows: recipes,
    columns: [
      {
        head: 'Product',
        cell: (recipe) => html`<b>${recipe.item_code}</b> <span class="dim">${recipe.item_name}</span>`,
      },
      { head: 'Components', class: 'n', cell: (recipe) => recipe.components },
      { head: 'Built', class: 'n', cell: (recipe) => recipe.builds },
      { head: '', class: 'acts', cell: (recipe) => linky('build some', opens(buildForm, recipe)) },
    ],
    keyOf: ({ item_id }) => item_id,
    open: ({ item_id, item_code }) => opens(showRecipe, { id: item_id, code: item_code }),
    empty: empty(
      'No recipes yet.',
      'Six brackets, two metres of rail and an hour of labour become one shelf kit. Building it takes the parts off the shelf and puts the product on, at the sum of its parts and no more.',
    ),
  })
