/**
 * What is written down about an item in words, besides its name and code: each is a column of `products`, goes to all devices and
 * comes from them, is in the staff's form, in exports and in the trail of changes. A further one is a line here, its column (a new
 * step in `packages/database/migrations.ts`) and its label in `texts/`.
 *
 * Owners have the barcode in the lists of their device, too. What else they shall see and enter there takes four lines more:
 * `SharedItem` in `shared/shell-records.ts`, `productRow` in `shared/pull-book/master-data.ts`, `productContent` in
 * `services/sync/shell-build-ops.ts`, and the form, `offline-app/forms/item-forms.ts`. The compiler names the two in the middle.
 * What items are found by: `server/ledger/goods-texts.ts`. What an imported list tells: `GOODS` in
 * `services/imports/list-headings.ts`.
 */
export const ITEM_FIELDS = {
  /** No copy of the item gets what is its alone. */
  barcode: { label: 'Barcode', most: 100, isItsOwn: true },
} as const satisfies Readonly<Record<string, { label: string; most: number; isItsOwn: boolean }>>;

/** What goods are counted in as long as nobody has said it. */
export const USUAL_UNIT = 'pcs';

export type ItemField = keyof typeof ITEM_FIELDS;

export const ITEM_TEXTS = Object.keys(ITEM_FIELDS) as ItemField[];

/** `ofItemTexts(() => null)` is `{ barcode: null, … }`. */
export const ofItemTexts = <Value>(give: (field: ItemField) => Value) =>
  Object.fromEntries(ITEM_TEXTS.map((field) => [field, give(field)])) as Record<ItemField, Value>;
