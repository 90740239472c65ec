import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import { insert } from '../../../packages/database/insert.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { changedWith, closedAlong } from '../../../public/shared/fiscal-periods.ts';
import { recordChange } from '../../business/audit.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import type { Migration } from '../../store/migrations.ts';
import { majorText } from '../amounts.ts';
import { publishChange } from '../feed.ts';
import { settleAll } from '../stock/late-costs.ts';
import { findPeriod, listPeriods, type Period, setStatus } from './periods.ts';

/** What was looked at before a period was closed. */
export interface CloseCheck {
  readonly id: string;
  /** Whether statement lines still wait for their entry was noted: those of the time before these books never get one. */
  readonly bank: true;
  /** The tax of the period's sales stands in the ledger as it stands on the sales. */
  readonly tax: true;
}

/** Closes a period once its books are in order, and those before it; `locked` is for good. */
export function closePeriod(call: Call, id: string, status: 'closed' | 'locked'): CloseCheck {
  const period = findPeriod(call, id);
  if (period.status === 'locked')
    refuse(409, 'PERIOD_LOCKED', ['{period} is locked for good.', { period: period.name }]);
  if (period.status === status)
    refuse(409, 'PERIOD_CLOSED', ['{name} is {status} already.', { name: period.name, status: [status] }]);
  const periods = listPeriods(call);
  const openMonth = periods.findLast(({ parentId, status: now }) => parentId === id && now === 'open');
  if (openMonth)
    refuse(409, 'MONTHS_OPEN', [
      'Close {period} first: the year closes after its last month.',
      { period: openMonth.name },
    ]);
  settleAll(call);
  const along = closedAlong(periods, period);
  const starts = [...along, period].map(({ start }) => start).sort();
  const check = checkBooks(call, { ...period, start: starts[0] ?? period.start });
  for (const one of along) close(call, one, 'closed');
  close(call, period, status);
  return check;
}

function close(call: Call, { id, status: before }: Period, status: 'closed' | 'locked'): void {
  setStatus(call, id, status);
  recordChange(call, {
    entity: 'fiscal_period',
    id,
    action: 'update',
    before: { status: before },
    after: { status },
  });
}

/** A period is reopened while its year and those after it are open. */
export function reopenPeriod(call: Call, id: string): void {
  const period = findPeriod(call, id);
  if (period.status !== 'closed')
    refuse(409, 'PERIOD_NOT_CLOSED', ['{name} is {status}.', { name: period.name, status: [period.status] }]);
  const periods = listPeriods(call);
  const ownYear = periods.filter((year) => year.id === period.parentId && year.status !== 'open');
  const after = [...ownYear, ...changedWith(periods, period)];
  const locked = after.find(({ status }) => status === 'locked');
  if (locked) refuse(409, 'PERIOD_LOCKED', ['{period} is locked for good.', { period: locked.name }]);
  const year = after.findLast(({ kind }) => kind === 'year');
  if (year) refuse(409, 'PERIOD_CLOSED', ['{period} is closed. Reopen it first.', { period: year.name }]);
  setStatus(call, id, 'open');
}

/**
 * Earlier releases closed a period alone, and whoever posted before it changed its balances. What they left open there is closed now,
 * unless somebody has reopened it since: then they know. Devices hear of it as of any other change.
 */
export const closedBehind: Migration = {
  id: '2027-01-02 periods before closed ones',
  run(book) {
    const closed = book.all(`
      UPDATE fiscal_periods AS p SET status = 'closed' WHERE status = 'open' AND EXISTS (
        SELECT 1 FROM fiscal_periods later JOIN server_periods s ON s.id = later.id
        WHERE later.tenant_id = p.tenant_id AND later.status <> 'open' AND later.start_date > p.end_date
          AND (s.kind = 'year' OR NOT EXISTS (SELECT 1 FROM server_periods WHERE parent_id = p.id AND kind = 'month'))
          AND ${lastChange('p.id', "= 'open'")} <= ${lastChange('later.id', "<> 'open'")})
      RETURNING id, tenant_id`);
    for (const { id, tenant_id } of closed) {
      publishChange(
        { book, tenant: { id: String(tenant_id) }, now: new Date() },
        'fiscal_period',
        'UPDATE',
        String(id),
      );
    }
  },
};

function lastChange(id: string, status: string): string {
  return `(SELECT COALESCE(MAX(seq), 0) FROM server_audit
    WHERE entity_type = 'fiscal_period' AND entity_id = ${id} AND after_state ->> 'status' ${status})`;
}

function checkBooks(call: Call, { id, name, start, end }: Period): CloseCheck {
  const { book, tenant, now, session } = call;
  const sumOf = (sql: string, ...values: string[]) => BigInt(String(book.get(sql, [tenant.id, ...values])?.sum ?? 0));

  const suspense = sumOf(`${BALANCE} AND a.code = '${AccountCode.Suspense}' AND e.entry_date <= ?`, end);
  if (suspense !== 0n) {
    refuse(409, 'SUSPENSE_OPEN', [
      'Suspense still holds {amount}. Clear it before closing {name}.',
      { amount: majorText(call, suspense), name },
    ]);
  }
  const onDocuments = sumOf(
    'SELECT CAST(SUM(tax_minor) AS TEXT) AS sum FROM sales WHERE tenant_id = ? AND sale_date BETWEEN ? AND ?',
    start,
    end,
  );
  // Nothing else of a sale is owed, and the tax may have another account by now.
  const inLedger = sumOf(
    `${BALANCE} AND e.source_type = 'sale' AND e.entry_date BETWEEN ? AND ? AND a.type = 'Liability'`,
    start,
    end,
  );
  if (onDocuments + inLedger !== 0n) {
    refuse(409, 'TAX_UNRECONCILED', ['The tax on the sales of {name} differs from the tax in the ledger.', { name }]);
  }
  const withoutParty = (code: string) =>
    sumOf(`${BALANCE} AND a.code = ? AND l.party_id IS NULL AND e.entry_date <= ?`, code, end) === 0n;
  const stock = sumOf(
    `SELECT CAST(SUM(total_cost_minor) + (SELECT COALESCE(SUM(cost_minor), 0) FROM server_moved_costs WHERE day <= ?2) AS TEXT)
       AS sum FROM stock_movements WHERE tenant_id = ?1 AND movement_date <= ?2`,
    end,
  );
  const waiting = book.get(
    `SELECT 1 FROM server_bank_lines l WHERE l.line_date BETWEEN ? AND ? AND l.amount_minor <>
       (SELECT COALESCE(SUM(m.amount_minor), 0) FROM server_bank_matches m WHERE m.line_id = l.id) LIMIT 1`,
    [start, end],
  );
  const check = uuidv7();
  book.run('DELETE FROM period_close_checks WHERE tenant_id = ? AND period_id = ?', [tenant.id, id]);
  insert(book, 'period_close_checks', {
    id: check,
    tenant_id: tenant.id,
    period_id: id,
    trial_balance_balanced: sumOf(`${BALANCE} AND e.entry_date <= ?`, end) === 0n ? 1 : 0,
    ar_reconciled: withoutParty(AccountCode.AccountsReceivable) ? 1 : 0,
    ap_reconciled: withoutParty(AccountCode.AccountsPayable) ? 1 : 0,
    bank_reconciled: waiting ? 0 : 1,
    inventory_reconciled:
      sumOf(`${BALANCE} AND a.code = '${AccountCode.Inventory}' AND e.entry_date <= ?`, end) === stock ? 1 : 0,
    tax_reconciled: 1,
    suspense_balance_minor: 0,
    checked_at: now.toISOString(),
    checked_by: session.personId,
  });
  return { id: check, bank: true, tax: true };
}

/** Debits less credits of the lines that the conditions after it leave. */
const BALANCE = `SELECT CAST(SUM(l.debit_minor - l.credit_minor) AS TEXT) AS sum FROM journal_lines l
  JOIN journal_entries e ON e.id = l.journal_entry_id AND e.state = 'final'
  JOIN accounts a ON a.id = l.account_id WHERE l.tenant_id = ?`;
