import { actionButton, serveActions } from '../../components/actions.ts';
import type { Page } from '../../components/page.ts';
import { factList } from '../../components/record-view.ts';
import { part } from '../../core/part.ts';
import { inMarkup, ownText, type Phrase, tell } from '../../core/phrases.ts';
import { isOffline } from '../../core/state.ts';
import { html, safeHtml } from '../../core.ts';
import { type GoodsDispatchedNote, readGoodsDispatchedNote } from '../../services/papers/goods-dispatched-note.ts';
import { printReviewedReport } from '../../services/reviewed-report-print.ts';
import { reasonOf } from '../../shared/reason-of.ts';

const STATES: Readonly<Record<string, string>> = { posted: 'Posted', draft: 'Draft', void: 'Void' };

const SOURCES: Readonly<Record<GoodsDispatchedNote['kind'], string>> = {
  sale: 'The invoice already moved stock; this challan records its delivery.',
  order: 'This challan records delivery against an order.',
  standalone: '',
};

const DETAILS = [
  ['Consignee:', 'customer_name'],
  ['Address', 'customer_address'],
  ['Phone', 'customer_phone'],
  ['Vehicle Number', 'vehicle_no'],
  ['Carrier:', 'carrier_name'],
  ['Driver Name / Phone', 'driver_name'],
  ['L.R. / Consignment / Tracking #', 'lr_no'],
  ['Reason', 'reason'],
  ['Dispatch Instructions / Remarks', 'notes'],
] as const;

/** Shows the note that travels with goods, as it is printed. */
export async function openDeliveryChallanDetail(page: Page, id: string): Promise<void> {
  const dialog = page.dialog();
  try {
    const note = readGoodsDispatchedNote(await dialog.get(`/delivery-challans/${encodeURIComponent(id)}`), id);
    const { el } = dialog.open(markupOf(note));
    const problem = part(el, '[data-problem]');
    serveActions(dialog, el, {
      async print() {
        problem.hidden = true;
        try {
          await printReviewedReport(part(el, '[data-note]'), {
            ready: note,
            isCurrent: dialog.active,
            getSettings: () => dialog.get('/settings'),
            offline: isOffline(),
          });
        } catch (error) {
          if (!dialog.active()) return;
          problem.hidden = false;
          tell(problem, 'Print unavailable:', reasonOf(error));
        }
      },
    });
  } catch (error) {
    dialog.toast(['Failed to load delivery challan: {reason}', { reason: reasonOf(error) }], 'error');
  }
}

function markupOf(note: GoodsDispatchedNote): string {
  const { challan_no: number, day, status, lines, kind } = note;
  const facts = DETAILS.flatMap(([label, field]): [string, string][] => {
    const value = String(note[field] ?? '').trim();
    return value ? [[label, value]] : [];
  });
  const sentences: Phrase[] = ['This physical record does not confirm a payment or another invoice.', SOURCES[kind]];
  return html`<div class="dialog">
    <div class="dialog" data-note>
      <div class="dialog__head">
        <h2 class="stmt-head">${inMarkup('Delivery Challan')} <bdi class="nowrap" data-no-i18n>${number}</bdi></h2>
        <button type="button" class="btn btn--ghost" data-close>${inMarkup('Close')}</button>
      </div>
      <div class="facts">${safeHtml(
        factList([
          ['Dispatch Date', safeHtml(html`<time dir="ltr" data-no-i18n>${day}</time>`)],
          ['Status', inMarkup(STATES[String(status)] ?? '')],
          ...facts,
        ]),
      )}</div>
      <p class="muted">${safeHtml(sentences.map((sentence) => sentence && html`${inMarkup(sentence)}`).join(' '))}</p>
      <div class="table-wrap" role="region" tabindex="0" aria-label="Dispatched goods"><table class="table">
        <thead><tr><th scope="col">${inMarkup('Product Description')}</th><th scope="col" class="num">${inMarkup('Dispatched Qty')}</th></tr></thead>
        <tbody>${safeHtml(lines.map(lineOf).join(''))}</tbody>
      </table></div>
    </div>
    <p class="report-error" data-problem role="alert" hidden></p>
    <div class="dialog__actions">
      ${safeHtml(actionButton('print', 'Print Delivery Challan', { icon: 'printer', isMain: true }))}
    </div>
  </div>`;
}

const lineOf = ({ product_name: name, quantity }: GoodsDispatchedNote['lines'][number]) =>
  html`<tr><td>${ownText(name)}</td><td class="num"><bdi data-no-i18n>${quantity}</bdi> ${inMarkup('units')}</td></tr>`;
