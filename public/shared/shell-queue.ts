import type { MessageValues, Reason } from './fill-message.ts';
import type {
  AccountDeletion,
  AccountHead,
  BookPayment,
  DispatchNote,
  Employee,
  FixedAsset,
  Party,
  PurchaseBill,
  SalesInvoice,
  SalesReturn,
  StockItem,
  StoredDecimal,
} from './shell-records.ts';

/** A record of the shell's book that can be sent now. The opening stock of all items is one entry. */
export type ReadyEntry =
  | { kind: 'account'; e: AccountHead }
  | { kind: 'acctdel'; e: AccountDeletion }
  | { kind: 'party'; sub: 'customer' | 'supplier'; e: Party }
  | { kind: 'product'; e: StockItem }
  | { kind: 'opening'; lines: OpeningStockLine[] }
  | { kind: 'sale'; e: SalesInvoice; party: Party | null }
  | { kind: 'return'; e: SalesReturn }
  | { kind: 'purchase'; e: PurchaseBill; party: Party | null }
  | { kind: 'payment'; e: BookPayment; party: Party }
  | { kind: 'challan'; e: DispatchNote; item: StockItem; party: Party | null }
  | { kind: 'asset'; e: FixedAsset }
  | { kind: 'employee'; e: Employee };

export interface OpeningStockLine {
  e: StockItem;
  /** Exact quantity text. */
  qty: string;
  cost: StoredDecimal;
}

/** Why opening stock can't go up. */
export type StockReason = readonly [message: string, values: MessageValues];

/** A record that is held back, with the sentence that says what to mend. */
export interface BlockedEntry {
  e: object;
  why: Reason;
}

/** The records of the shell's book that the server doesn't have yet. */
export interface SyncBuckets {
  ready: ReadyEntry[];
  blocked: BlockedEntry[];
  unsupported: number;
}

/** What waits on this device, the offline engine's queue included. All null when the queue can't be read. */
export interface QueueFacts {
  pending: number | null;
  held: number | null;
  retrying: number | null;
  byType: Readonly<Record<string, number>> | null;
}

/** Counts of one upload run. */
export interface UploadRunResult {
  applied: number;
  duplicate: number;
  rejected: number;
  failed: number;
  reasons: string[];
  authLost: boolean;
  blocked: number;
  unsupported: number;
  /** The device book sent nothing: its last document isn't stored on this device yet. */
  held: boolean;
  /** Records of the shell's own lists were sent, not only documents of the device book. */
  hasRecords?: boolean;
  /** The server has refused none of those that failed: they go up again by themselves. */
  unanswered?: boolean;
}
