/*
 * Fetches one delivery note and shows it as a printable goods received note. The answer passes
 * through two readings: the validator takes the note with its lines, and `readGoodsReceivedNote`
 * gives the values that are shown. The dialog is made first, because the request goes through it.
 */
import { dayOnPaper, openGoodsNote, unitsOf } from '../../components/goods-note.ts';
import type { Place } from '../../components/page.ts';
import { badge } from '../../core/badge.ts';
import { fmt } from '../../core.ts';
import { readGoodsReceivedNote } from '../../services/purchase-values.ts';
import { validators } from '../../services/response-validators.ts';

/** Shows what came with one delivery, as it is printed. */
export async function viewDNModal(page: Place, id: string): Promise<void> {
  const dialog = page.dialog();
  const answer = validators.itemWithChildren(
    await dialog.get(`/delivery-notes/${encodeURIComponent(id)}`),
    'Delivery note',
  );
  const note = readGoodsReceivedNote(answer);
  // An answer about another note is refused before anything of it is drawn.
  if (note.id !== id) throw new Error('The selected delivery note is unavailable');
  const { asOf, currency, carrier_name: carrier, tracking_no: tracking, notes } = note;
  // A missing supplier shows a dash, while a missing carrier, tracking number or remark leaves no
  // row at all. The status row appears only for a void note and reads `answer`, not `note`. Costs
  // are written in the note's own currency as of `asOf`.
  openGoodsNote(dialog, {
    title: 'Goods received note',
    number: note.dn_no,
    facts: [
      ['Supplier', note.supplier_name || '—'],
      ['Bill Reference:', note.order_no],
      ['Purchase date', dayOnPaper(asOf)],
      ['Received Date', dayOnPaper(note.received)],
      ['Currency', currency],
      ...(answer.status === 'void' ? [['Status', badge('Reversed')] as const] : []),
      ...(carrier ? [['Carrier:', carrier] as const] : []),
      ...(tracking ? [['Tracking #:', tracking] as const] : []),
      ...(notes ? [['Receiving Notes / Remarks:', notes] as const] : []),
    ],
    about: ['This note says what has come of a purchase. It changes neither stock nor money.'],
    label: 'Received goods',
    columns: [
      { title: 'Product', cell: (line) => line.product_name },
      { title: 'Qty Received', cell: ({ quantity }) => unitsOf(quantity), isFigure: true },
      { title: 'Purchase unit cost', cell: ({ cost }) => fmt.money(cost, currency, asOf), isFigure: true },
    ],
    lines: note.lines,
    print: 'Print goods received note',
  });
}
