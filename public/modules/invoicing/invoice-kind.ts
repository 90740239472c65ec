import { type BadgeTone, badge } from '../../core/badge.ts';
import {
  confirmInvoicePayment,
  confirmInvoicePosted,
  confirmInvoiceReversed,
  type InvoiceDetail,
  type InvoiceStatus,
  invoiceMoneyInput,
  readInvoiceDetail,
} from '../../services/invoice-values.ts';
import { heldIntent } from '../../services/live-sale-review.ts';
import { signedIn } from '../../shared/owner-snapshot.ts';
import type { TradeKind } from '../trade/trade-kind.ts';

/** Invoices for the dialogs that they share with bills. */
export const INVOICE: TradeKind<InvoiceDetail> = {
  path: '/invoices',
  numberOf: ({ invoice_number }) => invoice_number,
  partyOf: ({ customer_name }) => customer_name,
  heldAs,
  read: readInvoiceDetail,
  money: invoiceMoneyInput,
  posted: confirmInvoicePosted,
  paid: confirmInvoicePayment,
  reversed: confirmInvoiceReversed,
  texts: {
    post: 'Post this invoice to your books?',
    posted: 'Invoice posted',
    notDraft: 'Only a draft invoice can be posted',
    unposted: 'It isn’t known whether the invoice was posted. Look at it before you try again',
    paymentDay: 'Receipt date',
    paid: 'Payment received',
    tooMuch: 'Payment exceeds the invoice balance',
    offline: 'Connect to see the invoices.',
    reverse: 'Post a reversing journal and void this invoice? The original stays on the ledger.',
    heldReversal: 'Retry keeps the original invoice reversal.',
    reversed: 'Invoice reversed. Post a replacement if needed.',
  },
};

const ACTIONS = ['edit', 'post', 'payment', 'reversal'] as const;

/** What can be done to an invoice. */
export type InvoiceAction = (typeof ACTIONS)[number];

/** Under which what is held of an action is found. */
export function heldAs(action: InvoiceAction, id: string): string {
  return `gl-invoice:${action}:${id}`;
}

/** The outcome of the action is open: it can only be sent again as it was. */
export const isHeld = (action: InvoiceAction, id: string): boolean =>
  heldIntent(window, heldAs(action, id), signedIn()) !== null;

/** Something else that was begun with the invoice has to be settled first. */
export const isBlocked = (action: InvoiceAction, id: string): boolean =>
  ACTIONS.some((other) => other !== action && isHeld(other, id));

export function needUnblocked(action: InvoiceAction, id: string): void {
  if (isBlocked(action, id)) throw new Error('Confirm the original invoice action before starting another.');
}

/** What people call the states of an invoice. */
export const INVOICE_STATES: readonly (readonly [InvoiceStatus, string])[] = [
  ['draft', 'Draft'],
  ['sent', 'Sent'],
  ['partial', 'Partial'],
  ['paid', 'Paid'],
  ['void', 'Void'],
];

const TONES: Readonly<Record<InvoiceStatus, BadgeTone>> = {
  draft: 'plain',
  sent: 'info',
  partial: 'warn',
  paid: 'ok',
  void: 'danger',
};

export const stateBadge = (status: InvoiceStatus) =>
  badge(INVOICE_STATES.find(([state]) => state === status)?.[1] ?? status, TONES[status]);
