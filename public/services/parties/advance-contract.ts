import { isRecord } from '../../../packages/shared/record.ts';
import {
  type Fields,
  fieldsOf,
  isIdentityText,
  isList,
  isPresent,
  isText,
  must,
  readRows,
  refuse,
} from '../answers/answer-reading.ts';

/** Money of one payment that settles nothing yet, and what it could settle. Amounts are minor units. */
export interface Advance {
  readonly available: bigint;
  /** How much of that is tax that was kept back of the payment. */
  readonly withheld: bigint;
  readonly documents: readonly OpenDocument[];
  readonly allocations: readonly Allocation[];
}

export interface OpenDocument {
  readonly kind: AdvanceKind;
  readonly id: string;
  readonly reference: string;
  readonly outstanding: bigint;
}

/** A part of the payment that settles a document. */
export interface Allocation {
  readonly id: string;
  readonly reference: string;
  readonly amount: bigint;
}

export interface AdvanceOwner {
  readonly paymentId: string;
  readonly partyId: string;
  readonly currency: string;
  readonly isSupplier: boolean;
}

type AdvanceKind = 'invoice' | 'sale' | 'bill' | 'purchase';

const KINDS: Readonly<Record<'customer' | 'supplier', readonly AdvanceKind[]>> = {
  customer: ['invoice', 'sale'],
  supplier: ['bill', 'purchase'],
};
const ALL = [...KINDS.customer, ...KINDS.supplier];

/** Takes the answer whole, or refuses it with one sentence. */
export function readAdvance(answer: unknown, { paymentId, partyId, currency, isSupplier }: AdvanceOwner): Advance {
  const advance: Fields = must(isRecord, 'Incomplete advance response')(answer);
  if (advance.id !== paymentId || advance.party_id !== partyId || advance.currency !== currency) {
    refuse('Advance does not match this payment, party and currency');
  }
  const lists = must(isList, 'Advance documents or allocations are incomplete');
  const kinds = KINDS[isSupplier ? 'supplier' : 'customer'];
  const kindOf = (kind: unknown) =>
    kinds.find((one) => one === kind) ?? refuse('Document direction does not match this party');
  const identity = must(isIdentityText, 'Advance identity is unavailable');
  /** The number that people know it by, else the beginning of its id. */
  const referenceOf = (number: unknown, kind: string, id: string) => {
    if (isPresent(number) && !isText(number)) refuse('Document reference is unavailable');
    return number || `${kind} ${id.slice(0, 8)}`;
  };

  const known = new Set<string>();
  const documents = readRows(lists(advance.documents), (row) => {
    const source = fieldsOf(row);
    const [kind, id] = [kindOf(source.kind), identity(source.id)];
    if (known.has(`${kind} ${id}`)) refuse('Duplicate advance document');
    known.add(`${kind} ${id}`);
    return {
      kind,
      id,
      reference: referenceOf(source.document_no, kind, id),
      outstanding: above0(source.outstanding_minor),
    };
  });
  const allocations = readRows(lists(advance.allocations), (row, isNew) => {
    const source = fieldsOf(row);
    const id = identity(source.id);
    if (!isNew(id)) refuse('Duplicate advance allocation');
    const [kind, ...others] = ALL.filter((one) => isPresent(source[`${one}_id`]));
    if (!kind || others.length > 0) refuse('Allocation document is unavailable');
    const documentId = identity(source[`${kindOf(kind)}_id`]);
    return { id, reference: referenceOf(source.document_no, kind, documentId), amount: above0(source.amount_minor) };
  });
  const { available_minor, withheld_minor = '0' } = advance;
  return { available: minor(available_minor), withheld: minor(withheld_minor), documents, allocations };
}

/** Whether the answer is that to this very change; if so, whether its part of the payment has been taken off again. */
export function confirmAdvance(
  answer: unknown,
  paymentId: string,
  allocationId: string,
): { readonly released: boolean } {
  const { id, allocation_id, released = null } = fieldsOf(answer);
  const isFlag = released === null || typeof released === 'boolean';
  if (id !== paymentId || allocation_id !== allocationId || !isFlag) {
    refuse('The server gave no clear answer');
  }
  return { released: released === true };
}

const minor = (value: unknown): bigint =>
  isText(value) && /^(0|[1-9]\d*)$/.test(value) ? BigInt(value) : refuse('Exact advance amount is unavailable');

const above0 = (value: unknown): bigint => minor(value) || refuse('Exact advance amount is unavailable');
