/*
 * Builds the query that reads customers or suppliers from a book, and merges a row of its result
 * into the held parties.
 */
import type { SqlRow } from '../../../../packages/database/sqlite-like.ts';
import { CONTACTS } from '../../../../packages/shared/contact-fields.ts';
import type { HeldRows } from '../../../shared/pull-book/held-rows.ts';
import { partyRow } from '../../../shared/pull-book/master-data.ts';
import { putParty } from '../../../shared/pull-book/merge.ts';
import type { Party } from '../../../shared/shell-records.ts';
import { among, GONE, type Reading } from './read.ts';

/**
 * An archived party is left out unless it is also deleted: that row still comes, with `gone` = 1.
 * With `isPart`, parameter 1 must be a JSON array of rowids, such as `[3,8]`.
 */
export const partiesOf =
  (type: 'customer' | 'supplier'): Reading =>
  (isPart) =>
    `
  SELECT id, display_name, ${CONTACTS}, currency, payment_terms_days, ${GONE} AS gone,
    CAST(opening_balance_minor AS TEXT) AS opening_balance_minor, CAST(credit_limit_minor AS TEXT) AS credit_limit_minor
  FROM parties WHERE party_type = '${type}' AND (archived_at IS NULL OR ${GONE})
    ${isPart ? `AND ${among('rowid')}` : ''}`;

/**
 * The row is converted first; the number is what `putParty` returns.
 */
export const mergeParty = (parties: HeldRows<Party>, party: SqlRow, sy: string): number =>
  putParty(parties, partyRow(party, sy));
