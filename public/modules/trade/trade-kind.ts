import type { ConfirmedAnswer, TradeDocument } from '../../services/answers/trade-document-reading.ts';

/** What the dialogs that bills and invoices share must know of the one that they are opened for. */
export interface TradeKind<Document extends TradeDocument> {
  readonly path: '/bills' | '/invoices';
  numberOf(document: Document): string;
  partyOf(document: Document): string;
  /** Under which what is held of an action is found. */
  heldAs(action: 'post' | 'payment' | 'reversal', id: string): string;
  read(answer: unknown, id: string): Document;
  /** Reads a typed amount, and refuses it in the words of this document. */
  money(text: string, currency: string, day: string, positive?: boolean): string;
  /** Each fails unless the answer proves the very write. */
  posted(answer: unknown, document: Document): ConfirmedAnswer;
  paid(answer: unknown, document: Document, paymentId: string): ConfirmedAnswer;
  reversed(answer: unknown, document: Document, reversalId: string): ConfirmedAnswer;
  readonly texts: {
    readonly post: string;
    readonly posted: string;
    readonly notDraft: string;
    readonly unposted: string;
    readonly paymentDay: string;
    readonly paid: string;
    readonly tooMuch: string;
    readonly offline: string;
    readonly reverse: string;
    readonly heldReversal: string;
    readonly reversed: string;
  };
}
