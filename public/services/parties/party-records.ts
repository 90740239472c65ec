import { calledSale } from '../../shared/receipt-number.ts';
import {
  type Fields,
  fieldsOf,
  isBoolean,
  isFilledText,
  isList,
  isPresent,
  must,
  readRows,
  refuse,
} from '../answers/answer-reading.ts';
import { plainMinor } from '../financial-summary.ts';

/** A list that the server keeps of a customer or supplier. */
export interface PartyList {
  readonly title: string;
  /** `{id}` stands for the party's. */
  readonly path: string;
  /** The field that names the party, and what is said when that is somebody else. */
  readonly party: readonly [field: string, others: string];
  readonly number: string;
  readonly day: string;
  /** None where the list has no amounts. */
  readonly amount?: string;
  /** One page after the other. */
  readonly isPaged?: true;
  /** So many of the latest at most. The page has all. */
  readonly latest?: { readonly most: number; readonly page: string };
  /** Only a business that runs this module has such records. */
  readonly module?: string;
  /** The title and name of the list that has the papers of goods: who finds nothing here may look for those. */
  readonly goods?: readonly [title: string, name: string];
}

/** One line of such a list. Its amount is the server's own text. */
export interface PartyRecord {
  readonly id: string;
  readonly reference: string;
  readonly date: unknown;
  readonly status: string;
  readonly currency: string;
  readonly amount?: string | undefined;
  readonly source: Fields;
}

export interface PartyRecords {
  readonly rows: readonly PartyRecord[];
  readonly hasMore: boolean;
}

const payments = (of: 'customers' | 'suppliers'): PartyList => ({
  title: 'Payments',
  path: `/${of}/{id}/payments`,
  party: ['party_id', 'A payment belongs to another party'],
  number: 'payment_number',
  day: 'payment_date',
  amount: 'amount',
  latest: { most: 200, page: 'payments' },
});

const returns = (type: 'customer' | 'supplier'): PartyList => ({
  title: 'Returns',
  path: `/returns?type=${type}&party_id={id}&pageSize=50`,
  party: ['party_id', 'A return belongs to another party'],
  number: 'return_no',
  day: 'return_date',
  latest: { most: 50, page: 'returns' },
});

const OTHERS_DOCUMENT = 'A document belongs to another party';

/** By the names that their buttons use. */
export const PARTY_LISTS = {
  customers: {
    sales: {
      title: 'Sales',
      path: '/customers/{id}/sales',
      party: ['customer_id', 'A sale belongs to another customer'],
      number: 'invoice_no',
      day: 'sale_date',
      amount: 'total_exact',
      isPaged: true,
    },
    documents: {
      title: 'Invoices',
      path: '/invoices?partyId={id}',
      party: ['party_id', OTHERS_DOCUMENT],
      number: 'invoice_number',
      day: 'issue_date',
      amount: 'total_exact',
      latest: { most: 100, page: 'invoicing' },
      goods: ['Sales', 'sales'],
    },
    payments: payments('customers'),
    returns: returns('customer'),
  },
  suppliers: {
    purchases: {
      title: 'Purchases',
      path: '/suppliers/{id}/purchases',
      party: ['supplier_id', 'A purchase belongs to another supplier'],
      number: 'bill_no',
      day: 'purchase_date',
      amount: 'total_exact',
      isPaged: true,
    },
    documents: {
      title: 'Bills',
      path: '/bills?partyId={id}',
      party: ['party_id', OTHERS_DOCUMENT],
      number: 'bill_number',
      day: 'issue_date',
      amount: 'total_exact',
      latest: { most: 100, page: 'billsserver' },
      goods: ['Purchases', 'purchases'],
    },
    payments: payments('suppliers'),
    returns: returns('supplier'),
    orders: {
      title: 'Purchase orders',
      path: '/purchase-orders?supplierId={id}&pageSize=200',
      party: ['supplier_id', 'An order belongs to another supplier'],
      number: 'order_no',
      day: 'order_date',
      latest: { most: 200, page: 'purchases' },
      module: 'purchasing',
    },
  },
} as const satisfies Readonly<Record<'customers' | 'suppliers', Readonly<Record<string, PartyList>>>>;

export function pathOfList({ path, isPaged }: PartyList, partyId: string, page: number): string {
  return path.replace('{id}', encodeURIComponent(partyId)) + (isPaged ? `?page=${page}` : '');
}

/** Takes the list whole, or refuses it: nothing of anybody else's is ever shown. */
export function readPartyRecords(
  answer: unknown,
  list: PartyList,
  { partyId, currency, page }: { readonly partyId: string; readonly currency: string; readonly page: number },
): PartyRecords {
  const { rows, page: sent, has_more: hasMore } = fieldsOf(answer);
  const records = readRows(must(isList, 'Incomplete server response')(rows), (row): PartyRecord => {
    const source = fieldsOf(row);
    const [party, others] = list.party;
    if (source[party] !== partyId) refuse(others);
    const id = must(isFilledText, 'Incomplete server response')(source.id);
    const own = isFilledText(source.currency) ? source.currency : currency;
    const amount = list.amount && source[list.amount];
    if (list.amount) plainMinor(amount, own, 'Exact document amount is unavailable');
    return {
      id,
      reference: calledSale(String(source[list.number] ?? id), source.notes),
      date: source[list.day],
      status: String(source.status ?? 'posted'),
      currency: own,
      amount: isPresent(amount) ? String(amount) : undefined,
      source,
    };
  });
  if (list.isPaged && !(sent === page && isBoolean(hasMore))) refuse('Incomplete page from the server');
  return { rows: records, hasMore: list.isPaged === true && hasMore === true };
}
