/*
 * Turns an issued customer credit and its recorded uses into the content of a report. The head of
 * the record is checked first, then each use is read into minor units together with its finished
 * row, and the totals are written only once the original amount, the uses and the balance agree. A
 * check that fails refuses the whole paper, so no partial one comes out.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { isUuid } from '../../../packages/shared/uuid.ts';
import { say } from '../../core/phrases.ts';
import { isIdentityText, isList, isOneOf, must, optional, readRows, refuse } from '../answers/answer-reading.ts';
import type { DocumentContent } from '../merchant-document-actions.ts';
import { amountsOf, type DocumentSelection, documentDay, partyOf, selectedSource } from './commitment-source.ts';
import { needTodaysDecimals, paperTitle, sumOf } from './paper-source.ts';

/** The paper of a credit that a customer was given, with each use of it. */
export function creditNoteContent(record: unknown, selection: DocumentSelection): DocumentContent {
  const note = selectedSource(record, 'credit_no', selection);
  const { currency, reference } = selection;
  const date = documentDay(note.issued_at);
  const { status, redemptions } = note;
  const isIssued = isOneOf('open', 'redeemed', 'void')(status) && isUuid(note.journal_entry_id);
  if (!isIssued || !isList(redemptions)) refuse('Issued credit source is unavailable');
  // Amounts of several days are added up as bare minor units, which works only while the currency
  // has the same decimals on each of them: 5.00 is 500 with two decimals, but 5000 with three. So
  // the day of issue and the day of each use must both have today's decimals.
  const needDecimals = (on: string) =>
    needTodaysDecimals(currency, on, 'Historical credit currency scale needs a confirmed contract');
  needDecimals(date);

  const amounts = amountsOf(currency, date);
  const issued = amounts.minor(note.original);
  const uses = readRows(
    redemptions,
    (use, isNew) => {
      const unavailable = () => refuse('Recorded credit use is unavailable');
      const { id, entry_id, redeemed_at, amount } = isRecord(use) ? use : unavailable();
      const on = documentDay(redeemed_at);
      const used = amountsOf(currency, on).minor(amount);
      // A repeated id, a use of zero or a use from before the day of issue refuses the paper; a
      // use on the day of issue itself passes. The comparison relies on documentDay giving values
      // that sort by date.
      if (!isUuid(id) || !isNew(id) || !isUuid(entry_id) || used === 0n || on < date) unavailable();
      needDecimals(on);
      return { used, row: [on, say('Recorded credit use'), amounts.write(used)] };
    },
    'redemptions',
  );

  const used = sumOf(uses.map((use) => use.used));
  const balance = amounts.minor(note.balance);
  const isVoid = status === 'void';
  // What was left of a void note has been taken back.
  const isBalanced = isVoid ? balance === 0n : issued - used === balance;
  // With 10000 issued and 4000 used, an open note must have 6000 left, and a redeemed one is
  // refused until its balance is 0. A void note must have 0 left whatever was used, so for it only
  // `used > issued` limits the uses.
  if (issued === 0n || used > issued || !isBalanced || (status === 'redeemed' && balance !== 0n)) {
    refuse('Credit note balance does not reconcile');
  }

  const said = [
    say('This document records issued credit and its current use. It is not a cash payment receipt.'),
    say(['Status: {status}.', { status: say(String(status)) }]),
  ];
  if (isVoid) {
    const reason = must(isIdentityText, 'Credit cancellation reason is unavailable')(note.void_reason);
    said.push(say(['Voided on {date}. Reason: {reason}.', { date: documentDay(note.voided_at), reason }]));
  }
  // An empty reason counts as none and skips the text check, so the paper just has no line for it.
  const reason =
    note.reason === '' ? null : optional(must(isIdentityText, 'Credit issue reason is unavailable'))(note.reason);
  if (reason) said.push(say(['Issue reason: {reason}', { reason }]));
  return {
    kind: 'report',
    title: paperTitle(`${say('Credit note')} · ${reference}`, status),
    party: partyOf(note, 'customer_name'),
    currency,
    date,
    columns: ['Date', 'Event', 'Amount'],
    amountColumns: [2],
    rows: [[date, say('Credit issued'), amounts.write(issued)], ...uses.map(({ row }) => row)],
    totals: [
      ['Original credit', amounts.write(issued)],
      ['Recorded credit use', amounts.write(used)],
      ['Current credit balance', amounts.write(balance)],
    ],
    notes: said.join(' '),
  };
}
