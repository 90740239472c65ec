import type { Page } from '../../components/page.ts';

/**
 * The dialogs to which the sales desk hands over. None of them is there yet: each gets a file of its own beside this one,
 * whose export takes the place of the entry here.
 */
type HandOff = (page: Page, id: string, changed: () => unknown) => Promise<void>;

const missing: HandOff = async () => {
  throw new Error('This screen is not there yet.');
};

export const openNewCustomerPOModal = missing;
export const openPartialDeliveryModal = missing;
export const openPartialInvoiceModal = missing;
export const openNewDeliveryChallanModal = missing;
export const openDeliveryChallanDetail = missing;
export const openInvoice = missing;
export const printInvoice = missing;
