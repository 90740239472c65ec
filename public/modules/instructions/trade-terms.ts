/*
 * Holds the questions asked for a draft of a trade, party, expense or stock command, as tables and
 * not as code. A term joins a label to a path in the command, with options for when it applies,
 * which choices it offers and how an answer is stored. Adapters that share a table are told apart
 * by the operation of the command, through predicates made with only() and except(). Where one
 * answer touches several fields, a set function writes them together, so that they change in step.
 */
import { isWayToPay, WAY_NAMES, WAYS_TO_PAY } from '../../../packages/accounting-core/ways-to-pay.ts';
import type { Command } from '../../shared/instructions/command.ts';
import type { Adapter, Operation } from '../../shared/instructions/workflows.ts';
import type { DraftTerms, Term } from './draft-editor.ts';

/**
 * Makes a test of a command that can serve as `when`. With no operations it matches nothing, and
 * so except() with none matches everything.
 */
export const only =
  (...operations: readonly Operation[]) =>
  ({ operation }: Command): boolean =>
    operations.some((one) => one === operation);

export const except =
  (...operations: readonly Operation[]) =>
  (command: Command): boolean =>
    !only(...operations)(command);

export const SIDES = { debit: 'Debit', credit: 'Credit' };

/** The account was named for the old way. */
function settleBy(command: Command, way: string | null): void {
  // Null, or a way that isWayToPay refuses, clears the whole settlement. Otherwise a new object
  // replaces the old one, so no field of the earlier choice is carried over.
  command.settlement = isWayToPay(way) ? { method: way, source_name: null } : null;
}

/**
 * Stores one answer in two fields. 'split' is the exception: the settlement stays as it is,
 * because the way of the part paid now is asked by a term of its own, and clearing it here would
 * lose that answer. A way that isn't in PAYMENT_METHODS is stored as null.
 */
function payBy(command: Command, way: string | null): void {
  command.payment_method = PAYMENT_METHODS.find((one) => one === way) ?? null;
  if (way !== 'split') settleBy(command, way);
}
/**
 * The literal types let find() in payBy give back a payment method and not just a string.
 */
const PAYMENT_METHODS = [...WAYS_TO_PAY, 'credit', 'split'] as const;

/**
 * A sale that is paid in parts lists its payments instead, so it isn't asked for a single way
 * here.
 */
const isPartPaidPurchase = (command: Command) =>
  command.payment_method === 'split' && only('purchase.create', 'service.purchase')(command);
const sells = only('sale.create', 'service.create');

const TRADE: DraftTerms = {
  changed: 'You changed something. Press Check to see whether it fits.',
  hasOwnLines: true,
  terms: [
    ['Date', 'date'],
    ['Party name', 'party_name'],
    ['Line {number} item name', 'lines.*.item_name'],
    ['Line {number} quantity', 'lines.*.quantity'],
    ['Price of one in line {number}', 'lines.*.unit_price'],
    ['Discount (empty if none)', 'discount'],
    ['Tax in % (empty if you don’t know)', 'tax_percent'],
    [
      'Settlement',
      'payment_method',
      { choices: { ...WAY_NAMES, credit: 'On account', split: 'A part now' }, set: payBy },
    ],
    ['Paid now by', 'settlement.method', { when: isPartPaidPurchase, choices: WAY_NAMES, set: settleBy }],
    ['Amount already paid / received', 'paid'],
    ['Amount of payment {number}', 'payments.*.amount', { when: sells }],
    ['Account of payment {number}', 'payments.*.source_name', { when: sells }],
    ['Way of payment {number}', 'payments.*.method', { when: sells, choices: WAY_NAMES, isGiven: true }],
  ],
};

/**
 * Two terms of PARTY write the same path under opposite conditions, so one label applies at a
 * time: "Existing" for operations ending in .update or .archive, "New" for the others.
 */
const isParty = ({ operation }: Command) => /\.(?:update|archive)$/.test(operation);
const PARTY: DraftTerms = {
  answers: true,
  terms: [
    ['Existing party name', 'party_name', { most: 120, when: isParty }],
    ['New party name', 'party_name', { most: 120, when: (command) => !isParty(command) }],
  ],
};

/** What has been paid ahead is no expense yet, and has an entry of its own; what was owed has been one already. */
const KINDS_OF_EXPENSE: Readonly<Record<string, Operation>> = {
  expense: 'expense.create',
  journal: 'expense.prepaid',
  owed: 'payment.create',
};
/**
 * The two expense forms differ just in the label of their account, so that term is passed in and
 * takes its place after the date.
 */
const EXPENSE = (account: Term): DraftTerms => ({
  changed: 'You changed something. Press Check to see whether it fits.',
  isTyped: true,
  terms: [
    ['Expense date', 'date'],
    account,
    ['Amount', 'total'],
    ['Supplier (if any)', 'party_name', { when: only('expense.create') }],
    ['How it was paid', 'payment_method', { choices: { ...WAY_NAMES, credit: 'On credit' }, set: payBy }],
    [
      'What was it?',
      'question',
      {
        when: ({ question }) => Boolean(question),
        choices: {
          expense: 'An expense of now',
          journal: 'Paid ahead, for later months',
          owed: 'Money that we owed already',
        },
        // Starts from `given` and not from the command as it now stands, so that changing one's
        // mind works: 'owed' sets payment.create and drops the question, and a later 'journal'
        // sets expense.prepaid and brings the question back. With no kind, both fields return to
        // what was given.
        set(command, kind, given) {
          command.question = kind === 'expense' || kind === 'owed' ? null : given.question;
          command.operation = (kind && KINDS_OF_EXPENSE[kind]) || given.operation;
        },
      },
    ],
  ],
});

const moves = only('inventory.transfer');
const opens = only('inventory.opening');
/**
 * Three terms share stock.mode. Their conditions exclude each other and together cover every
 * operation, so a command gets one list of choices. A new operation falls under the third unless
 * it is named in except().
 */
const STOCK: DraftTerms = {
  terms: [
    ['What has happened', 'stock.mode', { when: moves, choices: { transfer: 'Transfer' } }],
    ['What has happened', 'stock.mode', { when: opens, choices: { opening: 'Opening stock' } }],
    [
      'What has happened',
      'stock.mode',
      {
        when: except('inventory.transfer', 'inventory.opening'),
        choices: { increase: 'Increase', decrease: 'Decrease', count: 'Counted' },
      },
    ],
    ['Stock date', 'date'],
    ['From which place', 'stock.from_location_name'],
    ['To which place', 'stock.to_location_name', { when: moves }],
    ['Product {number} name', 'lines.*.item_name'],
    ['Line {number} quantity / count', 'lines.*.quantity'],
    ['What one of product {number} cost', 'lines.*.unit_price', { when: opens }],
  ],
};

/** Of goods, money and the people behind them. */
export const TRADE_TERMS = {
  sale: TRADE,
  purchase: TRADE,
  invoice: TRADE,
  bill: TRADE,

  payment: {
    isTyped: true,
    terms: [
      ['Party name', 'party_name'],
      ['Number of the bill', 'payment.document_reference', { when: ({ payment }) => Boolean(payment) }],
      ['Payment date', 'date'],
      ['Amount', 'total'],
      ['Number of bill {number}', 'payment.documents.*.document_reference'],
      ['Amount for bill {number}', 'payment.documents.*.amount'],
    ],
  },

  party: PARTY,
  partyarchive: PARTY,

  refund: {
    terms: [
      ['Customer name', 'party_name'],
      ['Refund amount', 'total'],
      ['Refund date', 'date'],
    ],
  },

  return: {
    terms: [
      ['Original document reference', 'reference'],
      ['Return date', 'date'],
      ['Returned item {number}', 'lines.*.item_name'],
      ['Return quantity {number}', 'lines.*.quantity'],
    ],
  },

  purchasereceipt: {
    terms: [
      ['Original document reference', 'reference'],
      ['Receipt date', 'date'],
      ['Delivered item {number}', 'lines.*.item_name'],
      ['Delivered quantity {number}', 'lines.*.quantity'],
    ],
  },

  partyopening: {
    terms: [
      ['Customer or supplier', 'party_name'],
      ['Opening amount', 'total'],
      ['Opening date', 'date'],
      ['Opening side', 'administration.side', { choices: SIDES }],
    ],
  },

  expense: EXPENSE(['Expense account name', 'lines.0.account_name']),
  prepaid: EXPENSE(['Account for what is paid ahead', 'lines.0.account_name']),

  stock: STOCK,
  stockopening: STOCK,
} satisfies Partial<Record<Adapter, DraftTerms>>;
