/*
 * Books the tax of a period in journal entries of two lines: a provision moves it between expense
 * and payable, a settlement pays it from a money account. Each takes its figures from the computed
 * working, refuses what doesn't fit, finds the tax accounts in the draft and leaves the entry to
 * `postTax`. The checks count on `refuse` ending the call, since the lines after them use values
 * that a refused request wouldn't have.
 */
import { isPence } from '../../../public/shared/uk/accounts-data.ts';
import type { CTWorking } from '../../../public/shared/uk/ct-working.ts';
import { readBody } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { type NewLine, postJournalEntry } from '../accounts/journal.ts';
import { moneySource } from '../money/money-source.ts';
import { pounds } from './accounts-books.ts';
import { TAX_ENTRY, taxAccountsOf } from './ct-books.ts';
import { ctDraft } from './ct-draft.ts';
import { ukToday } from './evidence.ts';
import type { PostingRequest, Provision, Settlement } from './preparation-kind.ts';

/** Charges the tax of a period, or what a corrected computation changes of it. */
export function postProvision(call: Call, asked: Provision): void {
  const { calculation, provided_minor } = figuresOf(asked);
  const { exact_tax_minor: exact } = calculation ?? refuseUnknown();
  if (asked.rounding_policy !== 'exact_minor_no_rounding') {
    refuse(422, 'UK_CT_ROUNDING', 'Only the exact tax can be provided, without rounding.');
  }
  // Only the difference is posted. With 1900000 provided, an exact tax of 2000000 gives an entry
  // of 100000; one of 1800000 gives -100000, which swaps debit and credit below and takes back
  // part of the charge.
  const change = BigInt(exact) - BigInt(provided_minor);
  if (change === 0n) {
    if (exact === '0') refuse(409, 'UK_CT_NIL', 'The tax of this period is nil: there is nothing to provide.');
    refuse(409, 'UK_CT_PROVIDED', 'This tax is provided already. Record its settlement instead.');
  }
  // The approval names the whole tax, not the change, and is compared as text, so "01900000"
  // doesn't match "1900000".
  if (asked.approved_liability_minor !== exact) {
    refuse(422, 'UK_CT_LIABILITY', [
      'The approved liability must be the exact tax of this working: {amount}, or {pence} pence.',
      { amount: pounds(BigInt(exact)), pence: exact },
    ]);
  }
  if (asked.posting_date < asked.period.end) {
    refuse(422, 'UK_CT_DATE', ['The tax of a period is charged on {date} or later.', { date: asked.period.end }]);
  }
  const { expense, payable } = taxAccountsOf(readBody(ctDraft, asked.config));
  postTax(call, asked, 'provision', change > 0n ? [expense, payable] : [payable, expense], change);
}

/** Pays what is owed of the provided tax from cash or bank. */
export function postSettlement(call: Call, asked: Settlement): void {
  const { balance_minor } = figuresOf(asked);
  const owed = BigInt(balance_minor);
  // The form is checked before BigInt, which throws on text that is no whole number.
  if (!isPence(asked.amount_minor) || asked.amount_minor === '0') {
    refuse(422, 'INVALID_AMOUNT', 'Enter the settlement in whole pence, above zero.');
  }
  const amount = BigInt(asked.amount_minor);
  // The balance is provided less paid, so it falls below zero when a correction lowers a tax that
  // was already paid.
  if (owed <= 0n) refuse(409, 'UK_CT_SETTLED', 'Nothing is owed for this period.');
  if (amount > owed) {
    refuse(422, 'UK_CT_OVERPAID', ['Only {amount} is still owed for this period.', { amount: pounds(owed) }]);
  }
  if (asked.posting_date < asked.period.start) {
    refuse(422, 'UK_CT_DATE', ['The tax of a period is paid on {date} or later.', { date: asked.period.start }]);
  }
  const { payable } = taxAccountsOf(readBody(ctDraft, asked.config));
  const source = moneySource(call, { cash_account_id: asked.cash_account_id });
  postTax(call, asked, 'settlement', [payable, source.id], amount);
}

function postTax(
  call: Call,
  { id, period, posting_date: date, source_reference }: Provision | Settlement,
  what: string,
  [debited, credited]: readonly [string, string],
  change: bigint,
): void {
  if (date > ukToday(call)) refuse(422, 'FUTURE_DATE', 'Choose the day of the posting, not a later one.');
  // The sign has already chosen the sides, so both lines carry the plain amount and the entry
  // balances.
  const amount = change < 0n ? -change : change;
  const lines: NewLine[] = [
    { account: debited, debit: amount },
    { account: credited, credit: amount },
  ];
  const memo = `Corporation Tax ${what} · ${period.label} · ${source_reference}`;
  postJournalEntry(call, { id, date, memo, source: { type: TAX_ENTRY, id: period.id }, lines });
}

/**
 * A cast without a check: `computeTax` spreads a `CTWorking` into `shown`, and both postings
 * depend on its field names.
 */
const figuresOf = ({ working }: PostingRequest) => working.shown as unknown as CTWorking;

const refuseUnknown = () => refuse(409, 'UK_CT_UNKNOWN', 'The tax of this period is not worked out yet.');
