import type { TaxRules } from '../../packages/accounting-core/item-tax.ts';
import type { HeldTerms } from './held-terms.ts';
import type { OwnerSnapshot } from './owner-snapshot.ts';

/**
 * The records that the shell and its services share. The field names are short because they are stored: books of earlier
 * releases hold them. Amounts that people read are decimal text or, in older books, numbers; the field beside it whose name
 * ends in `m` holds the same amount as whole minor units in text, and is the exact one.
 *
 * A new field is saved with its list. To reach the other devices it goes the way of an item's tax class, which is `t` here and
 * `tax_class` everywhere else:
 *
 *  1. `modules/offline-app/forms/item-forms.ts`: somebody enters it
 *  2. `services/sync/shell-build-ops.ts`: it is sent, with the time of its edit
 *  3. `server/ledger/sync/appliers.ts` reads it, `server/ledger/masters.ts` knows its column
 *  4. `server/ledger/sync/kinds.ts`: the devices are told
 *  5. `shared/pull-book/master-data.ts`: it comes into their lists
 *
 * In `SharedParty` or `SharedItem`, the compiler names what is missing at 2 and 5.
 */

/** A stored amount or quantity: decimal text, or a number in older books. Never calculate with it: read it exactly. */
export type StoredDecimal = string | number;
/** Whole minor units as text. */
export type MinorText = string;
/** Marks of older books are 0 and 1. */
export type Mark = boolean | 0 | 1;

/** How far a record has come on its way to the server. */
export interface SyncMarks {
  /** The record's id here and on the server, given once and kept. */
  uid?: string;
  /** When the server was known to hold the record as it is here. Without it, the record waits to be sent. */
  sy?: string;
  /** The `sy` from before the last edit: the server knows the record, not its newest state. */
  srv?: string;
  /** The id of the operation that sends it, kept through every retry. */
  oid?: string;
  /** When each field was edited that the server has not taken yet, by its name here. Others may have edited the rest. */
  ed?: Readonly<Record<string, string>>;
  /** The record holds an edit that the server has not taken yet; nothing pulled may replace it. */
  fresh?: Mark;
  /** Archived: it still reads in documents and is no longer offered. */
  arch?: Mark;
}

export type AccountClass = 'asset' | 'liability' | 'equity' | 'revenue' | 'expense';

export interface AccountHead extends SyncMarks {
  /** The account's code, the key of the list. */
  c: string;
  n: string;
  k: AccountClass;
  /** The sub-class, under which reports group it. */
  s: string;
  /** Opening balance. */
  b: StoredDecimal;
  /** Opening amount of an older book. */
  op?: StoredDecimal;
}

/** An account that was deleted here and is still to be deleted on the server. */
export interface AccountDeletion extends SyncMarks {
  c: string;
  n?: string;
  /** The whole account as it was, to put it back when the server refuses. */
  was?: AccountHead;
}

/** The fields of a customer or supplier that all devices share. If one of them isn't read or sent, the code doesn't compile. */
export interface SharedParty {
  c: string;
  n: string;
  /** Phone; "—" when there is none. */
  p?: string;
  /** Address and tax number: a customer who claims the tax needs them on his invoice. */
  ad?: string;
  tn?: string;
  em?: string;
  /** The days to pay that were agreed on; null where nothing was. */
  dd?: number | null;
  /** Opening balance. */
  obm?: MinorText | null;
  /** Credit limit; null when there is none. */
  lim?: StoredDecimal | null;
  clm?: MinorText | null;
}

/** A customer or a supplier. */
export interface Party extends SyncMarks, SharedParty {
  /**
   * What is owed by age band, read from the device book (`canonical-projections.ts`). Of one that the book doesn't know, the
   * opening balance as it was typed.
   */
  a?: StoredDecimal[];
  /** Another party of its list has the same name. */
  nameDup?: 1;
}

/** The fields of an item that all devices share. If one of them isn't read or sent, the code doesn't compile. */
export interface SharedItem {
  /** The stock code, or the barcode that stands for it. */
  c: string;
  n: string;
  /** Category. */
  g?: string;
  /** Barcode. */
  bc?: string;
  /** Selling price. */
  p?: StoredDecimal;
  /** Unit cost. */
  k?: StoredDecimal;
  /** 0: zero-rated; 2: taxed at another rate than the usual one, which no till knows. */
  t?: 0 | 1 | 2;
  /** The item was sold before anybody had entered any stock of it, and may be sold on so. */
  neg?: Mark;
}

export interface StockItem extends SyncMarks, SharedItem {
  /** How much is on hand here. */
  s?: StoredDecimal;
  /** The stock by the server's changes alone, for an item that came with them. */
  fed?: StoredDecimal;
  /** The last change of the server that is counted in `fed`, or in an `s` from the device book. */
  upto?: number;
  /** The item stands as it was after this change of the server: earlier ones have nothing new to tell of it. */
  asOf?: number;
  /** Opening quantity. */
  oq?: StoredDecimal;
  /** The opening stock is on the server: since when, or "server". */
  so?: string;
  /** Operation and document under which the opening stock is sent. */
  oso_id?: string;
  oso_doc?: string;
}

/** A line as it was entered on this device. */
export interface DocumentLine {
  /** Item code. */
  c: string;
  n?: string;
  q: StoredDecimal;
  /** The exact quantity, where there is one. */
  qText?: string;
  /** Unit price, on a purchase unit cost. */
  r?: StoredDecimal;
  k?: StoredDecimal;
  /** The tax percentage that was charged. */
  rate?: StoredDecimal;
}

/** A line as it was posted. One from the device book has no amounts: the server tells them. */
export interface PostedLine {
  c: string;
  n: string;
  q: StoredDecimal;
  qText?: string;
  rev?: StoredDecimal;
  revm?: MinorText | null;
  cogs?: StoredDecimal;
  cogsm?: MinorText | null;
}

export interface BookDocument extends SyncMarks {
  /** Document number. */
  no: string;
  /** Name of the party as printed. */
  party?: string;
  /** Code or id of the customer. */
  cust?: string;
  /** Code or id of the supplier. */
  sup?: string;
  /** The document's own date, YYYY-MM-DD. */
  dt?: string;
  amt?: StoredDecimal;
  amtm?: MinorText | null;
  st?: string;
  /** The offline engine holds it and sends it. */
  v6?: Mark;
}

export interface SalesInvoice extends BookDocument {
  /** The number on the customer's receipt, where a till has printed one. `no` becomes the server's. */
  ref?: string;
  due?: string;
  tax?: StoredDecimal;
  taxm?: MinorText | null;
  /** Tax percentage of the whole invoice. */
  rate?: StoredDecimal;
  /** The items were sold at different tax rates. */
  mixed?: Mark;
  ln?: DocumentLine[];
  sln?: PostedLine[];
  /** Which of the server's two kinds of sales document it is. */
  res?: 'sale' | 'invoice';
}

export interface PurchaseBill extends BookDocument {
  due?: string;
  tax?: StoredDecimal;
  rate?: StoredDecimal;
  ln?: DocumentLine[];
  res?: 'purchase' | 'bill';
  /** The bill was entered as goods received. */
  src?: 'grn';
}

export interface BookPayment extends BookDocument {
  /** Below 0: paid to a supplier. */
  dir: number;
  /** How it was paid, in the words of the form. */
  mode?: string;
  reference?: string;
  /** The cash or bank account in the device book. */
  sourceId?: string;
}

export interface SalesReturn extends BookDocument {
  saleUid?: string;
  reason?: string;
  ln?: DocumentLine[];
  /** What came back, as the server has it: item codes and exact quantities. */
  back?: readonly { c: string; q: string }[];
}

/** Goods dispatched. */
export interface DispatchNote extends BookDocument {
  /** Item code. */
  ic?: string;
  /** The item in words. */
  item?: string;
  q?: StoredDecimal | null;
  qText?: string;
  reason?: string;
  val?: StoredDecimal;
  valm?: MinorText;
  /** The note is only a paper for an invoice or order: it moves no stock. */
  paper?: Mark;
}

export interface CreditNote extends BookDocument {
  partyId?: string;
  /** What is left of it. */
  bal?: StoredDecimal;
  reason?: string;
}

/** A till, drawer or account at a bank. Each stands for the account 1000 or 1010, or for one of its own. */
export interface BankRegister extends SyncMarks {
  c: string;
  n: string;
  /** Detail beside the name; an account code where the register has one. */
  x: string;
  /** The code of that account. */
  gl?: string;
  t: string;
  /** What it holds, read from the device book; null where that can't be told. */
  b?: StoredDecimal | null;
  /** Another one stands for the same account. */
  balanceShared?: boolean;
}

export interface FixedAsset extends SyncMarks {
  c: string;
  n: string;
  /** Class of asset. */
  k?: string;
  dt?: string;
  cur?: string;
  cost?: StoredDecimal;
  costm?: MinorText;
  /** Worth at the end of its life. */
  salv?: StoredDecimal;
  /** Years. */
  life?: StoredDecimal;
  /** Accumulated depreciation. */
  acc?: StoredDecimal;
  accm?: MinorText;
  /** Method. */
  r?: string;
}

export interface Employee extends SyncMarks, Pay {
  c: string;
  n: string;
  /** Role. */
  d?: string;
  /** Hired on. */
  dt?: string;
  /** The last day at work of somebody who leaves. */
  end?: string;
  /** What was agreed from which day on. Who was entered here has the pay of the record alone, until the server tells more. */
  ag?: readonly (Pay & HeldTerms)[];
}

/** What somebody earns. */
export interface Pay {
  cur?: string;
  /** What the salary is for: `daily` or `hourly`, else a month. */
  pb?: string | undefined;
  /** Salary, allowance and deduction. */
  b?: StoredDecimal;
  bm?: MinorText | undefined;
  al?: StoredDecimal;
  alm?: MinorText | undefined;
  de?: StoredDecimal;
  dem?: MinorText | undefined;
}

export interface ItemCategory extends SyncMarks {
  c: string;
  n: string;
  parent?: string | null;
}

/** A stock change that is already in the items' quantities: what keeps it from being added twice. */
export interface AppliedStockChange extends SyncMarks {
  no: string;
  dt?: string;
  kind?: string;
  reason?: string;
  st?: string;
  lines?: number;
}

export interface FiscalPeriod extends SyncMarks {
  /** The server's id. */
  c?: string;
  n: string;
  /** First and last day. */
  from: string;
  to: string;
  /** Anything but "open" is closed. */
  st: string;
}

export interface Warehouse extends SyncMarks {
  c: string;
  n: string;
  code?: string;
  /** The main location. */
  def?: Mark;
}

export interface CustomerOrder extends SyncMarks {
  no: string;
  party?: string;
  partyId?: string;
  dt?: string;
  due?: string;
  st?: string;
  /** Quantity that is still to be sent. */
  left?: number;
  lines?: number;
}

export interface AttendanceDay extends SyncMarks {
  c: string;
  eid?: string;
  en?: string;
  d?: string;
  mins?: number;
  ot?: number;
  st?: string;
}

/** A posting as the server told it, for the list on the screen. Figures come from the device book only. */
export interface JournalRow extends SyncMarks {
  no: string;
  nar?: string;
  dr?: StoredDecimal;
  cr?: StoredDecimal;
  drm?: MinorText;
  crm?: MinorText;
}

/**
 * A document that only the server posts, from its sending until somebody knows what became of it. It goes out again exactly as
 * it was, or not at all.
 */
export interface UnsettledDocument {
  /** What the document is about, such as the sale of a return. No second one can be entered for it meanwhile. */
  of: string;
  path: string;
  body: Readonly<Record<string, unknown>>;
  currency: string;
  /** The document may have been posted already. */
  uncertain: boolean;
  /** Why its last sending told nothing. */
  failure: string;
  /** What it does to the stock that this device shows. */
  moves: readonly StockMove[];
  /** The customer as the form shows it. */
  party?: { c: string; n: string };
}

export interface StockMove {
  /** Item code and name. */
  c: string;
  n: string;
  /** How much was on hand when the document was entered; a newer figure is left alone. */
  s?: StoredDecimal | undefined;
  /** What came in, or below zero what went out. */
  q: string;
}

/**
 * The shell's working copy of a business's lists. There is one for the life of the page: its lists are changed or replaced, the
 * record never is. An optional list is made by the first code that writes to it. Objects within a row are replaced, never
 * changed in place, because that is how a save finds what has changed.
 */
export interface ShellBook {
  accounts: AccountHead[];
  customers: Party[];
  suppliers: Party[];
  items: StockItem[];
  banks: BankRegister[];
  assets: FixedAsset[];
  employees: Employee[];
  invoices: SalesInvoice[];
  bills: PurchaseBill[];
  payments: BookPayment[];
  returns: SalesReturn[];
  gdns?: DispatchNote[];
  creditNotes?: CreditNote[];
  categories?: ItemCategory[];
  adjustments?: AppliedStockChange[];
  openingStock?: AppliedStockChange[];
  stockMoves?: AppliedStockChange[];
  periods?: FiscalPeriod[];
  warehouses?: Warehouse[];
  salesOrders?: CustomerOrder[];
  purchaseOrders?: CustomerOrder[];
  attendance?: AttendanceDay[];
  acctTombs?: AccountDeletion[];
  unsettled?: UnsettledDocument[];
  /** Never saved with the book. */
  journal?: JournalRow[];
}

export type BookListName = keyof ShellBook;

/** What is saved with a business's book, and comes back with it. */
export interface BusinessSettings {
  biz: 'retail' | 'manufacturing' | 'service';
  /** `biz` was chosen here, and the server has not taken it yet. */
  bizUnsent?: boolean;
  /** Goods received notes and goods dispatch notes are used. */
  grn: boolean;
  gdn: boolean;
  /** Which stages of manufacturing stock are kept. */
  raw: boolean;
  wip: boolean;
  fin: boolean;
  /** The sales tax percentage that the counter applies. */
  gst: number;
  /** `gst` was chosen here, and the server has not taken it yet. */
  gstUnsent?: boolean;
  /** The day on which `gst` was chosen. */
  gstChosenOn?: string | undefined;
  /** Prices are without tax. */
  taxExcl: boolean;
  /** Zero-rated items are allowed. */
  taxZero: boolean;
  theme: 'light' | 'dark' | 'system';
  /** What the server said of tax, last time it was asked. */
  serverStd?: number | null;
  zeroTaxCode?: boolean;
  taxReviewBlocked?: boolean;
  taxLocationPolicy?: TaxLocation[] | null;
  taxReviewedRates?: ReviewedTaxRate[] | null;
}

export interface TaxLocation {
  effective_from: string;
  registration_status: string;
  country_code: string;
}

export interface ReviewedTaxRate {
  tax_code: string;
  rate_ppm: string;
  mode: 'exclusive' | 'inclusive';
  review_required: boolean;
  review_state: string | null;
  valid_from: string;
  valid_to: string | null;
}

/**
 * Settings and session of the shell, one record for the life of the page. A section that keeps a field of its own here
 * declares it in its own file, as it does with its functions.
 */
export interface ShellSettings extends BusinessSettings {
  /** The owner's choice, as far as the device has a network. */
  online: boolean;
  /** Send by itself when back online. */
  autoUp: boolean;
  /** Pull by itself when back online. */
  autoPull: boolean;
  coaFilter: 'all' | AccountClass;
  /** The business's currency, fixed at sign-up. */
  cur: string;
  user: { email: string; name: string } | null;
  /** The business's name as shown. */
  tenant: string;
  /** Signed in to the server. */
  authed: boolean;
  /** Open without the server, for the person whom this device remembers. */
  offlineSession: boolean;
}

/** The last number used for each kind of document. */
export interface DocumentCounters {
  inv: number;
  bill: number;
  rcpt: number;
  pay: number;
  jv: number;
  grn: number;
  gdn: number;
}

/** The vault key of the open business's book; null between businesses, when nothing is saved. */
export interface StoreState {
  STORE_KEY?: string | null;
}

/** How far the book in memory has received the server's changes. */
export interface PullState {
  bookCursor?: number | null;
  pullInFlight?: Promise<number> | null;
  /** Stops the pull that waits to be tried again. */
  pullRetryTimer?: (() => void) | null;
}

/** What was read from the device book during one redraw. */
export interface ReadCache {
  balances: Map<string, bigint>;
  /** For whom the reports below were read. */
  reportOwner?: OwnerSnapshot | undefined;
  reports?: Map<string, unknown>;
  /** What parties owe by age. */
  aging?: Map<string, readonly number[]>;
  /** How sales are taxed now. */
  taxRules?: TaxRules;
}

declare global {
  /** The shell's book, for those who complete its records from the device book. */
  var D: ShellBook | undefined;
  /** What the redraw under way has read; undefined when there is none. */
  var __ZarlenReadCache: (() => ReadCache | undefined) | undefined;
}
