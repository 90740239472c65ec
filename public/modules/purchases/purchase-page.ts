import { actionButton } from '../../components/actions.ts';
import type { Page } from '../../components/page.ts';
import { openRecordDialog } from '../../components/record-dialog.ts';
import { recordTable } from '../../components/record-table.ts';
import { factList, openRecordView } from '../../components/record-view.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { inMarkup, type Phrase } from '../../core/phrases.ts';
import { fmt, html, showServerWarnings } from '../../core.ts';
import { fieldsOf } from '../../services/answers/answer-reading.ts';
import { isDocumentId } from '../../services/document-identity.ts';
import { bindReviewedDocumentActions, reviewedDocumentActions } from '../../services/merchant-document-actions.ts';
import { purchaseDocumentContent } from '../../services/papers/purchase-document.ts';
import { reportSources } from '../../services/report-document-access.ts';
import { dueBadge } from '../sales/sale-states.ts';

/** Shows one posted purchase, as a sale is shown. `changed` follows what is entered there. */
export async function openPurchase(page: Page, id: string, changed: () => unknown): Promise<void> {
  if (!isDocumentId(id)) throw new Error('There is no such purchase.');
  const dialog = page.dialog();
  const read = () => dialog.get(`/purchases/${encodeURIComponent(id)}`);
  const purchase = await read();
  const { currency, date, party, rows } = purchaseDocumentContent(purchase, id);
  const { supplier_id: supplier, supplier_bill_no, bill_no, status, due_date: due, ...told } = fieldsOf(purchase);
  const billNo = String(supplier_bill_no ?? '');
  const isVoid = status === 'void';
  const money = (amount: unknown) => fmt.money(String(amount), currency, date);
  const figures: readonly (readonly [Phrase, unknown, string?])[] = [
    ...(/[1-9]/.test(String(told.discount)) ? ([['Discount', `-${told.discount}`]] as const) : []),
    ['Tax', told.tax_amount],
    ['Total', told.total_exact, 'totals__row--total'],
    ...(isVoid
      ? []
      : ([
          ['Paid', told.paid_exact],
          ['Still to pay', told.outstanding],
        ] as const)),
  ];

  const { el, closing } = openRecordView(dialog, {
    title: ['Purchase {number}', { number: String(bill_no) }],
    state: dueBadge({ status, due: String(told.outstanding), currency }),
    draw(body) {
      body.innerHTML = factList([
        ['Date:', dateMarkup(date)],
        ...(due ? ([['Due:', dateMarkup(String(due))]] as const) : []),
        ['Supplier:', party],
        ['Supplier invoice number', billNo || '—'],
      ]);
      lineTable(money).draw(body, { rows: rows.map((cells, at) => ({ id: String(at), cells: cells.map(String) })) });
      const totals = figures.map(
        ([label, amount, kind = '']) =>
          html`<p class="totals__row ${kind}"><span>${inMarkup(label)}</span> <b class="num">${money(amount)}</b></p>`,
      );
      body.insertAdjacentHTML('beforeend', `<div>${totals.join('')}</div>${reviewedDocumentActions('Print purchase')}`);
    },
    buttons:
      (supplier
        ? html`<a class="btn" href="#/suppliers?id=${String(supplier)}">${inMarkup('Open supplier ledger')}</a>`
        : '') +
      (isVoid
        ? ''
        : actionButton('bill-no', billNo ? 'Change number' : "Enter the supplier's number", {
            icon: 'edit',
            posts: '/purchases/:id/supplier-bill',
          })),
    actions: {
      'bill-no'() {
        const form = page.dialog();
        let answer: unknown;
        openRecordDialog(form, {
          isNew: false,
          title: 'Supplier invoice number',
          fields: html`<label class="f">${inMarkup('Supplier invoice number')}
            <input name="supplier_bill_no" maxlength="200" dir="auto" value="${billNo}"></label>`,
          submit: 'Save',
          bodyOf: (typed) => ({ supplier_bill_no: String(typed.get('supplier_bill_no')) }),
          async save(body) {
            answer = await form.put(`/purchases/${encodeURIComponent(id)}/supplier-bill`, body);
          },
          changed: closing(async () => {
            await changed();
            await openPurchase(page, id, changed);
            showServerWarnings(answer);
          }),
        });
      },
    },
  });
  bindReviewedDocumentActions(el, {
    isCurrent: dialog.active,
    getSource: read,
    getContent: (record) => purchaseDocumentContent(record, id),
    getSettings: () => dialog.get('/settings'),
    reportPaths: reportSources('pur-sum'),
  });
}

interface Line {
  readonly id: string;
  /** As its paper has them. */
  readonly cells: readonly string[];
}

const lineTable = (money: (amount: unknown) => string) =>
  recordTable<Line>('Purchase lines', [
    { title: 'Item', cell: ({ cells }) => cells[0] ?? '' },
    { title: 'Qty', cell: ({ cells }) => cells[1] ?? '', isFigure: true },
    { title: 'Unit cost', cell: ({ cells }) => money(cells[2]), isFigure: true },
    { title: 'Total', cell: ({ cells }) => money(cells[3]), isFigure: true },
  ]);
