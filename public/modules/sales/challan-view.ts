/*
 * Fetches one delivery challan and shows it as a printable paper in a dialog. The reader turns the
 * answer into a typed note, and `paperOf` arranges that note into the facts, remarks and columns
 * that `openGoodsNote` draws. A failure at any of these steps ends as a message.
 */
import { dayOnPaper, type GoodsNote, openGoodsNote, unitsOf } from '../../components/goods-note.ts';
import type { Place } from '../../components/page.ts';
import { inMarkup } from '../../core/phrases.ts';
import { type GoodsDispatchedNote, readGoodsDispatchedNote } from '../../services/papers/goods-dispatched-note.ts';
import { reasonOf } from '../../shared/reason-of.ts';

/**
 * A state that isn't listed here appears as an empty text on the paper.
 */
const STATES: Readonly<Record<string, string>> = { posted: 'Posted', draft: 'Draft', void: 'Void' };

/**
 * Every kind needs an entry, or the types don't match. The empty one is dropped by the filter in
 * `paperOf`.
 */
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
export async function openDeliveryChallanDetail(page: Place, id: string): Promise<void> {
  // Opened before the request, since both the request and the error message go through it.
  const dialog = page.dialog();
  try {
    // The id is encoded for the path only; the reader gets it as it was given.
    const note = readGoodsDispatchedNote(await dialog.get(`/delivery-challans/${encodeURIComponent(id)}`), id);
    openGoodsNote(dialog, paperOf(note));
  } catch (error) {
    dialog.toast(['Failed to load delivery challan: {reason}', { reason: reasonOf(error) }], 'error');
  }
}

function paperOf(note: GoodsDispatchedNote): GoodsNote<GoodsDispatchedNote['lines'][number]> {
  const { challan_no: number, day, status, lines, kind } = note;
  // Keeps the order of `DETAILS` and leaves out what is blank: a phone of two spaces is trimmed to
  // nothing, gives an empty list, and `flatMap` then adds no row for it.
  const details = DETAILS.flatMap(([label, field]): [string, string][] => {
    const value = String(note[field] ?? '').trim();
    return value ? [[label, value]] : [];
  });
  return {
    title: 'Delivery Challan',
    number,
    facts: [['Dispatch Date', dayOnPaper(day)], ['Status', inMarkup(STATES[String(status)] ?? '')], ...details],
    about: ['This physical record does not confirm a payment or another invoice.', SOURCES[kind]].filter(Boolean),
    label: 'Dispatched goods',
    columns: [
      { title: 'Product Description', cell: (line) => line.product_name },
      { title: 'Dispatched Qty', cell: ({ quantity }) => unitsOf(quantity), isFigure: true },
    ],
    lines,
    print: 'Print Delivery Challan',
  };
}
