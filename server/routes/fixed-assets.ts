/*
 * Registers fixed assets, depreciates them by month, disposes of them and removes them. What the
 * main table has no column for lies in a side table with the same id, whose row goes when the
 * asset is deleted. Amounts are turned into minor units here, before the ledger sees them.
 * Depreciation and disposal answer with the id of their journal entry.
 */
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { day, emptyOr, id, oneOf, optional, record, text, whole } from '../http/read.ts';
import { defineRoutes, del, get, post } from '../http/route.ts';
import { confirmDate } from '../ledger/accounts/periods.ts';
import { amount, priceOf } from '../ledger/amounts.ts';
import { depreciateAsset, disposeAsset, removeAsset } from '../ledger/asset-postings.ts';
import { listAssets, registerAsset } from '../ledger/fixed-assets.ts';
import { askedBefore } from '../ledger/versions.ts';
import type { Migration } from '../store/migrations.ts';

/** The things that a business uses for years, and what they are still worth. */

export const migrations: readonly Migration[] = [
  {
    id: '2026-12-26 fixed assets',
    sql: `
      -- What the engine's table has no column for.
      CREATE TABLE server_fixed_assets (
        id TEXT PRIMARY KEY REFERENCES fixed_assets (id) ON DELETE CASCADE,
        category TEXT,
        acquisition_entry_id TEXT REFERENCES journal_entries (id)
      )`,
  },
  {
    id: '2027-01-02 assets older than the books',
    sql: 'ALTER TABLE server_fixed_assets ADD COLUMN written_down_minor INTEGER NOT NULL DEFAULT 0',
  },
];

/**
 * The life is a whole number of months from 1 to 1200, so a hundred years at most. Salvage value
 * and what was written down earlier may be empty, and then count as zero.
 */
const asset = record({
  id: optional(id),
  name: text(200, { min: 1 }),
  category: emptyOr(text(120)),
  purchase_date: day,
  in_service_date: optional(day),
  cost: amount,
  salvage_value: emptyOr(amount),
  /** Before these books began. */
  written_down: emptyOr(amount),
  useful_life_months: whole({ min: 1, max: 1200 }),
  acquisition_entry_id: optional(id),
});

/**
 * The proceeds have to be sent, while the account that received them may be left out.
 */
const disposal = record({ disposal_date: day, proceeds: amount, proceeds_account_id: optional(id) });

export default defineRoutes(
  get('/fixed-assets', { query: record({ status: optional(oneOf('active', 'disposed')) }) }, (call) => ({
    rows: listAssets(call, call.query),
  })),

  post('/fixed-assets', { body: asset }, (call) => {
    const { id: assetId = uuidv7(), name, category, purchase_date, in_service_date, ...terms } = call.body;
    // A repeat under the same id skips the question about the date as well as the registration,
    // and is answered with the stored asset.
    if (!askedBefore(call, assetId, call.body)) {
      // A day that looks mistyped is asked about: the asset can't be depreciated before it, and nobody can correct it later.
      confirmDate(call, in_service_date ?? purchase_date);
      // A missing in_service_date is passed on as missing. The purchase date stands in for it in
      // the date check above, not here.
      registerAsset(call, assetId, {
        name,
        category: category ?? undefined,
        acquiredOn: purchase_date,
        inServiceOn: in_service_date,
        costMinor: priceOf(call, terms.cost),
        residualMinor: priceOf(call, terms.salvage_value ?? '0'),
        lifeMonths: terms.useful_life_months,
        writtenDownMinor: priceOf(call, terms.written_down ?? '0'),
        acquisitionEntryId: terms.acquisition_entry_id,
      });
    }
    // The list is narrowed to one id, so its first row is the asset itself, in the same shape as
    // in the full list.
    return listAssets(call, { id: assetId })[0];
  }),

  del('/fixed-assets/:id', (call) => {
    removeAsset(call, call.params.id);
    return { id: call.params.id };
  }),

  post('/fixed-assets/:id/depreciate', { body: record({ month: day }) }, (call) => {
    const { id: assetId } = call.params;
    // The month arrives as a full day, of which the first seven characters are kept: 2027-03-15
    // becomes 2027-03. Which day of the month is sent makes no difference.
    return { asset_id: assetId, entry_id: depreciateAsset(call, assetId, call.body.month.slice(0, 7)) };
  }),

  post('/fixed-assets/:id/dispose', { body: disposal }, (call) => {
    const { id: assetId } = call.params;
    const { disposal_date: date, proceeds, proceeds_account_id: paidInto } = call.body;
    // Comes before the disposal, so that a doubtful date is questioned while nothing has been
    // posted yet.
    confirmDate(call, date);
    const entry = disposeAsset(call, assetId, { date, proceedsMinor: priceOf(call, proceeds), paidInto });
    return { asset_id: assetId, entry_id: entry };
  }),
);
