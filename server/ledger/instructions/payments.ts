/*
 * Prepares receipts, payments to suppliers, refunds to customers and expenses. A preparer finds
 * the party, amount and source of the money, then returns a draft together with the posting that
 * would book it. Receipts and payments also go through `settled`, which divides the money among
 * open documents or leaves it on account. On the way, `told` collects what the person should see,
 * such as open documents, even if no proposal comes of it. The helpers at the end match the ways
 * of saying a document's number.
 */
import type { Command } from '../../../public/shared/instructions/command.ts';
import type { OpenDocument } from '../../../public/shared/instructions/review.ts';
import type { Operation } from '../../../public/shared/instructions/workflows.ts';
import { majorText, minorOf, moneyText } from '../amounts.ts';
import { openDocuments, type Payable } from '../money/settlements.ts';
import { findNamed, type Named } from './names.ts';
import type { Preparation, Preparer } from './preparation.ts';
import { findExpenseAccount, findParty, findSource, partiesOf, saidSource, staffOf, wayOf } from './records.ts';

/** Money from customers and to suppliers, and what is spent. */
export const PAYMENTS = {
  'receipt.create': payment('receipt'),
  'payment.create': payment('disbursement'),

  'customer.refund': {
    request: () => ['POST', '/customers/-/refund'],
    prepare(preparation) {
      const { command, date, call } = preparation;
      const customer = findParty(preparation, 'customer');
      const amount = preparation.amount(command.total);
      if (!customer || !amount) return undefined;
      const method = wayOf(command) ?? 'cash';
      const terms = { date, amount, reference: command.reference };
      const posting = {
        path: '/customers/:id/refund',
        params: { id: customer.id },
        body: { ...terms, method, reason: 'Refund of credit' },
      };
      // Tried before the form is offered: nothing that is entered there could make up for missing credit.
      const { answer, entry } = preparation.rehearse(posting);
      // Without an answer the rehearsal failed: its first warning is the message, or the general
      // one where it gave none.
      if (!answer) return preparation.need(entry.warnings?.[0] ?? NO_CREDIT);
      const draft = { ...terms, party_id: customer.id, currency: call.tenant.currency, payment_method: method };
      return { draft, posting };
    },
  },

  'expense.create': {
    request: () => ['POST', '/expenses'],
    prepare(preparation) {
      const { command, date, call } = preparation;
      const isOwed = command.payment_method === 'credit';
      const said = command.lines[0]?.account_name;
      const account = findExpenseAccount(preparation, said);
      // A cost on credit needs a supplier. For a paid one the party is looked up as a supplier
      // unless the name fits customers alone; then it is left out and the cost is booked without a
      // party.
      const hasSupplier = isOwed || (command.party_name && !isOnlyBuyer(preparation, command.party_name));
      const supplier = hasSupplier ? findParty(preparation, 'supplier') : undefined;
      const amount = preparation.amount(command.total);
      const source = isOwed ? undefined : findSource(preparation, 'payment', saidSource(command), wayOf(command));
      // On credit no source is looked up, so only a supplier can satisfy the last condition.
      if (!account || !amount || !(source ?? supplier)) return undefined;
      // Without a source the method is 'ap' and `cash_account_id` is left out altogether.
      const terms = {
        currency: call.tenant.currency,
        amount,
        account_code: account.secondary ?? '',
        party_id: supplier?.id ?? null,
        payment_method: source?.method ?? 'ap',
        ...(source && { cash_account_id: source.id }),
      } as const;
      return {
        draft: { ...terms, date, account_id: account.id, memo: command.memo ?? said ?? null },
        posting: { path: '/expenses', body: { ...terms, expense_date: date } },
      };
    },
  },
} satisfies Partial<Record<Operation, Preparer>>;

/** A customer may take the money for a cost, too. */
const isOnlyBuyer = (preparation: Preparation, name: string): boolean =>
  findNamed(name, partiesOf(preparation, 'customer')).likely.length > 0 &&
  findNamed(name, partiesOf(preparation, 'supplier')).likely.length === 0;

function payment(direction: 'receipt' | 'disbursement'): Preparer {
  const isReceipt = direction === 'receipt';
  return {
    request: () => ['POST', '/payments', { direction }],
    prepare(preparation) {
      const { command, date, call, told } = preparation;
      const party = findParty(preparation, isReceipt ? 'customer' : 'supplier');
      if (!isReceipt && !party) offerOther(preparation);
      const amount = preparation.amount(command.total);
      const source = findSource(preparation, 'line:0', saidSource(command), wayOf(command));
      // Returns only after amount and source were looked up, so a missing party does not keep them
      // from being asked about.
      if (!party) return undefined;
      const open = openDocuments(call, party.id, isReceipt);
      const due = open.reduce((sum, document) => sum + dueOf(document), 0);
      // Told before the documents are settled, so that the open ones can be seen while it is still
      // a question which is meant.
      told.open_documents = open.map((document) => tellOpen(preparation, document));
      told.party_outstanding = majorText(call, due);
      const allocations = amount && settled(preparation, open, amount);
      // An empty list is truthy and passes: it means money on account. Undefined means that the
      // question of the documents is open.
      if (!allocations || !source) return undefined;
      const terms = {
        party_id: party.id,
        direction,
        currency: call.tenant.currency,
        amount,
        cash_account_id: source.id,
        reference: command.reference,
      };
      // The draft omits an empty list of allocations. The posting always has the list, with a
      // policy that says whether it was chosen, and calls each id `document_id`.
      return {
        draft: { ...terms, date, ...(allocations.length > 0 && { allocations }) },
        posting: {
          path: '/payments',
          body: {
            ...terms,
            payment_date: date,
            payment_method: source.method,
            allocation_policy: allocations.length > 0 ? 'selected' : 'on_account',
            allocations: allocations.map(({ id, ...part }) => ({ ...part, document_id: id })),
          },
        },
      };
    },
  };
}

/** "Paid Bilal 500" is a refund where Bilal is a customer, and an advance where he works here. */
function offerOther(preparation: Preparation): void {
  const { command, told } = preparation;
  const { party_name: name } = command;
  if (!name) return;
  // A customer has to be the only match, since a refund is offered for that person; for staff a
  // likely match is enough. Customers are tried first, so a name that fits both leads to a refund.
  if (findNamed(name, partiesOf(preparation, 'customer')).meant) {
    told.alternative = { ...command, operation: 'customer.refund' satisfies Operation };
  } else if (findNamed(name, staffOf(preparation)).likely.length > 0) {
    const payroll = { employee_name: name };
    told.alternative = { ...command, operation: 'payroll.advance' satisfies Operation, payroll };
  }
}

/**
 * What is still open, in minor units, so it can be added and compared exactly.
 */
const dueOf = ({ totalMinor, paidMinor }: Payable) => totalMinor - paidMinor;

const tellOpen = ({ call }: Preparation, document: Payable): OpenDocument => ({
  id: document.id,
  reference: document.called,
  date: document.date,
  outstanding: majorText(call, dueOf(document)),
});

interface Part {
  readonly id: string;
  readonly kind: Payable['kind'];
  readonly amount: string;
}

/**
 * Offered among the documents as a choice. No document is found under its id, which is how
 * `settled` recognises that the money stays on account.
 */
const ON_ACCOUNT: Named = { id: 'on_account', name: 'On account' };
const NO_CREDIT = 'Only money in credit can be refunded.';
const TOO_MUCH = 'This is more than is due on the document. Correct the amount, or keep the payment on account.';

/** The documents that the money is for, none where it stays on account; undefined while that is a question. */
function settled(preparation: Preparation, open: readonly Payable[], amount: string): readonly Part[] | undefined {
  const { command, call, told } = preparation;
  const rows = open.map((one) => ({
    ...one,
    name: one.called,
    codes: [...codesOf(one.called), ...codesOf(one.reference)],
  }));
  // A single entry in `documents` is treated like a plain reference, and its own amount is not
  // read. Two or more are settled one by one.
  const { documents = [], document_reference: named = documents[0]?.document_reference } = command.payment ?? {};
  if (documents.length > 1) return settledSeveral(preparation, rows, documents, amount);

  const paid = minorOf(call, amount);
  // With 500 and 800 due, a payment of 800 points to the second document. If both were 800 there
  // would be two exact ones, and the money would stay on account unless a document is named.
  const exact = rows.filter((document) => dueOf(document) === paid);
  const chosen = preparation.find<Named>({
    key: 'document',
    kind: 'Document',
    said: named && wordsFor(named, rows),
    rows: [ON_ACCOUNT, ...rows],
    // Whoever pays the exact amount of one invoice means that one.
    usual: exact.length === 1 ? exact[0] : ON_ACCOUNT,
  });
  if (!chosen) return undefined;
  const document = rows.find(({ id }) => id === chosen.id);
  const money = moneyText(call, paid);
  told.settlement = document
    ? ['{money} is set against {document}.', { money, document: document.called }]
    : ['{money} stays on account; no document is settled.', { money }];
  if (!document) return [];
  // Paying less than is due is fine and settles a part; paying more raises a question instead of
  // splitting the rest off.
  if (paid > dueOf(document)) return preparation.need(TOO_MUCH);
  return [{ id: document.id, kind: document.kind, amount }];
}

type Open = Payable & Named;

/**
 * Settles one payment against several named documents. Each needs a match among the open ones and
 * an amount of its own, and together they must use up the payment exactly.
 */
function settledSeveral(
  preparation: Preparation,
  rows: readonly Open[],
  documents: NonNullable<NonNullable<Command['payment']>['documents']>,
  amount: string,
): readonly Part[] | undefined {
  const { call } = preparation;
  const parts = documents.flatMap(({ document_reference: said, amount: part }): Part[] => {
    // Only a sure match counts; a name that is merely similar is treated as not found.
    const document = said ? findNamed(wordsFor(said, rows), rows).meant : undefined;
    const exact = preparation.amount(part, 'Say how much is for each document.');
    if (!document) preparation.need('One of the documents is not open for this party. Correct its number.');
    if (!document || !exact) return [];
    if (minorOf(call, exact) > dueOf(document)) preparation.need(TOO_MUCH);
    return [{ id: document.id, kind: document.kind, amount: exact }];
  });
  // An entry without a document or amount was dropped above, so a shorter list means that a part
  // is still unclear and the sum is not worth checking.
  if (parts.length < documents.length) return undefined;
  const sum = parts.reduce((total, part) => total + minorOf(call, part.amount), 0);
  // Parts of 300 and 200 fit a payment of 500 and no other; a remainder is not put on account.
  if (sum === minorOf(call, amount)) return parts;
  return preparation.need('The amounts of the documents must come to the amount paid.');
}

/** "Invoice 105" is INV-000105. */
export const numberOf = (reference: string): string => /0*(\d+)\D*$/.exec(reference)?.[1] ?? reference;

/** "INV-105" is INV-000105 as well, but not INVB-105, which another till has given. No whole number is written so. */
const shortOf = (reference: string): string => reference.replace(/-0*(?=\d)/, '');

/** How people name a document: by its whole number, or by less of it. */
export const codesOf = (reference: string): string[] => [reference, numberOf(reference), shortOf(reference)];

/** Whoever says a whole number, such as the one on a receipt, means no other that is like it but for its zeros. */
export const wordsFor = (said: string, rows: readonly Named[]): string => {
  // Compared without regard to case or outer spaces, but with all zeros, against every name and
  // code of the rows.
  const whole = said.trim().toLowerCase();
  if (rows.some(({ name, codes = [] }) => [name, ...codes].some((one) => String(one).toLowerCase() === whole)))
    return said;
  // A prefix that was said is kept: "INV-00105" becomes "INV-105", which the short code of
  // INV-000105 matches. Without one the number is enough, so "invoice 105" becomes "105".
  return /[a-z]-\d/i.test(said) ? shortOf(said) : numberOf(said);
};
