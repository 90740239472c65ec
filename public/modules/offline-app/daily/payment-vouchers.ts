/*
 * Makes the PDF voucher for one payment when its button is pressed. The payment known to the page
 * supplies the selection and file name, while the content is built from the party's payments and
 * the party itself, both read afresh from the server; issuePartyPaper then issues the result.
 */
import type { Shell } from '../context.ts';
import type { DailyActions } from './daily-actions.ts';
import { fileNumber, type PaperWay } from './party-papers.ts';

/** The paper of one payment, from the list of them on the page of a customer or supplier. */
export function installPaymentVouchers(shell: Shell): Record<string, never> {
  async function exportPaymentVoucherPdf(value: string, button: HTMLElement): Promise<void> {
    // The value joins id and way with a colon, so the id itself must not contain one.
    const [id = '', way = ''] = value.split(':');
    const payment = shell.dailyPayment(id);
    const place = button.closest<HTMLElement>('.daily-page');
    if (!payment || !place) return shell.toast('Payment is unavailable for this party');
    const { reference, currency, partyId, isSettlement: settlement } = payment;
    const supplier = payment.open.isSupplier;
    const party = encodeURIComponent(partyId);
    // A settlement takes precedence over the side: one with a supplier is named settlement, not
    // payment.
    const kind = settlement ? 'settlement' : supplier ? 'payment' : 'receipt';
    await shell.issuePartyPaper(place, {
      as: way as PaperWay,
      async read(server) {
        const { paymentHistoryContent } = await import('../../../services/papers/payment-history-document.ts');
        // The side picks the route, and the selection below names the one payment wanted out of
        // this answer.
        const payments = await server.get(`/${supplier ? 'suppliers' : 'customers'}/${party}/payments`);
        const selection = { id, reference, currency, partyId, supplier, settlement };
        const content = paymentHistoryContent(payments, selection, await server.get(`/parties/${party}`));
        return { content, fileName: `${kind}-${fileNumber(reference)}.pdf` };
      },
      failed: 'Voucher PDF unavailable: {reason}',
      changed: 'Voucher PDF not downloaded: it changed while the PDF was being prepared. Download it again.',
    });
  }

  Object.assign(shell.DAILY_ACTIONS_STATE, { 'payment-voucher': exportPaymentVoucherPdf } satisfies DailyActions);

  return {};
}
