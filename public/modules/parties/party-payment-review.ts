/*
 * Opens the dialog that records a payment by a customer or to a supplier, and checks the server's
 * answer to it. Its prepare step loads the party, the accounts, the open documents and, for
 * suppliers, the withholding terms, and returns the callbacks of the form. These share the loaded
 * data, and also the line editor and withholding fields, which ready must create before preview or
 * request uses them. From the form, request builds the body; question words the confirmation from
 * that body, accepts compares the answer with it, and saved reports the outcome.
 */
import { isWayToPay } from '../../../packages/accounting-core/ways-to-pay.ts';
import type { PaymentColumns } from '../../../packages/database/posting/payment.ts';
import { type LineEditor, lineEditor } from '../../components/line-editor.ts';
import type { Modal } from '../../core/modal.ts';
import { part } from '../../core/part.ts';
import { inMarkup, ownText, type Phrase, say } from '../../core/phrases.ts';
import { WrongField } from '../../core/wrong-field.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import {
  type Fields,
  fieldsOf,
  isFilledText,
  isIdentityText,
  isOneOf,
  isText,
  refuse,
} from '../../services/answers/answer-reading.ts';
import { isDocumentId } from '../../services/document-identity.ts';
import { moneyString } from '../../services/exact-input.ts';
import { amountMinor, financialDate, summaryCurrency } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { accountName } from '../../services/ledger/account-name.ts';
import { newRequestId } from '../../services/reviews/held-form.ts';
import {
  type AllocationRow,
  isPayable,
  MAX_ALLOCATIONS,
  type OpenDocument,
  type PaymentAllocation,
  readOpenDocuments,
  reviewPaymentAllocations,
} from '../../services/reviews/payment-allocations.ts';
import { openReviewedSubmission } from '../../services/reviews/reviewed-submission.ts';
import {
  readWithholding,
  type WithholdingFields,
  withholdingFields,
  withholdingMarkup,
} from '../../services/reviews/withholding-fields.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { BESIDE } from '../../shared/told-apart.ts';
import {
  aheadMarkup,
  allocationsOf,
  NO_ROW,
  optionOf,
  type PaymentDraft,
  paymentFields,
  SEVERAL,
  type Source,
} from './party-payment-fields.ts';

/**
 * An initial draft must fit the current party, side and currency exactly. Values in entered merely
 * prefill the form, aren't held to that check, and are ignored when there is an initial draft.
 */
export interface PartyPayment {
  partyId: string;
  kind: 'customers' | 'suppliers';
  initial?: PaymentDraft | null;
  /** What was entered already, in the form that led here. */
  entered?: Partial<PaymentDraft>;
  /** Whether the page that opened the review is still there. */
  parentActive?: () => boolean;
  /** Gets the server's answer once the payment is saved and the dialog has closed. */
  onDone?: (answer: Fields) => unknown;
}

/** Either side of the same dialog. */
const SIDES = {
  customers: {
    type: 'customer',
    direction: 'receipt',
    operation: 'receipt.create',
    title: 'Record customer collection',
    question: 'Confirm collection',
    ledger: 'Open customer ledger',
    advance: 'The money comes into this account, and stands as paid ahead by the customer.',
    party_control: 'Debit this cash/bank ledger and credit customer receivables.',
  },
  suppliers: {
    type: 'supplier',
    direction: 'disbursement',
    operation: 'payment.create',
    title: 'Record supplier payment',
    question: 'Confirm supplier payment',
    ledger: 'Open supplier ledger',
    advance: 'The money leaves this account, and stands as paid ahead to the supplier. It may need approval first.',
    party_control: 'Debit supplier payables and credit this cash/bank ledger after any required approval.',
  },
} as const;

/**
 * The empty value of the placeholder option isn't among these, so request refuses a form where no
 * treatment was chosen.
 */
const isTreatment = isOneOf('party_control', 'advance');

/**
 * Takes down money that a customer has paid or a supplier was paid, once the person has seen where it goes: on account, or
 * exactly across the documents that they name.
 */
export async function openPartyPaymentReview({
  partyId,
  kind,
  initial = null,
  entered: before = {},
  parentActive = () => true,
  onDone,
}: PartyPayment): Promise<Modal> {
  // Object.hasOwn is used because a plain lookup would also find inherited names such as toString.
  // The party id is checked before it becomes part of a path.
  if (!Object.hasOwn(SIDES, kind) || !isDocumentId(partyId)) refuse('Choose the customer or supplier.');
  const side = SIDES[kind];
  const currency = summaryCurrency() ?? '';

  return openReviewedSubmission<Partial<PaymentDraft>>({
    draft: initial ?? before,
    ...(initial && { operation: side.operation }),
    parentActive,
    // The order matters: the party and the draft are checked before open documents are asked for,
    // and those must be read before the draft's allocations can be matched against them.
    async prepare({ draft, get }) {
      const [party, sources] = await Promise.all([get(`/parties/${partyId}`), get('/payment-sources')]);
      const { id, partyType, displayName, phone } = fieldsOf(party);
      // The answer must be about the requested party and of this side's type, so a supplier's id
      // opened under customers is refused instead of being booked on the wrong side.
      if (id !== partyId || partyType !== side.type || !isIdentityText(displayName) || !areSources(sources)) {
        return refuse('Payment party or source list is unavailable.');
      }
      // Another one may have the same name.
      const payer = isFilledText(phone) ? `${displayName}${BESIDE}${phone}` : displayName;
      const isCurrent = draft.currency === currency && draft.party_id === partyId && draft.direction === side.direction;
      // A mismatch matters for an initial draft alone. What was entered in another form may lack
      // party, currency or direction, and simply fills in what it has.
      if (initial && !isCurrent) refuse('Review this draft again in the current business.');
      const open = await get(`/parties/${partyId}/open-documents?direction=${side.direction}`);
      const documents = readOpenDocuments(open, partyId, currency);
      // Refuses while preparing if the draft names a document that isn't open any more, so no form
      // is drawn from a stale draft.
      const { choice, rows } = allocationsOf(draft, documents);
      // Customers have no withholding here. Without terms, no withholding fields are drawn and
      // request sends the typed amount unchanged.
      const terms = kind === 'suppliers' ? await readWithholding({ get }, partyId) : undefined;
      // Both are assigned in ready and read by preview and request. The editor has no fallback,
      // whereas the withholding fields may stay undefined and are reached with optional chaining.
      let lines: LineEditor<AllocationRow>;
      let withholding: WithholdingFields | undefined;

      /** What the payment settles, as the form says it. */
      function allocationsIn(chosen: string, amount: string, date: string): PaymentAllocation[] {
        // An empty choice is money on account, which settles nothing. A document's id takes the
        // whole payment: choosing A with 100 gives one row of 100 for A. SEVERAL takes the rows
        // from the editor instead.
        if (!chosen) return [];
        // These are the rows as they stand in the form, not the outer ones, which came from the
        // draft. Inside the map, amount is likewise the line's own and not that of the payment.
        const rows =
          chosen === SEVERAL
            ? lines.all().map(({ document_id, amount }) => ({
                document_id,
                // Without a document, that is what is missing.
                amount: document_id ? moneyString(amount, { currency }) : amount,
              }))
            : [{ document_id: chosen, amount }];
        return reviewPaymentAllocations({ documents, rows, amount, currency, date });
      }

      return {
        title: side.title,
        terms: html`<p>${ownText(payer)}</p>${safeHtml(aheadMarkup(open, documents, currency))}`,
        fields:
          paymentFields({ draft, currency, sources, documents, choice }) +
          (terms ? withholdingMarkup(terms, draft.date ?? fiscalToday()) : ''),
        note: html`<p class="hint">${inMarkup(NOTE)}</p>`,
        texts: TEXTS,
        // What was refused can be corrected here.
        endsWithRefusal: false,
        ready(form) {
          const typed = (name: string) => part<HTMLInputElement>(form, `[name="${name}"]`).value.trim();
          // Within ready this name hides the module's own entered function. It is handed over as a
          // function, so gross and day can be read from the form as they are at that moment.
          const entered = () => ({ gross: typed('amount'), day: typed('payment_date') });
          withholding = terms && withholdingFields(form, terms, entered);
          lines = lineEditor<AllocationRow>(part(form, '[data-lines]'), {
            name: 'Bill {number}',
            columns: [
              {
                label: 'Unpaid bill',
                field: 'document_id',
                // The empty first option lets a new line start without a bill. The others are the
                // same pairs that word the main list.
                choices: () => [['', say('Choose the bill…')], ...documents.map(optionOf)],
              },
              {
                label: say(['Amount for this bill · {currency}', { currency }]),
                field: 'amount',
                // An empty amount passes here, so a line just added isn't marked as wrong before
                // it is filled in. Once there is text, it must be a positive amount in the
                // payment's currency.
                check: ({ amount }) => amount && moneyString(amount, { currency, positive: true }),
              },
            ],
            lines: rows,
            remove: 'Remove this bill',
          });
          part(form, '[data-add]').addEventListener('click', () => lines.add(NO_ROW));
        },
        preview(form) {
          // Read from the form each time, so the block for several bills follows the current
          // choice.
          const isSeveral = part<HTMLSelectElement>(form, '[name="allocation"]').value === SEVERAL;
          part(form, '[data-several]').hidden = !isSeveral;
          // Stops adding at the same limit that allocationsOf applies to a draft.
          part<HTMLButtonElement>(form, '[data-add]').disabled = lines.all().length >= MAX_ALLOCATIONS;
          // Keeps at least one line to fill in while several documents are chosen. The test for
          // zero lines keeps repeated previews from piling up blank ones.
          if (isSeveral && lines.all().length === 0) lines.add(NO_ROW);
          withholding?.preview();
          return true;
        },
        request(fields) {
          const typed = (name: string) => String(fields.get(name) ?? '').trim();
          // The day comes first, because the amount, the allocations and the withholding are all
          // worked out for it.
          const date = entered('payment_date', () => financialDate(typed('payment_date')) ?? '');
          // Both failures, text that isn't money and an amount that can't be paid, are thrown
          // inside entered and so lead back to the amount field.
          const amount = entered('amount', () => {
            const text = moneyString(typed('amount'), { currency });
            if (isPayable(amountMinor(text, currency, date))) return text;
            return refuse('Enter an amount above zero.');
          });
          // The account must be one of those loaded. Its payment method is then taken from that
          // record, not from the form.
          const source = sources.find((one) => one.id === typed('cash_account_id'));
          if (!source) throw new WrongField('cash_account_id', 'Choose the cash or bank account.');
          const treatment = typed('accounting_treatment');
          if (!isTreatment(treatment)) throw new WrongField('accounting_treatment', NO_TREATMENT);
          const allocations = allocationsIn(typed('allocation'), amount, date);
          // Money paid ahead can't settle a document in the same step, so any chosen bill is
          // refused here rather than dropped.
          if (treatment === 'advance' && allocations.length > 0) {
            throw new WrongField('allocation', ADVANCE_ALLOCATED);
          }
          const reference = typed('reference');
          // Optional parts are left out rather than sent empty. Without accounting_treatment the
          // payment is for what is owed, and isPaid reads it the same way. With withholding, split
          // takes the place of the plain amount, so body.amount is what the supplier gets while
          // the allocations were worked out on the typed amount. The id is made here, and the
          // answer has to repeat it.
          return {
            path: '/payments',
            body: {
              id: newRequestId(),
              party_id: partyId,
              direction: side.direction,
              payment_date: date,
              currency,
              ...(withholding?.split(amount, date) ?? { amount }),
              cash_account_id: source.id,
              payment_method: source.method,
              allocation_policy: allocations.length > 0 ? 'selected' : 'on_account',
              ...(treatment === 'advance' && { accounting_treatment: treatment }),
              ...(allocations.length > 0 && { allocations }),
              ...(reference && { reference }),
            } satisfies PaymentColumns<'amountMinor' | 'method' | 'reference'>,
          };
        },
        // Worded from the body and not from the form, so the person confirms what will be sent.
        question({ body }) {
          const date = String(body.payment_date);
          const source = sources.find((one) => one.id === body.cash_account_id);
          const named = source && accountName({ c: String(source.code), n: String(source.name) });
          const amount = fmt.money(String(body.amount), currency, date);
          const facts = [payer, fmt.date(date), amount, named].join(' · ');
          // The body names a treatment for money paid ahead alone, so its absence selects the
          // wording for what is owed.
          const effect = side[body.accounting_treatment === 'advance' ? 'advance' : 'party_control'];
          const allocations = (body.allocations ?? []) as PaymentAllocation[];
          return {
            title: side.question,
            message: [
              `${facts}.`,
              ...[withheldOf(body, currency), effect, settling(allocations, documents, currency)].map((one) =>
                say(one),
              ),
            ].join(' '),
            confirmText: 'Record payment',
          };
        },
        accepts: (answer, { body }) => isPaid(fieldsOf(answer), body, currency),
        // Relies on accepts having passed: a status other than posted then means waiting for
        // approval, and a posted payment has a journal entry to link to. The figures come from the
        // answer, the purpose from the request.
        saved(answer, { body }) {
          const payment = fieldsOf(answer);
          const isPosted = payment.status === 'posted';
          const values = {
            number: String(payment.payment_no),
            amount: fmt.money(String(payment.amount), currency, String(payment.payment_date)),
            date: String(payment.payment_date),
          };
          return {
            text: [isPosted ? POSTED[purposeOf(body)] : PENDING, values],
            link: isPosted
              ? { text: 'Open posted journal', href: `#/journal?id=${payment.posted_entry_id}` }
              : { text: side.ledger, href: `#/${kind}?id=${partyId}` },
            after: onDone && (() => onDone(payment)),
          };
        },
      };
    },
  });
}

const TEXTS = {
  send: 'Review payment',
  retry: 'Retry same payment',
  idle: 'Nothing recorded.',
  saving: 'Saving the payment…',
  held: 'It isn’t known whether this payment was saved. Change nothing and save it again. Don’t enter another.',
  refused: 'Nothing recorded. Review the details and try again.',
  unconfirmed:
    'It isn’t known whether this payment was saved. Look under Pending submissions before you enter it again.',
};

const NOTE =
  'Write down money that was already received or paid: no money is sent. Put it on their account, or choose the bills that it pays. Bills in another currency are paid on their own page. Payments to suppliers may need approval.';

const NO_TREATMENT = 'Choose whether this is paid ahead, or for what is owed.';

const ADVANCE_ALLOCATED = 'Save money that is paid ahead without a bill. Later you can use it for one.';

/** What is said of a payment that moved money, by what it was for. */
const POSTED = {
  advance: 'Payment {number} saved as paid ahead · {amount} · {date}',
  selected: 'Payment {number} saved for the chosen bills · {amount} · {date}',
  on_account: 'Payment {number} saved on their account · {amount} · {date}',
};

const PENDING = 'Payment {number} waits for approval. Until then it isn’t in the books · {amount} · {date}';

const purposeOf = ({ accounting_treatment, allocation_policy }: Fields): keyof typeof POSTED => {
  // Has to be tested first. Money paid ahead has no allocations, so its policy is on_account and
  // the next line would report it as an ordinary payment on account.
  if (accounting_treatment === 'advance') return 'advance';
  return allocation_policy === 'selected' ? 'selected' : 'on_account';
};

const areSources = (answer: unknown): answer is Source[] =>
  Array.isArray(answer) &&
  answer.map(fieldsOf).every(({ id, name, method }) => {
    // One malformed account rejects the whole list, while an empty list passes. The code isn't
    // checked here, which is why question turns it into text itself.
    return isDocumentId(id) && isText(name) && isWayToPay(method);
  });

/** Leads back to the field that was read, where it can't be used. */
function entered(field: string, read: () => string): string {
  try {
    // The read must be synchronous, as a rejected promise would get past this catch.
    return read();
  } catch (error) {
    throw new WrongField(field, reasonOf(error));
  }
}

/** The amount is what the supplier gets. */
function withheldOf({ withholding, payment_date }: Fields, currency: string): Phrase {
  // Empty for customers and for payments where nothing was withheld. Otherwise the sum is named as
  // coming on top: if 95 is paid and 5 withheld, it says that 5 more is withheld.
  if (!withholding) return '';
  const amount = fmt.money(String(fieldsOf(withholding).amount), currency, String(payment_date));
  return ['{amount} more is withheld and owed to the tax office.', { amount }];
}

function settling(
  allocations: readonly PaymentAllocation[],
  documents: readonly OpenDocument[],
  currency: string,
): Phrase {
  if (allocations.length === 0) return 'It pays no bill by itself.';
  // Each allocation is matched to its loaded document to show the reference, as the allocation
  // itself has just the id.
  const list = allocations.map(({ kind, document_id, amount }) => {
    const document = documents.find(({ id }) => id === document_id);
    return `${say(kind)} ${document?.reference}: ${fmt.money(amount, currency)}`;
  });
  return ['It pays: {list}.', { list: list.join('; ') }];
}

/** What the answer must repeat of the request. */
const ECHOED = [
  'id',
  'party_id',
  'currency',
  'payment_date',
  'cash_account_id',
  'direction',
  'payment_method',
] as const;

/** Whether the answer shows that this very payment is in the books, or waits for its approval. */
function isPaid(answer: Fields, body: Fields, currency: string): boolean {
  // An absent or null treatment equals party_control on both sides, since request leaves it out in
  // that case.
  const treatmentOf = ({ accounting_treatment }: Fields) => accounting_treatment ?? 'party_control';
  if (!isIdentityText(answer.payment_no) || treatmentOf(answer) !== treatmentOf(body)) return false;
  // Strict equality, so a field that comes back missing or as another type counts as a different
  // payment.
  if (ECHOED.some((field) => answer[field] !== body[field])) return false;
  const minor = ({ amount, payment_date }: Fields) => amountMinor(amount, currency, String(payment_date));
  // Compared in minor units, so the amount needn't be repeated letter for letter.
  if (minor(answer) !== minor(body)) return false;
  // A posted payment must name its journal entry, and a waiting one must have exactly null there.
  // Any other status, or a pending answer without that field, isn't accepted.
  if (answer.status === 'posted') return isDocumentId(answer.posted_entry_id);
  return answer.status === 'pending_approval' && answer.posted_entry_id === null;
}
