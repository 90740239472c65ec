/*
 * Describes bills to the dialogs that they share with invoices: where they are found, how answers
 * are read and confirmed, and what is said. It also gives the names and badge colours of a bill's
 * states.
 */
import { type BadgeTone, badge } from '../../core/badge.ts';
import type { Phrase } from '../../core/phrases.ts';
import {
  type BillDetail,
  type BillStatus,
  billMoneyInput,
  confirmBillPayment,
  confirmBillPosted,
  confirmBillReversed,
  readBillDetail,
} from '../../services/bill-values.ts';
import type { TradeKind } from '../trade/trade-kind.ts';

/** Bills for the dialogs that they share with invoices. */
export const BILL: TradeKind<BillDetail> = {
  path: '/bills',
  numberOf: ({ bill_number }) => bill_number,
  partyOf: ({ supplier_name }) => supplier_name,
  // Posting bill 7 under the action "post" is held as "expense-bill-post:7". The editor uses the
  // same prefix with "edit" and "draft", so an action of either name could meet its records.
  heldAs: (action, id) => `expense-bill-${action}:${id}`,
  read: readBillDetail,
  money: billMoneyInput,
  posted: confirmBillPosted,
  paid: confirmBillPayment,
  reversed: confirmBillReversed,
  texts: {
    post: 'Post this bill to GL?',
    posted: 'Bill posted',
    notDraft: 'Only a draft bill can be posted; refresh the list',
    unposted: 'Bill posting is unconfirmed; review the actual bill before retrying',
    paymentDay: 'Payment date',
    paid: 'Payment applied',
    tooMuch: 'Payment exceeds the bill balance',
    offline: 'Expense bills are unavailable offline; reconnect to review current bills',
    reverse: 'Post a reversing journal and void this bill? The original stays on the ledger.',
    heldReversal: 'Retry keeps the original bill reversal.',
    reversed: 'Bill reversed. Post a replacement if needed.',
  },
};

/** What people call the states of a bill. */
export const BILL_STATES: readonly (readonly [BillStatus, Phrase])[] = [
  ['draft', 'Draft'],
  ['received', ['Received', { meaning: 'a bill' }]],
  ['partial', 'Partial'],
  ['paid', 'Paid'],
  ['void', 'Void'],
];

/**
 * Typed by status, so a new one doesn't compile until it has a tone.
 */
const TONES: Readonly<Record<BillStatus, BadgeTone>> = {
  draft: 'plain',
  received: 'info',
  partial: 'warn',
  paid: 'ok',
  void: 'danger',
};

/**
 * A status missing from the list above is shown by its own word.
 */
export const stateBadge = (status: BillStatus) =>
  badge(BILL_STATES.find(([state]) => state === status)?.[1] ?? status, TONES[status]);
