import type { SqlRow } from '../../../../packages/database/sqlite-like.ts';
import { moneyAuthority } from '../../../shared/pull-book/amounts.ts';
import { NOBODY } from '../../../shared/pull-book/documents.ts';
import type { HeldRows } from '../../../shared/pull-book/held-rows.ts';
import { putParty } from '../../../shared/pull-book/merge.ts';
import type { Party } from '../../../shared/shell-records.ts';
import { exactText } from './amounts.ts';
import { among, GONE, type Reading } from './read.ts';

export const partiesOf =
  (type: 'customer' | 'supplier'): Reading =>
  (isPart) =>
    `
  SELECT id, display_name, phone, currency, ${GONE} AS gone,
    CAST(opening_balance_minor AS TEXT) AS opening, CAST(credit_limit_minor AS TEXT) AS credit_limit
  FROM parties WHERE party_type = '${type}' AND (archived_at IS NULL OR ${GONE})
    ${isPart ? `AND ${among('rowid')}` : ''}`;

export function mergeParty(parties: HeldRows<Party>, party: SqlRow, sy: string): number {
  const { id, display_name, phone, currency, opening, credit_limit } = party;
  const row = {
    c: String(id),
    n: String(display_name),
    p: String(phone || NOBODY),
    obm: exactText(opening),
    lim: moneyAuthority().format(exactText(credit_limit ?? 0), String(currency)),
    clm: credit_limit === null ? null : exactText(credit_limit),
    sy,
  };
  return putParty(parties, row);
}
