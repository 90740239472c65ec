/** The dialog in which the payment of one posted sale is entered and posted. It completes once it is open. */
export type OpenSplitPaymentModal = (sale: object, onSuccess?: () => void) => Promise<void>;

declare global {
  /** Fetches the dialog, which belongs to the sales screens. */
  var loadSplitPaymentModal: (() => Promise<OpenSplitPaymentModal>) | undefined;
}
