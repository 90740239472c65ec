/*
 * Works out whether an asset can be hired out on given days, and adds or archives assets. Being
 * free is not stored with the asset: it follows each time from the status and the days of its
 * agreements, which are only read here. One query finds the agreements in the way;
 * readAvailability lists them for a person to see, while needFree refuses because of the first. An
 * asset must have no reserved or checked out agreement before it is archived.
 */
import { insert } from '../../../packages/database/insert.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import type { Asset, Availability } from '../../../public/modules/rental/rows.ts';
import type { ReadAs } from '../../../public/services/answers/answer-reading.ts';
import { recordChange } from '../../business/audit.ts';
import { listOf } from '../../http/list.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import type { LedgerCall } from '../feed.ts';
import { tell } from '../record.ts';
import { changeVersion } from '../versions.ts';

/** What a business hires out. It is known by its identity alone: stock and fixed assets are kept elsewhere. */

export const ASSETS = listOf(
  'server_rental_assets',
  { search: ['r.identity', 'r.description'], order: 'r.active DESC, r.identity COLLATE NOCASE, r.rowid' },
  () => tellAsset,
);

export const tellAsset = (row: SqlRow) =>
  tell(row, 'id version kind identity description active archive_reason') satisfies ReadAs<Asset>;

/**
 * An archived asset is found like the others, so whoever needs one in use looks at active
 * afterwards.
 */
export const findAsset = (call: LedgerCall, id: string): SqlRow =>
  ASSETS.find(call, id) ?? refuse(404, 'RENTAL_ASSET_NOT_FOUND', 'There is no such rental asset.');

/**
 * Both days are included, so a hire of one day has the same day twice. They are compared as text,
 * which needs the year first, then month and day.
 */
interface Days {
  readonly from: string;
  readonly to: string;
}

/** The asset, with the agreements that stand in the way of hiring it out on these days. */
export function readAvailability(
  call: LedgerCall,
  id: string,
  { from = call.today, to = from }: { readonly from?: string | undefined; readonly to?: string | undefined },
) {
  // Without any days this asks about today, and with only a first day about that day alone. A last
  // day before today, given without a first, is refused, since the first is then today.
  if (from > to) refuse(422, 'BAD_RANGE', 'The first day must not be after the last.');
  const asset = findAsset(call, id);
  const conflicts = conflictsOf(call, id, { from, to });
  return {
    ...tellAsset(asset),
    available: asset.active === 1 && conflicts.length === 0,
    currently_checked_out: isOut(call, id),
    conflicts: conflicts.map((row) => tell(row, 'id title start_date end_date status')),
  } satisfies ReadAs<Availability>;
}

/**
 * Only the status counts here, not the days. Out until 10 March and still not back on 12 March, an
 * asset asked about for 20 March has no conflict, yet it is told as checked out now.
 */
export const isOut = ({ book }: LedgerCall, id: string): boolean =>
  book.get("SELECT 1 FROM server_rental_contracts WHERE asset_id = ? AND status = 'checked_out'", [id]) !== undefined;

/**
 * The agreements, but for one, that hold the asset on any of these days. What came back is free again on that very day; what is
 * late is still out today.
 */
const conflictsOf = ({ book, today }: LedgerCall, id: string, { from, to }: Days, except = ''): SqlRow[] =>
  book.all(
    `SELECT * FROM server_rental_contracts WHERE asset_id = ? AND id <> ? AND CASE
       WHEN return_date IS NOT NULL THEN checkout_date <= ? AND return_date > ?
       WHEN status = 'cancelled' THEN false
       ELSE MIN(start_date, COALESCE(checkout_date, start_date)) <= ?
         AND MAX(end_date, IIF(status = 'checked_out', ?, '')) >= ? END
     ORDER BY start_date`,
    [id, except, to, from, to, today, from],
  );

/** Refuses days on which the asset can't be hired out. */
export function needFree(call: LedgerCall, asset: SqlRow, days: Days, except?: string): void {
  // An archived asset is refused before its agreements are looked at. Of several agreements in the
  // way, the one that starts first is named.
  const identity = String(asset.identity);
  if (asset.active !== 1) refuse(409, 'RENTAL_ASSET_ARCHIVED', ['{name} is archived.', { name: identity }]);
  const [other] = conflictsOf(call, String(asset.id), days, except);
  if (!other) return;
  // Here the agreed days don't meet the wanted ones, so naming them as the reason would puzzle
  // people. With an agreed end on 10 March, today 12 March and a hire wanted from 11 March, the
  // asset is in the way only because it is late.
  if (other.status === 'checked_out' && String(other.end_date) < days.from) {
    const late = '{name} is still checked out: {agreement} had it until {to}. Record its return first.';
    const values = { name: identity, agreement: String(other.title), to: String(other.end_date) };
    refuse(409, 'RENTAL_ASSET_OUT', [late, values]);
  }
  refuse(409, 'RENTAL_ASSET_TAKEN', [
    '{name} is not free on these days: {agreement} has it from {from} to {to}.',
    { name: identity, agreement: String(other.title), from: String(other.start_date), to: String(other.end_date) },
  ]);
}

export function addAsset(
  call: Call,
  id: string,
  terms: { readonly kind: string; readonly identity: string; readonly description: string },
): void {
  insert(call.book, 'server_rental_assets', { id, ...terms });
  recordChange(call, { entity: 'rental_asset', id, action: 'create', after: terms });
}

/**
 * The row stays, because the list of agreements joins each one to its asset: without it, old
 * agreements would drop out of that list.
 */
export function archiveAsset(
  call: Call,
  id: string,
  { expected_version: seen, reason }: { readonly expected_version: number; readonly reason: string },
) {
  const asset = findAsset(call, id);
  const identity = String(asset.identity);
  // Archiving again is refused, which keeps the first reason.
  if (asset.active !== 1) refuse(409, 'RENTAL_ASSET_ARCHIVED', ['{name} is archived.', { name: identity }]);
  // A returned agreement doesn't count, even if it isn't closed yet: the asset is back, and only
  // money is left to settle.
  const live = call.book.get(
    "SELECT title FROM server_rental_contracts WHERE asset_id = ? AND status IN ('reserved', 'checked_out')",
    [id],
  );
  if (live) {
    refuse(409, 'RENTAL_ASSET_IN_USE', [
      '{name} belongs to the agreement {agreement}. Finish or cancel that first.',
      { name: identity, agreement: String(live.title) },
    ]);
  }
  const entity = { entity: 'rental_asset', table: 'server_rental_assets', name: identity };
  changeVersion(call, entity, asset, { active: 0, archive_reason: reason }, { seen });
  // Read anew, because the row in hand is from before the change.
  return tellAsset(findAsset(call, id));
}
