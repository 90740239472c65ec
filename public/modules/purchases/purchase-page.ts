import { actionButton, serveActions } from '../../components/actions.ts';
import { leaveRecord } from '../../components/leave-record.ts';
import type { Page } from '../../components/page.ts';
import { openRecordDialog } from '../../components/record-dialog.ts';
import { inMarkup, ownText } from '../../core/phrases.ts';
import { html, safeHtml, showServerWarnings } from '../../core.ts';
import { fieldsOf } from '../../services/answers/answer-reading.ts';
import { isDocumentId } from '../../services/document-identity.ts';
import {
  bindReviewedDocumentActions,
  reviewedDocumentActions,
  reviewedDocumentBody,
} from '../../services/merchant-document-actions.ts';
import { purchaseDocumentContent } from '../../services/papers/purchase-document.ts';
import { reportSources } from '../../services/report-document-access.ts';

/** One posted purchase, as its paper has it. */
export async function purchaseDetailPage(page: Page, id: string): Promise<void> {
  const { root } = page;
  if (!isDocumentId(id)) throw new Error('There is no such purchase.');
  const read = () => page.get(`/purchases/${encodeURIComponent(id)}`);
  const purchase = await read();
  const { supplier_id: supplier, supplier_bill_no, status, stands_alone } = fieldsOf(purchase);
  const billNo = String(supplier_bill_no ?? '');
  const enterBillNo = actionButton('bill-no', billNo ? 'Change number' : "Enter the supplier's number", {
    icon: 'edit',
    posts: '/purchases/:id/supplier-bill',
  });
  const isReplaceable = status === 'posted' && supplier && stands_alone === true;
  const rightly = actionButton('rightly', 'Enter it rightly', { posts: '/purchases/:id/reverse' });
  const ledger = html`<a class="btn" href="#/suppliers?id=${String(supplier)}">${inMarkup('Open supplier ledger')}</a>`;
  root.innerHTML = html`<section class="card dialog">
    ${safeHtml(reviewedDocumentBody(purchaseDocumentContent(purchase, id)) + reviewedDocumentActions('Print purchase'))}
    <div class="toolbar"><span>${inMarkup('Supplier invoice number')}: ${billNo ? ownText(billNo) : '—'}</span>
      ${safeHtml(status === 'void' ? '' : enterBillNo)}</div>
    <div class="toolbar">${safeHtml(actionButton('back', 'Back') + (supplier ? ledger : '') + (isReplaceable ? rightly : ''))}</div>
  </section>`;
  bindReviewedDocumentActions(root, {
    isCurrent: page.active,
    getSource: read,
    getContent: (record) => purchaseDocumentContent(record, id),
    getSettings: () => page.get('/settings'),
    reportPaths: reportSources('pur-sum'),
  });
  serveActions(page, root, {
    'bill-no'() {
      const dialog = page.dialog();
      let answer: unknown;
      openRecordDialog(dialog, {
        isNew: false,
        title: 'Supplier invoice number',
        fields: html`<label class="f">${inMarkup('Supplier invoice number')}
          <input name="supplier_bill_no" maxlength="200" dir="auto" value="${billNo}"></label>`,
        submit: 'Save',
        bodyOf: (typed) => ({ supplier_bill_no: String(typed.get('supplier_bill_no')) }),
        async save(body) {
          answer = await dialog.put(`/purchases/${encodeURIComponent(id)}/supplier-bill`, body);
        },
        async changed() {
          await page.redraw();
          showServerWarnings(answer);
        },
      });
    },
    rightly: () => location.assign(`#/purchases?replaces=${encodeURIComponent(id)}`),
    back: () => leaveRecord('#/purchases'),
  });
}
