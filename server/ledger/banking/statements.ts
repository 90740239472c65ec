import { createHash } from 'node:crypto';
import { insert } from '../../../packages/database/insert.ts';
import { businessDay } from '../../../packages/shared/business-day.ts';
import { isCalendarDay } from '../../../packages/shared/calendar-day.ts';
import { exponentOf } from '../../../packages/shared/currency.ts';
import { sum, writeDecimal } from '../../../packages/shared/decimal.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { isFarAhead } from '../../../public/shared/far-date.ts';
import { fillMessage } from '../../../public/shared/fill-message.ts';
import { OTHER_ORDER } from '../../../public/shared/statement-dates.ts';
import { recordChange } from '../../business/audit.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { type BankAccount, findBankAccount } from '../money/bank-accounts.ts';
import { withRevision } from '../versions.ts';
import { lockedThrough } from './locks.ts';
import { findStatement } from './matches.ts';
import {
  type ReadingTerms,
  type RowProblem,
  readStatementFile,
  type StatementFile,
  type StatementRow,
} from './statement-file.ts';

export interface StatementImport extends Omit<ReadingTerms, 'currency'> {
  readonly accountId: string;
  /** The file as it came, by which it is known again, and what it says. */
  readonly bytes: Uint8Array;
  readonly text: string;
  readonly opening: number;
  readonly closing: number;
}

/** What the person saw, and what stands on the paper. */
export interface ImportControls {
  readonly token: string | undefined;
  readonly rows: number | undefined;
  readonly net: number | undefined;
}

const PREVIEWED = 200;

/** Reads a statement and tells what importing it would store. */
export function previewStatement(call: Call, asked: StatementImport) {
  const { account, file, problems, fresh, doubtful, late, repeats, importedAt, token } = planImport(call, asked);
  const unclear = unclearDay(call, file, asked);
  const { rows, headers, columns, delimiter } = file;
  return {
    dry_run: true,
    preview_token: token,
    currency: account.currency,
    source_row_count: rows.length + file.problems.length,
    valid_row_count: rows.length,
    new_line_count: fresh.length,
    provider_repeat_count: repeats,
    error_count: problems.length,
    source_net_minor: netOf(rows),
    inflow_minor: netOf(rows.filter(({ amount }) => amount > 0)),
    outflow_minor: String(0n - BigInt(netOf(rows.filter(({ amount }) => amount < 0)))),
    new_net_minor: netOf(fresh),
    headers,
    columns,
    delimiter,
    errors: problems.slice(0, PREVIEWED).map(tellProblem),
    possible_duplicates: doubtful.map(tellRow),
    reconciled_rows: late.map(tellRow),
    preview: rows.slice(0, PREVIEWED).map(({ line, date, description, reference, amount }) => ({
      line,
      date,
      description,
      reference,
      amount_minor: String(amount),
    })),
    pending_count: file.pending,
    ...(unclear && { unclear_day: unclear }),
    ...(importedAt && { already_imported: { imported_at: importedAt } }),
  };
}

/** A day that the file may mean otherwise, where no other one tells in which order it writes them. */
function unclearDay({ today }: Call, { rows }: StatementFile, { dateFormat }: StatementImport) {
  const other = OTHER_ORDER[dateFormat];
  const turned = ({ date }: StatementRow) => date.replace(/-(\d\d)-(\d\d)$/, '-$2-$1');
  const row = rows.find((each) => turned(each) !== each.date);
  const isPossible = rows.every(
    (each) => isCalendarDay(turned(each)) && ![turned(each), each.date].some((day) => isFarAhead(day, today)),
  );
  return other && row && isPossible
    ? { line: row.line, date: row.date, date_format: dateFormat, other_date: turned(row), other }
    : undefined;
}

/** Stores what the preview showed, or nothing. */
export function importStatement(call: Call, asked: StatementImport, { token, rows: paperRows, net }: ImportControls) {
  if (!token) refuse(409, 'PREVIEW_TOKEN_REQUIRED', 'Preview the statement before importing it.');
  const { account, file, problems, fresh, repeats, importedAt, digest, ...plan } = planImport(call, asked);
  if (importedAt) {
    refuse(409, 'STATEMENT_IMPORTED', [
      'This exact file was imported on {date}. Nothing was imported again.',
      { date: importedAt },
    ]);
  }
  if (token !== plan.token) {
    refuse(409, 'STATEMENT_PREVIEW_STALE', 'The file, its settings or the stored lines changed since the preview.');
  }
  const { rows } = file;
  const [first] = rows;
  if (problems.length > 0 || !first) refuse(422, 'STATEMENT_ROWS', 'Some rows of this statement cannot be imported.');
  if (paperRows !== undefined && paperRows !== rows.length) {
    refuse(422, 'STATEMENT_CONTROL', [
      'The paper statement has {paper} rows, and this file has {count}.',
      { paper: paperRows, count: rows.length },
    ]);
  }
  if (net !== undefined && String(net) !== netOf(rows)) {
    refuse(422, 'STATEMENT_CONTROL', 'The net movement of the paper statement is not that of this file.');
  }

  const id = uuidv7();
  const days = rows.map(({ date }) => date).sort();
  const [start, end] = [days[0] ?? first.date, days.at(-1) ?? first.date];
  insert(call.book, 'server_bank_statements', {
    id,
    bank_account_id: account.bank.id,
    source_name: account.bank.institution || account.bank.name,
    digest,
    period_start: start,
    period_end: end,
    opening_minor: asked.opening,
    closing_minor: asked.closing,
    imported_at: call.now.toISOString(),
    imported_by: call.session.personId,
  });
  for (const { line, date, description, reference, transactionId, amount } of fresh) {
    insert(call.book, 'server_bank_lines', {
      id: uuidv7(),
      statement_id: id,
      bank_account_id: account.bank.id,
      line_no: line,
      line_date: date,
      description,
      external_ref: reference || transactionId,
      transaction_id: transactionId,
      amount_minor: amount,
    });
  }
  recordChange(call, {
    entity: 'bank_account',
    id: account.bank.id,
    action: 'update',
    after: { statement: `${start} – ${end}`, lines: fresh.length },
  });
  return {
    dry_run: false,
    statement_id: id,
    line_count: fresh.length,
    stored_net_minor: netOf(fresh),
    duplicate_lines_collapsed: repeats,
  };
}

const tellRow = ({ line, date, amount }: StatementRow) => ({ row: line, date, amount_minor: String(amount) });

/** Takes out a statement that was read wrongly, or came to another account, as long as nothing of it is matched. */
export function removeStatement(call: Call, id: string): { id: string; removed: number } {
  const { book } = call;
  const statement = findStatement(call, id);
  const { period_start: start, period_end: end, bank_account_id: bankId } = statement;
  const period = { from: String(start), to: String(end) };
  if (
    book.get(
      'SELECT 1 FROM server_bank_matches WHERE line_id IN (SELECT id FROM server_bank_lines WHERE statement_id = ?)',
      [id],
    )
  ) {
    refuse(409, 'STATEMENT_MATCHED', 'Lines of this statement are matched. Unmatch them first, then remove it.');
  }
  // What both showed is stored with the first of them, and the other one can't come in again.
  const leaning = book.get(
    `SELECT s.period_start, s.period_end FROM server_bank_statements s
     WHERE s.bank_account_id = ?1 AND s.imported_at >= ?2 AND s.id <> ?3 AND s.period_start <= ?4 AND s.period_end >= ?5
       AND s.closing_minor - s.opening_minor <>
         (SELECT COALESCE(SUM(l.amount_minor), 0) FROM server_bank_lines l WHERE l.statement_id = s.id)`,
    [bankId ?? null, statement.imported_at ?? null, id, end ?? null, start ?? null],
  );
  if (leaning) {
    refuse(409, 'STATEMENT_NEEDED', [
      'The statement of {from} – {to} shares lines with this one. Remove that one first.',
      { from: String(leaning.period_start), to: String(leaning.period_end) },
    ]);
  }
  const removed = Number(book.get('SELECT COUNT(*) AS n FROM server_bank_lines WHERE statement_id = ?', [id])?.n);
  book.run('DELETE FROM server_bank_lines WHERE statement_id = ?', [id]);
  book.run('DELETE FROM server_bank_statements WHERE id = ?', [id]);
  recordChange(call, {
    entity: 'bank_account',
    id: String(bankId),
    action: 'update',
    before: { statement: `${period.from} – ${period.to}`, lines: removed },
  });
  return { id, removed };
}

function planImport(call: Call, asked: StatementImport) {
  const account = findBankAccount(call, asked.accountId);
  const { text, bytes, ...terms } = asked;
  const file = readStatementFile(text, { ...terms, currency: account.currency });
  const sorted = sortOut(call, account, file.rows, asked);
  const locked = lockedThrough(call, account.bank.id);
  // Banks date some rows back, such as a fee of the last evening. What was locked had none of them, and stays as it is.
  const late = sorted.fresh.filter(({ date }) => date <= locked);
  // Banks list some rows by the next working day.
  const toCome = file.rows.filter(({ date }) => isFarAhead(date, call.today));
  const problems: RowProblem[] = [
    ...file.problems,
    ...toCome.map(({ line }) => ({
      line,
      column: file.columns.date,
      message: 'This day has not come yet. Choose another date format.',
    })),
  ];
  if (problems.length === 0) problems.push(...balanceProblem(account, file, sorted.distinct, asked));

  const digest = createHash('sha256').update(bytes).digest('hex');
  const before = call.book.get(
    'SELECT imported_at FROM server_bank_statements WHERE bank_account_id = ? AND digest = ?',
    [account.bank.id, digest],
  );
  // Whatever would store something else makes another token.
  const stored = call.book.get('SELECT COUNT(*) AS lines FROM server_bank_lines WHERE bank_account_id = ?', [
    account.bank.id,
  ]);
  const { revision: token } = withRevision({ terms, digest, fresh: sorted.fresh, lines: stored?.lines, locked });
  const importedAt = before && businessDay(new Date(String(before.imported_at)), call.tenant.timezone);
  return { account, file, problems, ...sorted, late, digest, importedAt, token };
}

/**
 * Tells the rows that are new from those that an earlier export showed already, or that this one shows twice. Two equal rows of a
 * day are two movements: only as many are repeats as are stored.
 */
function sortOut(call: Call, { bank }: BankAccount, rows: readonly StatementRow[], asked: StatementImport) {
  const days = rows.map(({ date }) => date).sort();
  const [first = '', last = ''] = [days[0], days.at(-1)];
  const stored = call.book.all(
    `SELECT line_date, amount_minor, description, external_ref, transaction_id FROM server_bank_lines
     WHERE bank_account_id = ? AND line_date BETWEEN ? AND ?`,
    [bank.id, first, last],
  );
  const netOn = (day: unknown) =>
    sum(stored.filter(({ line_date }) => line_date === day).map(({ amount_minor }) => BigInt(Number(amount_minor))));
  // A statement that goes on where another one ended has none of its rows, however alike those of the day between them are. Where
  // that day came to nothing, its balances say the same of a statement that shows it once more.
  const seams = new Set(
    call.book
      .all(
        `SELECT period_end AS day FROM server_bank_statements
         WHERE bank_account_id = ?1 AND closing_minor = ?2 AND period_end = ?3
         UNION SELECT period_start FROM server_bank_statements
         WHERE bank_account_id = ?1 AND opening_minor = ?4 AND period_start = ?5`,
        [bank.id, asked.opening, first, asked.closing, last],
      )
      .map(({ day }) => day)
      .filter((day) => netOn(day) !== 0n),
  );
  const keyOf = (...parts: readonly unknown[]) => JSON.stringify(parts);
  const shown = new Set<string>();
  const alike = new Set<string>();
  // One export of a bank may have ids, and the next one none.
  const [unnamed, named] = [new Map<string, number>(), new Map<string, number>()];
  for (const { line_date, amount_minor, description, external_ref, transaction_id } of stored) {
    const look = keyOf(line_date, Number(amount_minor), description);
    alike.add(look);
    if (transaction_id) shown.add(keyOf(line_date, Number(amount_minor), transaction_id));
    const [lines, key] = transaction_id ? [named, look] : [unnamed, look + external_ref];
    lines.set(key, (lines.get(key) ?? 0) + 1);
  }
  const isLeft = (lines: Map<string, number>, key: string) => {
    const count = lines.get(key) ?? 0;
    if (count > 0) lines.set(key, count - 1);
    return count > 0;
  };

  const fresh: StatementRow[] = [];
  const doubtful: StatementRow[] = [];
  /** The movements of this file, each once. */
  const distinct: StatementRow[] = [];
  const own = new Set<string>();
  for (const row of rows) {
    const { date, amount, description, reference, transactionId } = row;
    // A fee may bear the id of its transfer.
    const known = keyOf(date, amount, transactionId);
    if (transactionId && own.has(known)) continue;
    if (transactionId) own.add(known);
    distinct.push(row);
    if (transactionId && shown.has(known)) continue;
    const look = keyOf(date, amount, description);
    const isStored = isLeft(unnamed, look + reference) || (!transactionId && isLeft(named, look));
    if (isStored && !seams.has(date)) continue;
    fresh.push(row);
    const isOther = transactionId && shown.size > 0;
    if (!isOther && alike.has(look)) doubtful.push(row);
  }
  return { fresh, doubtful, distinct, repeats: rows.length - fresh.length };
}

/** A file from which a row is missing, or was read wrongly, doesn't lead from one balance to the other. */
function balanceProblem(
  { currency }: BankAccount,
  { rows, balances }: StatementFile,
  distinct: readonly StatementRow[],
  { opening, closing }: StatementImport,
): RowProblem[] {
  const reached = BigInt(opening) + BigInt(netOf(distinct));
  if (rows.length === 0 || reached === BigInt(closing)) return [];
  const amount = (minor: bigint) => `${currency} ${writeDecimal(minor, exponentOf(currency))}`;
  const message =
    'From the opening balance of {opening} these rows lead to {reached}, not to the closing balance of {closing}. Correct the balances or the columns.';
  const values = { opening: amount(BigInt(opening)), reached: amount(reached), closing: amount(BigInt(closing)) };
  const broken = firstBreak(distinct, BigInt(opening));
  const own = broken && {
    line: broken.row.line,
    column: balances,
    message: [BREAK, { reached: amount(broken.reached), balance: amount(broken.balance) }] as const,
  };
  return [...(own ? [own] : []), { line: rows.at(-1)?.line ?? 1, message: [message, values] }];
}

const BREAK =
  'This row leads to {reached}, but the balance beside it is {balance}. Correct its amount, or add the row that is missing before it.';

/** The first row whose own balance doesn't follow from the rows before it. Some banks begin with the latest. */
function firstBreak(rows: readonly StatementRow[], opening: bigint) {
  const breaksIn = (inTime: readonly StatementRow[]) => {
    let balance = opening;
    return inTime.flatMap((row) => {
      const reached = balance + BigInt(row.amount);
      balance = row.balance === undefined ? reached : BigInt(row.balance);
      return reached === balance ? [] : [{ row, reached, balance }];
    });
  };
  const [forward, backward] = [breaksIn(rows), breaksIn(rows.toReversed())];
  return (backward.length < forward.length ? backward : forward)[0];
}

const netOf = (rows: readonly StatementRow[]) => String(sum(rows.map(({ amount }) => BigInt(amount))));

function tellProblem({ line, column, message }: RowProblem) {
  if (typeof message === 'string') return { line, column, message };
  const [template, values] = message;
  return { line, column, message: fillMessage(template, template, values), phrase: message };
}
