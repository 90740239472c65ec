import type { Phrase } from '../../core/phrases.ts';
import { fmt } from '../../core.ts';
import type { OpenTicket } from './ticket.ts';

/** What a form has beyond the fields of the till. */
export interface BillForm {
  /** What the button says, also while it works. */
  send(total: string): Phrase;
  readonly sending: string;
  /** The button names who buys, too. */
  readonly namesBuyer?: true;
  /** How the form writes amounts. */
  readonly money: typeof fmt.money;
  /** Prices can be changed, too. */
  readonly hasRates: boolean;
  /** What the form's own fields add to the ticket. */
  read(): Partial<OpenTicket>;
  /** Writes a ticket into the form's own fields. */
  show(ticket: OpenTicket): void;
  /** Empties the form's own fields. */
  readonly clear?: () => void;
  /**
   * Goes back to the usual terms. Where a form has it, they and the day stay as they are from one sale to the next, until
   * the form is left.
   */
  readonly forget?: () => void;
  /** Fails while nothing can be computed yet. */
  check(): void;
  /** Hears the end of every computation. */
  drawn(isComputed: boolean): void;
}

export const TILL_FORM: BillForm = {
  send: (total) => ['Complete Sale · {total}', { total }],
  sending: 'Complete Sale',
  namesBuyer: true,
  money: fmt.amount,
  hasRates: false,
  read: () => ({}),
  show() {},
  check() {},
  drawn() {},
};
