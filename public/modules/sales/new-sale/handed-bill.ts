import { restoreDocumentId } from '../../../services/document-identity.ts';
import { businessOwner, type OwnerSnapshot } from '../../../shared/owner-snapshot.ts';
import type { TillPage } from '../../pos/page.ts';
import type { OpenTicket } from '../../pos/ticket.ts';

/** A bill of the owner's till with goods that only the server sells, such as medicines. */
export interface HandedBill {
  readonly ticket: OpenTicket;
  /** Under which the till has kept it as a draft. */
  readonly id?: string | undefined;
  /** The form has it now. */
  taken(): void;
}

let waiting: { readonly bill: HandedBill; readonly owner: OwnerSnapshot } | undefined;

/** Has the form of a sale take the bill when it opens next. Until then it is the till's. */
export function handOverBill(bill: HandedBill): void {
  waiting = { bill, owner: businessOwner() };
}

/** Puts the bill that waits into the form. Call it after the form has found what was left in it: that sale comes first. */
export function takeHandedBill({ review, toast }: TillPage): void {
  const handed = waiting;
  waiting = undefined;
  if (!handed?.owner.holds()) return;
  if (review.intent || review.busy || review.openTicket?.().cart.length) {
    toast(IS_TAKEN, 'warn');
    return;
  }
  const { ticket, id, taken } = handed.bill;
  if (id) restoreDocumentId(review, id);
  review.openTicket = () => ticket;
  taken();
  toast(SOLD_HERE, 'info');
}

const IS_TAKEN = 'Finish the sale that is open here first. The bill of the till waits there.';
const SOLD_HERE = 'The server sells these goods by their lots. Check the sale here and save it.';
