/** A document that is printed or exported as a table. Every amount in it is exact decimal text and is drawn as it stands. */
export interface AccountingDocumentModel {
  readonly kind: 'statement' | 'invoice' | 'bill' | 'voucher' | 'purchase order' | 'quotation' | 'report';
  /** The name on top of every page. */
  readonly business: string;
  readonly title: string;
  readonly party: string;
  /** Below their name on paper. */
  readonly partyLines?: readonly string[];
  readonly currency: string;
  readonly date?: string;
  readonly notes?: string;
  readonly columns: readonly string[];
  /** The widths of the columns in points; together 523. */
  readonly columnWidths?: readonly number[];
  readonly rows: readonly (readonly unknown[])[];
  /** The columns that hold amounts, from 0. */
  readonly amountColumns: readonly number[];
  /** The columns that hold quantities and rates, which need not be exact. */
  readonly quantityColumns?: readonly number[];
  readonly totals: readonly (readonly [label: string, amount: string])[];
  readonly identity?: DocumentHead;
}

/** Whether a column holds figures, which are aligned at their last digit. */
export const holdsFigures = (
  { amountColumns, quantityColumns = [] }: Pick<AccountingDocumentModel, 'amountColumns' | 'quantityColumns'>,
  at: number,
): boolean => amountColumns.includes(at) || quantityColumns.includes(at);

/** The letterhead as it is drawn. */
export interface DocumentHead {
  /** An inline image, or empty. */
  readonly logo: string;
  readonly lines: readonly string[];
  readonly footer: string;
}

declare global {
  /** Draws documents as PDF files. There once its writer is part of the application. */
  var ZarlenAccountingPdf:
    | {
        /** Fetches the writer, so that it also works without a connection later. */
        load(): Promise<void>;
        render(model: AccountingDocumentModel): Promise<Uint8Array<ArrayBuffer>>;
      }
    | undefined;
}
