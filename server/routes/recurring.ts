import { insert } from '../../packages/database/insert.ts';
import { checkManualAccounts } from '../../packages/database/offline/journal.ts';
import type { SqlRow } from '../../packages/database/sqlite-like.ts';
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { recordChange } from '../business/audit.ts';
import { day, flag, id, oneOf, optional, record, text, whole } from '../http/read.ts';
import { refuse } from '../http/refusal.ts';
import { defineRoutes, get, post } from '../http/route.ts';
import { needParty } from '../ledger/accounts/control-parties.ts';
import { accountByCode } from '../ledger/accounts/journal.ts';
import { amount, majorText, minorOf } from '../ledger/amounts.ts';
import type { LedgerCall } from '../ledger/feed.ts';
import { needCurrency } from '../ledger/money/money-source.ts';
import { minor } from '../ledger/read-amounts.ts';
import { askedBefore } from '../ledger/versions.ts';
import type { Migration } from '../store/migrations.ts';

/** Entries that come again: rent, interest, the share of something paid ahead. Keeping a schedule posts nothing. */

export const migrations: readonly Migration[] = [
  {
    id: '2026-12-27 recurring entries',
    sql: `
      CREATE TABLE server_recurring (
        id TEXT PRIMARY KEY,
        title TEXT NOT NULL,
        memo TEXT NOT NULL,
        frequency TEXT NOT NULL,
        amount_minor INTEGER NOT NULL CHECK (amount_minor > 0),
        currency TEXT NOT NULL,
        debit_account_id TEXT NOT NULL REFERENCES accounts (id),
        credit_account_id TEXT NOT NULL REFERENCES accounts (id),
        next_run_date TEXT NOT NULL,
        last_run_date TEXT,
        -- Without a limit it goes on until somebody stops it.
        max_runs INTEGER,
        run_count INTEGER NOT NULL DEFAULT 0,
        -- It spreads what was paid ahead.
        recognition INTEGER NOT NULL,
        status TEXT NOT NULL DEFAULT 'active' CHECK (status IN ('active', 'paused'))
      )`,
  },
];

const schedule = record({
  id: optional(id),
  title: text(200, { min: 1 }),
  memo: optional(text(2000)),
  frequency: oneOf('Weekly', 'Monthly', 'Quarterly', 'Yearly'),
  max_runs: optional(whole({ min: 1, max: 1200 })),
  recognition: optional(flag),
  /** The forms state the one, reviewed instructions the other. */
  amount: optional(amount),
  amount_minor: optional(minor),
  currency: optional(text(3)),
  debit_account_id: id,
  credit_account_id: id,
  next_run_date: day,
});

export default defineRoutes(
  get('/recurring', (call) => ({ rows: listSchedules(call), executed: [] })),

  post('/recurring', { body: schedule }, (call) => {
    const { book, body, tenant } = call;
    const { id: scheduleId = uuidv7(), title, debit_account_id: debit, credit_account_id: credit } = body;
    if (!askedBefore(call, scheduleId, body)) {
      needCurrency(call, body.currency);
      const amountMinor = body.amount_minor ?? minorOf(call, body.amount ?? '0');
      if (amountMinor <= 0) refuse(422, 'INVALID_AMOUNT', 'Enter an amount greater than zero.');
      // What nobody may post by hand could never be posted when it is due.
      for (const account of [debit, credit]) needParty(call, account, undefined);
      checkManualAccounts([debit, credit], accountByCode(call, '1200'));
      insert(book, 'server_recurring', {
        id: scheduleId,
        title: title.trim(),
        memo: body.memo ?? '',
        frequency: body.frequency,
        amount_minor: amountMinor,
        currency: tenant.currency,
        debit_account_id: debit,
        credit_account_id: credit,
        next_run_date: body.next_run_date,
        max_runs: body.max_runs ?? null,
        recognition: body.recognition ? 1 : 0,
      });
      recordChange(call, { entity: 'recurring_entry', id: scheduleId, action: 'create', reference: title.trim() });
    }
    return listSchedules(call, scheduleId)[0];
  }),
);

const listSchedules = (call: LedgerCall, only: string | null = null) =>
  call.book
    .all(
      `SELECT r.*, d.code AS debit_code, d.name AS debit_name, c.code AS credit_code, c.name AS credit_name
       FROM server_recurring r
       JOIN accounts d ON d.id = r.debit_account_id
       JOIN accounts c ON c.id = r.credit_account_id
       WHERE ?1 IS NULL OR r.id = ?1 ORDER BY r.next_run_date, r.rowid`,
      [only],
    )
    .map(({ amount_minor, recognition, ...row }: SqlRow) => ({
      ...row,
      amount: majorText(call, Number(amount_minor)),
      recognition: recognition === 1,
    }));
