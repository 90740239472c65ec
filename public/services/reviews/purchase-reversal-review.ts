import { fmt } from '../../core/fmt.ts';
import { html, safeHtml } from '../../core/markup.ts';
import type { Modal } from '../../core/modal.ts';
import { inMarkup } from '../../core/phrases.ts';
import { type Fields, fieldsOf, isList } from '../answers/answer-reading.ts';
import {
  isVoided,
  openReversalReview,
  type ReversalDraft,
  type ReversalEnds,
  readPayments,
  reversalReason,
  reversibleAmount,
} from './document-reversal.ts';

export interface PurchaseReversalDraft extends ReversalDraft {
  /** Services were bought: their expense is taken back, and goods only where nobody has touched them. */
  service_correction?: boolean;
}

const GOODS = {
  operation: 'purchase.reverse',
  action: 'reverse',
  min: 0,
  effect: 'The goods that are still there go back, and the supplier isn’t owed for them.',
  condition: 'Remaining goods must still be available for the purchase return.',
};
const SERVICES = {
  operation: 'service.purchasecorrect',
  action: 'reverse-services',
  min: 8,
  effect: 'The purchase is taken back: its goods leave your stock, and the supplier isn’t owed for them.',
  condition: 'That works only while nothing of it was sold, returned or paid.',
};

/** Takes back one posted purchase. What was paid to the supplier is reviewed by itself, before. */
export const openPurchaseReversalReview = (given: PurchaseReversalDraft, ends?: ReversalEnds): Promise<Modal> =>
  openReversalReview(given, {
    ...ends,
    noun: 'purchase',
    operation: termsOf(given).operation,
    read: ({ source_id: id }, get) => get(`/purchases/${id}`),
    isMeant: (purchase, { source_reference, currency }) =>
      purchase.bill_no === source_reference && purchase.currency === currency,
    form(purchase, draft) {
      const { source_id: id, date: day } = draft;
      const { action, min, effect, condition } = termsOf(draft);
      const { date, total } = reversibleAmount(purchase, { day: 'purchase_date', noun: 'purchase' });
      // Where nothing has left since, no cost depends on what came in its place.
      const since = isList(purchase.came_since) ? purchase.came_since.map(fieldsOf) : undefined;
      return {
        figures: [date, total],
        effect: [
          effect,
          since
            ? 'Some of these goods have left already. First enter what really came: their cost follows from it.'
            : 'The old purchase stays in the list. Enter the right one anew.',
        ],
        reason: { ...reversalReason(day), ...(min && { min }) },
        ...(since && { fields: whatCame(purchase, since) }),
        note: ['Supplier payments must be reviewed separately first.', condition],
        request: (fields, written) => ({
          path: `/purchases/${id}/${action}`,
          body: {
            reason: written,
            expected_payments: readPayments(purchase),
            expected_reversal_date: day,
            ...(since && { replaced_by: String(fields.get(CAME)) }),
          },
        }),
        accepts: (answer) => isVoided(answer, id),
        href: `#/purchases?id=${encodeURIComponent(id)}`,
      };
    },
  });

const termsOf = ({ service_correction }: PurchaseReversalDraft) => (service_correction ? SERVICES : GOODS);

const CAME = 'replaced_by';

/** Asks which purchase is the right one. Only the person knows: the delivery of another day may have the same goods, too. */
function whatCame({ supplier_id, currency }: Fields, since: readonly Fields[]): string {
  const likely = since.find(({ is_likely }) => is_likely === true);
  const options = since.map((one) => {
    const told = [
      fmt.date(String(one.purchase_date)),
      one.bill_no,
      fmt.money(String(one.total), String(currency)),
      one.supplier_id !== supplier_id && one.supplier_name,
    ];
    return html`<option value="${one.id}" data-no-i18n${safeHtml(one === likely ? ' selected' : '')}>${told.filter(Boolean).join(' · ')}</option>`;
  });
  return html`<label class="f"><span>${inMarkup('What really came?')}</span>
    <select name="${CAME}" required data-records><option value="">${inMarkup('— choose —')}</option>${safeHtml(options.join(''))}<option value="nothing">${inMarkup('Nothing')}</option></select></label>`;
}
