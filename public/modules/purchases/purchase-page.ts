/*
 * Draws the page of one purchase with its facts, lines and totals, and the actions open on it. The
 * answer is used in two forms: as plain fields for status, supplier and amounts, and as the
 * content from `purchaseDocumentContent`, which gives currency, date, party and rows. The markup
 * is put in place first; then the line table is drawn into its slot and the actions are bound.
 * After a new supplier number or a reversal the page is redrawn as a whole, not patched.
 */
import { actionButton, serveActions } from '../../components/actions.ts';
import { leaveRecord } from '../../components/leave-record.ts';
import type { Page } from '../../components/page.ts';
import { openRecordDialog } from '../../components/record-dialog.ts';
import { recordTable } from '../../components/record-table.ts';
import { factList } from '../../components/record-view.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { part } from '../../core/part.ts';
import { inMarkup, ownText, type Phrase } from '../../core/phrases.ts';
import { fmt, html, safeHtml, showServerWarnings } from '../../core.ts';
import { type Fields, fieldsOf } from '../../services/answers/answer-reading.ts';
import { isDocumentId } from '../../services/document-identity.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import {
  bindReviewedDocumentActions,
  type DocumentContent,
  reviewedDocumentActions,
} from '../../services/merchant-document-actions.ts';
import { purchaseDocumentContent } from '../../services/papers/purchase-document.ts';
import { reportSources } from '../../services/report-document-access.ts';
import { openPurchaseReversalReview } from '../../services/reviews/purchase-reversal-review.ts';
import { dueBadge } from '../sales/sale-states.ts';

/** One posted purchase, as a sale is shown. */
export async function purchaseDetailPage(page: Page, id: string): Promise<void> {
  const { root } = page;
  // Checked before a request is made, so a malformed id ends here.
  if (!isDocumentId(id)) throw new Error('There is no such purchase.');
  // Kept as a function because the document actions take it as their source, too, and so can read
  // the purchase anew.
  const read = () => page.get(`/purchases/${encodeURIComponent(id)}`);
  const purchase = await read();
  const { bill_no, currency, supplier_id: supplier, supplier_bill_no, status, stands_alone } = fieldsOf(purchase);
  const billNo = String(supplier_bill_no ?? '');
  const enterBillNo = actionButton('bill-no', billNo ? 'Change number' : "Enter the supplier's number", {
    icon: 'edit',
    posts: '/purchases/:id/supplier-bill',
  });
  // Open for a posted purchase that has a supplier and whose `stands_alone` is exactly true; a
  // missing flag counts as no.
  const isReplaceable = status === 'posted' && supplier && stands_alone === true;
  const corrections =
    (status === 'posted' ? actionButton('reverse', 'Reverse purchase', { posts: '/purchases/:id/reverse' }) : '') +
    (isReplaceable ? actionButton('rightly', 'Enter it rightly', { posts: '/purchases/:id/reverse' }) : '');
  const ledger = html`<a class="btn" href="#/suppliers?id=${String(supplier)}">${inMarkup('Open supplier ledger')}</a>`;
  const paper = purchaseDocumentContent(purchase, id);
  root.innerHTML = html`<section class="card dialog">
    ${safeHtml(factsMarkup(fieldsOf(purchase), paper))}
    <div data-lines></div>
    ${safeHtml(totalsMarkup(fieldsOf(purchase), paper) + reviewedDocumentActions('Print purchase'))}
    <div class="toolbar"><span>${inMarkup('Supplier invoice number')}: ${billNo ? ownText(billNo) : '—'}</span>
      ${safeHtml(status === 'void' ? '' : enterBillNo)}</div>
    <div class="toolbar">${safeHtml(actionButton('back', 'Back') + (supplier ? ledger : '') + corrections)}</div>
  </section>`;
  // The position of a row serves as its id, so the first line is `0`.
  lineTable(paper).draw(part(root, '[data-lines]'), {
    rows: paper.rows.map((cells, at) => ({ id: String(at), cells: cells.map(String) })),
  });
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
      // Filled by `save` and read by `changed`, so that warnings in the server's answer can be
      // shown after the dialog has done its work.
      let answer: unknown;
      openRecordDialog(dialog, {
        isNew: false,
        title: 'Supplier invoice number',
        fields: html`<label class="f">${inMarkup('Supplier invoice number')}
          <input name="supplier_bill_no" maxlength="200" dir="auto" value="${billNo}"></label>`,
        submit: 'Save',
        // A cleared field is sent as an empty text, not left out of the body.
        bodyOf: (typed) => ({ supplier_bill_no: String(typed.get('supplier_bill_no')) }),
        async save(body) {
          answer = await dialog.put(`/purchases/${encodeURIComponent(id)}/supplier-bill`, body);
        },
        // The redraw is awaited, so the warnings come once the page has been drawn again.
        async changed() {
          await page.redraw();
          showServerWarnings(answer);
        },
      });
    },
    // The reversal is given today's fiscal date, taken at the click, not the date of the purchase.
    reverse: () =>
      openPurchaseReversalReview(
        {
          ...{ source_id: id, source_reference: String(bill_no), action: 'reverse' },
          ...{ date: fiscalToday(), currency: String(currency) },
        },
        { after: page.redraw },
      ),
    // Nothing is reversed by this click; it goes to the purchases address and hands on the id of
    // the purchase to be replaced.
    rightly: () => location.assign(`#/purchases?replaces=${encodeURIComponent(id)}`),
    back: () => leaveRecord('#/purchases'),
  });
}

/**
 * Takes currency and date from the paper once and gives back a formatter, so that totals and lines
 * write amounts alike.
 */
const moneyOf =
  ({ currency, date }: DocumentContent) =>
  (amount: unknown) =>
    fmt.money(String(amount), currency, date);

function factsMarkup(
  { bill_no, status, outstanding, due_date: due }: Fields,
  { currency, date, party }: DocumentContent,
) {
  const title: Phrase = ['Purchase {number}', { number: String(bill_no) }];
  // The due date has a row if the purchase carries one; otherwise the row is left out, not shown
  // empty.
  const facts = factList([
    ['Date:', dateMarkup(date)],
    ...(due ? ([['Due:', dateMarkup(String(due))]] as const) : []),
    ['Supplier:', party],
  ]);
  const state = dueBadge({ status, due: String(outstanding), currency });
  return html`<header class="page-head"><h1 class="page-title">${inMarkup(title)}</h1>${state}</header>${safeHtml(facts)}`;
}

function totalsMarkup(purchase: Fields, paper: DocumentContent): string {
  const { discount, tax_amount, total_exact, paid_exact, outstanding, status } = purchase;
  // The discount is looked for as a nonzero digit in its text: `0.00` or a missing one gives no
  // row, and `2.50` gives `-2.50`. A void purchase shows neither what was paid nor what is still
  // to pay.
  const figures: readonly (readonly [label: string, amount: unknown, look?: string])[] = [
    ...(/[1-9]/.test(String(discount)) ? ([['Discount', `-${discount}`]] as const) : []),
    ['Tax', tax_amount],
    ['Total', total_exact, 'totals__row--total'],
    ...(status === 'void'
      ? []
      : ([
          ['Paid', paid_exact],
          ['Still to pay', outstanding],
        ] as const)),
  ];
  const money = moneyOf(paper);
  const rows = figures.map(
    ([label, amount, look = '']) =>
      html`<p class="totals__row ${look}"><span>${inMarkup(label)}</span> <b class="num">${money(amount)}</b></p>`,
  );
  // A plain template will do, as the rows are finished markup by now.
  return `<div>${rows.join('')}</div>`;
}

interface Line {
  readonly id: string;
  /** As the paper of the purchase has them. */
  readonly cells: readonly string[];
}

/**
 * Cells are taken by position: 0 to 3 are item, quantity, unit cost and total. If the paper orders
 * its rows differently, these columns must follow, or amounts land under the wrong title.
 */
function lineTable(paper: DocumentContent) {
  const money = moneyOf(paper);
  return recordTable<Line>('Purchase lines', [
    { title: 'Item', cell: ({ cells }) => cells[0] ?? '' },
    { title: 'Qty', cell: ({ cells }) => cells[1] ?? '', isFigure: true },
    { title: 'Unit cost', cell: ({ cells }) => money(cells[2]), isFigure: true },
    { title: 'Total', cell: ({ cells }) => money(cells[3]), isFigure: true },
  ]);
}
