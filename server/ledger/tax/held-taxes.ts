import { coversDay } from '../../../packages/accounting-core/tax-review.ts';
import { insert } from '../../../packages/database/insert.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import type { Migration } from '../../store/migrations.ts';
import { shift } from '../accounts/periods.ts';
import type { LedgerCall } from '../feed.ts';
import { type TaxLocation, taxLocations } from './tax-locations.ts';
import { type TaxRate, taxRates } from './tax-rates.ts';

/** The taxes that devices know, each as they were when it last had a connection. */

export const replacedTaxesMigration: Migration = {
  id: '2026-12-29 replaced taxes',
  sql: `
    -- The rates and places as they were before one of them was replaced: a till without a connection goes on with them.
    CREATE TABLE server_replaced_taxes (
      id INTEGER PRIMARY KEY,
      rates TEXT NOT NULL,
      locations TEXT NOT NULL
    )`,
};

/** Keeps when taxes were replaced. What was replaced before this step says nothing of what was written down until then. */
export const replacedWhenMigration: Migration = {
  id: '2026-12-30 when taxes were replaced',
  sql: 'ALTER TABLE server_replaced_taxes ADD COLUMN replaced_at TEXT',
};

export interface HeldTaxes {
  readonly rates: TaxRate[];
  readonly locations: TaxLocation[];
}

export const presentTaxes = (call: LedgerCall): HeldTaxes => ({ rates: taxRates(call), locations: taxLocations(call) });

/** Keeps the taxes of now. To be called before a rate or a place gives way by which a till may have sold. */
export function keepReplacedTaxes(call: LedgerCall): void {
  const { rates, locations } = presentTaxes(call);
  insert(call.book, 'server_replaced_taxes', {
    rates: JSON.stringify(rates),
    locations: JSON.stringify(locations),
    replaced_at: call.now.toISOString(),
  });
}

/** The latest first. */
export const replacedTaxes = ({ book }: Pick<LedgerCall, 'book'>): HeldTaxes[] =>
  book.all('SELECT * FROM server_replaced_taxes ORDER BY id DESC').map(readHeld);

const readHeld = ({ rates, locations }: SqlRow): HeldTaxes => ({
  rates: JSON.parse(String(rates)),
  locations: JSON.parse(String(locations)),
});

/** The taxes as they were when something was written down, whatever was put right in them since. */
export function taxesAt(call: LedgerCall, moment: string): HeldTaxes {
  const row = call.book.get('SELECT * FROM server_replaced_taxes WHERE replaced_at > ? ORDER BY id LIMIT 1', [moment]);
  return row ? readHeld(row) : presentTaxes(call);
}

/**
 * By which taxes a device may have gone on a day: the present ones first, then those from before each change that it may not
 * have heard of.
 */
export function* heldTaxes(call: LedgerCall, date: string): Generator<HeldTaxes> {
  for (const taxes of [presentTaxes(call), ...replacedTaxes(call)]) {
    yield taxes;
    for (const day of daysBeforeChanges(taxes, date)) yield asOf(taxes, day);
  }
}

/** The last day before each change up to a date, the latest first. */
function daysBeforeChanges({ rates, locations }: HeldTaxes, date: string): readonly string[] {
  const changes = [
    ...rates.map(({ valid_from }) => valid_from),
    ...locations.map(({ effective_from }) => effective_from),
  ];
  return [...new Set(changes)]
    .filter((day) => day <= date)
    .sort()
    .reverse()
    .map((day) => shift(day, { days: -1 }));
}

/** The rules and the location of a day, as if they went on for good. */
const asOf = ({ rates, locations }: HeldTaxes, day: string): HeldTaxes => ({
  rates: rates.filter((rate) => coversDay(rate, day)).map((rate) => ({ ...rate, valid_to: null })),
  locations: locations.filter(({ effective_from }) => effective_from <= day),
});
