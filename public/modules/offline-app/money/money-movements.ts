import type { Phrase } from '../../../core/phrases.ts';
import type { AccountClass } from '../../../shared/shell-records.ts';

/** Money out, money in, and money moved between own accounts. */
export type MoneyFormKind = 'payout' | 'payin' | 'xfer';

/** The receipt or the payment of a party. */
export type PartyForm = 'rcpt' | 'pay';
/** The two fields for accounts, in the order in which people think of them. */
export type AccountPlace = 'first' | 'second';

/** What makes the forms for money out, money in and transfers differ. */
export interface Movement {
  title: string;
  subtitle: string;
  example: string;
  first: Phrase;
  second: Phrase;
  debit: AccountPlace;
  /** Which accounts may stand against the money, the usual ones first. None: it goes to another account of money. */
  against: readonly AccountClass[];
  /** The counterparty's field. */
  party?: string;
  /** People whose balance such money moves, with what it is then and the form for it. The first list with that name counts. */
  parties: readonly (readonly [list: 'customers' | 'suppliers', label: string, form?: PartyForm])[];
  /** What the money of such a person is not, in the sentence that leads to that form. */
  isNot: string;
  /** The way to the party's form, for whoever came here for it. */
  road?: { question: string; button: string; form: PartyForm };
}

export const MOVEMENTS: Readonly<Record<MoneyFormKind, Movement>> = {
  payout: {
    title: 'Paid money',
    subtitle: 'Money that went out: what for, and from which cash or bank account.',
    example: 'Ahmed ko petty cash se 1000 entertainment ke liye diye',
    first: 'Paid from',
    second: 'For',
    debit: 'second',
    against: ['expense', 'asset', 'liability', 'equity'],
    party: 'Paid to',
    parties: [
      ['suppliers', 'supplier payment', 'pay'],
      ['customers', 'customer refund'],
    ],
    isNot: 'an expense',
    road: { question: 'Paying a supplier’s bill?', button: 'Pay supplier', form: 'pay' },
  },
  payin: {
    title: 'Received money',
    subtitle: 'Money that came in: into which cash or bank account, and what for.',
    example: 'Bilal se repair ke 5000 bank mein mile',
    first: 'Received into',
    second: 'For',
    debit: 'first',
    // Also what was lent, advanced or held back comes home.
    against: ['revenue', 'liability', 'equity', 'asset'],
    party: 'Received from',
    parties: [
      ['customers', 'customer payment', 'rcpt'],
      ['suppliers', 'supplier refund'],
    ],
    isNot: 'income',
    road: { question: 'Money from a customer’s khata?', button: 'Receive payment', form: 'rcpt' },
  },
  xfer: {
    title: 'Transfer',
    subtitle: 'Money moved between your own cash and bank accounts.',
    example: 'e.g. Deposit 50000 cash in bank',
    first: ['From', { meaning: 'where' }],
    second: ['To', { meaning: 'where' }],
    debit: 'second',
    against: [],
    parties: [],
    isNot: '',
  },
};

export const creditOf = ({ debit }: Movement): AccountPlace => (debit === 'first' ? 'second' : 'first');
