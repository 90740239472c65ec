/*
 * Builds the chart of accounts, the trial balance and the general ledger from the same list of
 * book accounts. An account's balance arrives positive when it lies on the account's own side,
 * debit or credit, and the trial balance turns it into one signed net figure. The first two
 * reports make their rows at once. The general ledger only works out where each account's rows
 * begin and makes a row when its place is asked for.
 */
import { magnitude } from '../../../packages/shared/decimal.ts';
import { lateList } from '../../../packages/shared/late-list.ts';
import { sayNote } from '../../core/entry-note.ts';
import { say } from '../../core/phrases.ts';
import { CLS } from '../../shared/account-classes.ts';
import type { ReportRow } from '../../shared/drawn-report.ts';
import { SINCE_BEGINNING } from '../canonical-report.ts';
import { type BookAccount, bookAccounts, isDebitKind } from './book-accounts.ts';
import {
  amountsIn,
  columns,
  heading,
  indented,
  NONE,
  type ReportMaker,
  referenceOf,
  row,
  total,
  warning,
} from './report.ts';

/** The reports that go through the chart account by account. */

export const chartOfAccounts: ReportMaker = (needs) => {
  const { plain } = amountsIn(needs.currency);
  const accounts = bookAccounts(needs);
  return {
    sub: accountsAsAt(accounts, needs.day),
    cols: columns('Code', 'Account', 'Classification', 'Balance*'),
    rows: accounts.flatMap(({ code, name, kind, group, balance }, at) => {
      const line = { ...indented(code, name, say(group), plain(balance)), led: `ac:${code}` };
      // A heading goes before an account whose kind differs from the one above it, the first
      // included. This relies on accounts of a kind standing together; otherwise headings would
      // repeat.
      return kind === accounts[at - 1]?.kind ? [line] : [heading(say(CLS[kind].label).toUpperCase(), '', '', ''), line];
    }),
  };
};

export const trialBalance: ReportMaker = (needs) => {
  const { plain, orNone } = amountsIn(needs.currency);
  const rows: ReportRow[] = [];
  let [debits, credits] = [0n, 0n];
  for (const { code, name, kind, balance } of bookAccounts(needs)) {
    // Debit counts as positive here. A credit account with balance 50000 gives -50000 and lands in
    // the credit column; a debit account that is overdrawn by 200 lands there too, with 200.
    const net = isDebitKind(kind) ? balance : -balance;
    if (net === 0n) continue;
    const [debit, credit] = net > 0n ? [net, 0n] : [0n, -net];
    debits += debit;
    credits += credit;
    rows.push({ ...row(code, name, orNone(debit), orNone(credit)), led: `ac:${code}` });
  }
  // Debits of 100000 against credits of 99500 add a warning over 500. The totals still follow and
  // show both sums as they are.
  if (debits !== credits) {
    const amount = plain(magnitude(debits - credits));
    const fault = say([
      '⚠ OUT OF BALANCE — debits and credits differ by {amount}. Investigate before trusting this report.',
      { amount },
    ]);
    rows.push(warning(NONE, fault, NONE, NONE));
  }
  rows.push(total('', say('Totals'), plain(debits), plain(credits)));
  return {
    sub: `${say(['As at {day} · every account with a balance', { day: needs.day }])} · ${say(SINCE_BEGINNING)}`,
    cols: columns('Code', 'Account', 'Debit*', 'Credit*'),
    rows,
  };
};

export const generalLedger: ReportMaker = (needs) => {
  const { plain } = amountsIn(needs.currency);
  const accounts = bookAccounts(needs);
  let length = 0;
  const ledgers = accounts
    .filter(({ lines }) => lines > 0)
    .map((account) => {
      // Here length is still the number of rows before this account. Accounts with 3 and 2
      // postings start at 0 and 5 and make 9 rows in all: place 4 closes the first, place 5 heads
      // the second.
      const ledger = { ...account, from: length, postingAt: postingsOf(account, needs) };
      // With its heading and its closing balance.
      length += account.lines + 2;
      return ledger;
    });

  function rowAt(place: number): ReportRow {
    // The starts ascend, so the last one not beyond the place is the account that owns it.
    const ledger = ledgers.findLast(({ from }) => from <= place);
    // Reached when no account has postings; the list then still has one row to say so.
    if (!ledger) return row(NONE, NONE, say('No postings yet'), NONE, NONE, NONE);
    const { from, code, name, kind, lines, balance, postingAt } = ledger;
    if (place === from) return { ...heading(code, name, say(CLS[kind].label), '', '', ''), led: `ac:${code}` };
    if (place <= from + lines) return postingAt(place - from - 1);
    return total('', '', say(['Closing {code}', { code }]), '', '', plain(balance));
  }

  return {
    sub: accountsAsAt(accounts, needs.day),
    cols: columns('Date', 'Ref', 'Description', 'Debit*', 'Credit*', 'Balance*'),
    rows: lateList(Math.max(1, length), rowAt),
  };
};

/** The postings of an account are read when they come into sight: sales alone may have tens of thousands. */
function postingsOf({ code, kind }: BookAccount, { read, currency }: Parameters<ReportMaker>[0]) {
  const { plain, orNone } = amountsIn(currency);
  // The running balance of a posting counts debits as positive, so it is turned round for credit
  // accounts to read like their closing balance.
  const sign = isDebitKind(kind) ? 1n : -1n;
  let postings: ReturnType<ReturnType<typeof read>['accountPostings']> | undefined;
  return (at: number): ReportRow => {
    // Read on the first row asked for and kept for the account's other rows.
    postings ??= read().accountPostings(code);
    const line = postings?.at(at);
    // A place without a posting still fills all six columns.
    if (!line) return row(...Array(6).fill(NONE));
    const { date, memo, debitMinor, creditMinor, balanceMinor } = line;
    const amounts = [orNone(BigInt(debitMinor)), orNone(BigInt(creditMinor)), plain(sign * BigInt(balanceMinor))];
    return row(date, referenceOf(line), sayNote(memo) || NONE, ...amounts);
  };
}

const accountsAsAt = ({ length: count }: readonly BookAccount[], day: string): string =>
  say(['{count} accounts · as at {day}', { count, day }]);
