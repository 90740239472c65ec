/*
 * Runs the dialog that turns a price list into an import of goods. Choosing a file or another date
 * parses the file anew and shows either its mistakes or a preview; the button then sends the
 * parsed rows. `chosen` is what the button would send, `held.intent` is an import whose outcome
 * isn't known, and `newest` numbers the readings, so that one overtaken by a later choice stops at
 * its next check. `draw` derives the button and the locked fields from this state, so it has to
 * run after the state changes.
 */
import type { Dialog, Page } from '../../components/page.ts';
import { recordTable } from '../../components/record-table.ts';
import { badge } from '../../core/badge.ts';
import { part } from '../../core/part.ts';
import { inMarkup, type Phrase, say, tell } from '../../core/phrases.ts';
import { saveFile } from '../../core/save-file.ts';
import { fmt, html, icons, safeHtml } from '../../core.ts';
import { type Fields, fieldsOf } from '../../services/answers/answer-reading.ts';
import { moneyString, ungrouped } from '../../services/exact-input.ts';
import { LIST_FILES, listText } from '../../services/files/list-text.ts';
import { financialDate, summaryCurrency } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { proposeOpeningDay } from '../../services/forms/opening-day.ts';
import { alike } from '../../services/imports/alike.ts';
import { type CsvProblem, type ProductCsv, parseProductCsv } from '../../services/imports/product-csv-import.ts';
import { writtenAmount } from '../../services/imports/written-amount.ts';
import { inventoryAmount } from '../../services/inventory-values.ts';
import { liveSaleReview } from '../../services/live-sale-review.ts';
import { quantityTotal } from '../../services/pos-cart-values.ts';
import { definiteRefusal } from '../../shared/api-error.ts';
import { nameKey } from '../../shared/own-codes.ts';
import { signedIn } from '../../shared/owner-snapshot.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import {
  type GoodsImport,
  type ImportedRow,
  type ImportResult,
  importOf,
  isSameImport,
  type RefusedGoods,
  sendImport,
} from './goods-import.ts';

/** So many rows show whether the file was understood. */
const PREVIEWED = 50;
/**
 * Counts groups of like problems, not single ones. It cuts the list of mistakes and the list of
 * notes separately.
 */
const PROBLEMS_SHOWN = 100;

/** Takes goods, and what lay on the shelves of them, from a spreadsheet: all of a sound file, or nothing. */
export function csvImportModal(page: Page, imported: () => unknown): void {
  const dialog = page.dialog();
  const currency = summaryCurrency() ?? '';
  /** Outlives the dialog as long as nobody knows what became of it. */
  const held = liveSaleReview<GoodsImport>(window, 'product-import', signedIn());
  const { el, close } = dialog.open(dialogMarkup(), { busy: () => held.busy });
  const file = part<HTMLInputElement>(el, '[type="file"]');
  const button = part<HTMLButtonElement>(el, '[data-import]');
  const day = part<HTMLInputElement>(el, '[name="opening_date"]');
  const preview = part(el, '[data-preview]');
  const summary = part(el, '[data-summary]');
  const chip = part(el, '[data-state]');
  const problems = part(el, '[data-problems]');
  const rowsPlace = part(el, '[data-rows]');
  // An import without a known outcome is taken up again at once, so a reopened dialog offers the
  // retry without the file being chosen a second time.
  let chosen = held.intent;
  let newest = 0;
  // Set once an answer came back with refused rows. From then on the button opens the file chooser
  // instead of sending.
  let isAcknowledged = false;

  function draw(): void {
    // This also runs as `held.refresh`, which can be called after the dialog was closed during a
    // send.
    if (!dialog.active()) return;
    file.disabled = held.busy;
    // The date goes into the rows. Another date could make them differ from the held import, and
    // the retry would no longer be recognised as the same one.
    day.disabled = held.intent !== null;
    button.disabled = held.busy || !(chosen || isAcknowledged);
    // Compared by identity: `choose` puts the held object itself into `chosen` when the rows are
    // the same. The test for null is needed because both are null at the start, which is no retry.
    const isRetry = chosen !== null && chosen === held.intent;
    let text = isAcknowledged ? 'Select a corrected file' : 'Import Products';
    // Busy is asked first, since during a send `chosen` and the held import are the same object
    // and `isRetry` is true as well.
    if (held.busy) text = 'Importing…';
    else if (isRetry) text = 'Retry same import';
    tell(button, text);
    part(el, '[data-held]').hidden = held.busy || !isRetry;
  }

  function showRows(read: readonly ImportedRow[], known: KnownGoods): void {
    // The kept prices are for the preview alone; the import is built from the rows as they were
    // read. An item that costs 12 here and 15 in the list is shown with 12, while 15 is what goes
    // out.
    const rows = read.map((row) => ({ ...row, ...keptPrices(row, known) }));
    // The date field is worth showing only where it matters: for a row that brings stock and has
    // the very date that stands in the field. If the rows with stock all have other dates, or
    // there is no stock, it stays hidden.
    const isUndated = ({ opening_qty: qty, opening_date }: ImportedRow) => qty !== '0' && opening_date === day.value;
    part(el, '[data-day]').hidden = !rows.some(isUndated);
    const message = rows.length === 1 ? '{count} product ready to import' : '{count} products ready to import';
    tell(summary, [message, { count: fmt.num(rows.length) }]);
    chip.innerHTML = html`${badge('Ready for import', 'ok')}`;
    rowsPlace.replaceChildren();
    previewTable(currency).draw(rowsPlace, { rows: rows.slice(0, PREVIEWED).map(previewed) });
    // Both lists have the same order, so the position is enough to find the row as it was read.
    // One differing price is enough for the note.
    const isOther = (row: ImportedRow, at: number) =>
      row.selling_price !== read[at]?.selling_price || row.purchase_price !== read[at]?.purchase_price;
    if (rows.some(isOther))
      rowsPlace.insertAdjacentHTML('afterbegin', html`<p class="note">${inMarkup(PRICES_KEPT)}</p>`);
    // With 120 rows, 50 are drawn and 70 are told as more; with 50 or fewer this is not above zero
    // and nothing is added.
    const more = rows.length - PREVIEWED;
    if (more > 0)
      rowsPlace.insertAdjacentHTML(
        'beforeend',
        html`<p class="muted">${inMarkup(['+ {count} more rows...', { count: more }])}</p>`,
      );
    preview.hidden = false;
  }

  async function choose(): Promise<void> {
    // The number is taken before the first wait. If a second file is chosen while the first is
    // still being read, the first finds `newest` changed and gives up.
    newest += 1;
    const own = newest;
    // Emptied and drawn before the reading starts, so that the button can't send the previous file
    // in the meantime.
    chosen = null;
    isAcknowledged = false;
    preview.hidden = true;
    problems.hidden = true;
    draw();
    const [picked] = file.files ?? [];
    // There are three outcomes: undefined when no file is chosen, as when only the date was
    // changed; null when the file couldn't be read; otherwise its bytes. Only null is told as an
    // error.
    const bytes = await picked?.arrayBuffer().catch(() => null);
    if (own !== newest || !dialog.active() || bytes === undefined) return;
    if (!bytes) {
      dialog.toast('CSV file could not be read', 'error');
      return;
    }
    try {
      const text = await listText(bytes);
      // Asked again after this wait and after the lookup of known goods, because the person may
      // have chosen anew or closed the dialog by then.
      if (own !== newest || !dialog.active()) return;
      // The parser brings no rules for money, quantities or dates of its own to this call: they
      // are handed in, bound to the currency. An emptied date field falls back to the current
      // fiscal day.
      const csv = parseProductCsv(text, {
        openingDay: day.value || fiscalToday(),
        amount: (text) =>
          inventoryAmount(moneyString(ungrouped(writtenAmount(text, currency)), { currency }), currency),
        quantity: (text) => quantityTotal([text]),
        isDate: (text) => financialDate(text) !== undefined,
      });
      // The goods here are only needed for a file without mistakes, as nothing is previewed
      // otherwise.
      const known = csv.errors.length === 0 ? await readKnown(dialog) : NOTHING_KNOWN;
      const uncosted = csv.errors.length === 0 ? csv.rows.filter((row) => lacksCost(row, known)) : [];
      // A list without costs is turned away only if at least one row brings stock whose cost isn't
      // known here either. If the goods here already have a purchase price, or no row has stock,
      // it passes.
      const isUnvalued = csv.isUnvalued && uncosted.length > 0;
      if (own !== newest || !dialog.active()) return;
      // Either one message about the whole file, or false. An empty file comes first, as it can't
      // have an uncosted row.
      const whole = csv.rows.length === 0 ? 'No product rows were found in this file.' : isUnvalued && UNVALUED;
      const errors = whole && csv.errors.length === 0 ? [{ line: 0, message: say(whole) }] : csv.errors;
      const notes = uncosted.map(({ line }) => ({ line, column: say('purchase price'), message: say(COST_LACKS) }));
      // If the whole file is turned away for its missing costs, the same remark for each row would
      // only repeat it, so the notes are left out.
      showProblems(problems, { ...csv, errors, warnings: isUnvalued ? csv.warnings : [...csv.warnings, ...notes] });
      // One mistake stops the file: `chosen` is still null and the button stays disabled as it was
      // drawn above.
      if (errors.length > 0) return;
      showRows(csv.rows, known);
      const read = importOf(csv.rows);
      // The same file again is the same import, as long as nobody knows what became of it.
      chosen = held.intent && isSameImport(held.intent, read) ? held.intent : read;
    } catch (error) {
      problems.innerHTML = html`<p class="report-error">${inMarkup(reasonOf(error))}</p>`;
      problems.hidden = false;
    }
    draw();
  }

  function showResult({ created, updated, skipped, rejected, errors }: ImportResult): void {
    const counts = { created, updated, skipped, rejected };
    // The remark on kept prices is added only if the list met goods that were here before; for new
    // goods alone it would mean nothing.
    const told = updated + skipped > 0 ? `${RESULT}. ${PRICES_KEPT}` : RESULT;
    dialog.toast([told, counts], rejected > 0 ? 'warn' : 'success');
    // With nothing refused there is nothing left to look at. Otherwise the dialog stays open, with
    // the refused rows in place of the preview.
    if (rejected === 0) {
      close();
      return;
    }
    isAcknowledged = true;
    tell(summary, ['{saved} saved; {rejected} rejected', { saved: created + updated, rejected }]);
    chip.innerHTML = html`${badge('Review rejected rows', 'warn')}`;
    rowsPlace.replaceChildren();
    // Refused rows bring no id of their own, so their position serves as one; the line wouldn't
    // do, since it falls back to 0 where the row can't be found.
    refusedTable.draw(rowsPlace, { rows: errors.map((error, at) => ({ ...error, id: String(at) })) });
    tell(part(el, '[data-close]'), 'Done');
  }

  async function send(): Promise<void> {
    if (!chosen || held.busy || !dialog.active()) return;
    const sent = chosen;
    held.busy = true;
    // Held before anything goes out, so that an answer that gets lost leaves an import to retry.
    held.intent = sent;
    draw();
    try {
      const result = await sendImport(dialog, sent);
      chosen = null;
      held.intent = null;
      showResult(result);
      void imported();
    } catch (error) {
      // A definite refusal settles the outcome, so nothing is held any more. After other failures
      // the import stays held with its key and progress: if two of three parts were answered, the
      // retry sends only the third, with the key it had before.
      if (definiteRefusal(error)) held.intent = null;
      // Parts answered before the failure may already have changed the goods, so the caller is
      // told even though the import didn't finish.
      if (sent.results.length > 0) void imported();
      dialog.toast(['Import failed: {reason}', { reason: reasonOf(error) }], 'error');
    } finally {
      // Busy has to end before the refresh, which would otherwise draw the controls as still
      // locked.
      held.busy = false;
      held.refresh?.();
    }
  }

  held.refresh = draw;
  file.addEventListener('change', choose);
  day.addEventListener('change', choose);
  void proposeOpeningDay(day);
  // A file that was corrected has the same name, and would be no change.
  file.addEventListener('click', () => {
    file.value = '';
  });
  button.addEventListener('click', () => (isAcknowledged ? file.click() : send()));
  part(el, '[data-template]').addEventListener('click', () => downloadTemplate(dialog));
  // A held import is shown from its own rows without asking for the goods here, so the preview has
  // the prices of the list.
  if (chosen) showRows(chosen.rows, NOTHING_KNOWN);
  draw();
}

async function downloadTemplate(dialog: Dialog): Promise<void> {
  // Goes into both sample rows as their opening date.
  const today = fiscalToday();
  const lines = [
    'sku,name,barcode,category_name,brand,purchase_price,selling_price,opening_qty,opening_date,min_stock,unit',
    `PROD-001,Wireless Mouse,890123456789,Electronics,Logi,12,19,40,${today},5,pcs`,
    `PROD-002,USB-C Cable,890123456790,Accessories,Anker,3,8,100,${today},10,pcs`,
  ];
  try {
    await saveFile(new Blob([lines.join('\n')], { type: 'text/csv' }), 'riridarez_product_import_template.csv');
  } catch (error) {
    dialog.toast(reasonOf(error), 'error');
  }
}

const RESULT = '{created} added, {updated} changed, {skipped} left as they were, {rejected} refused';
const PRICES_KEPT = 'What was here before keeps its price: change it with "Edit"';
const UNVALUED =
  'This list has stock, but no column with what the goods cost. Write "Purchase price" above that column, or take the stock out, and choose the file again.';

const COST_LACKS = 'Write what one of them cost you: the books need it for the stock you have now.';

/** The goods that are here already, by their codes, and by their names as the server compares them. */
type KnownGoods = ReadonlyMap<string, Fields>;
const NOTHING_KNOWN: KnownGoods = new Map();

/**
 * A failed or unexpected answer counts as no goods at all. The preview then shows the prices of
 * the list, and costs known only to the server aren't taken into account.
 */
async function readKnown(place: Dialog): Promise<KnownGoods> {
  const answer = await place.get('/products?all=1').catch(() => []);
  const goods = Array.isArray(answer) ? answer.map(fieldsOf) : [];
  // One item is entered under its code, its barcode and its name, so a single map answers all
  // three lookups. Where two items share a key, the later one stands.
  return new Map(goods.flatMap((one) => [one.sku, one.barcode, nameKey(one.name)].map((key) => [String(key), one])));
}

/**
 * The item code decides before the barcode, and the barcode before the name; the first hit is
 * taken.
 */
const knownAs = ({ sku, barcode, name }: ImportedRow, known: KnownGoods): Fields | undefined =>
  known.get(sku) ?? known.get(barcode) ?? known.get(nameKey(name));

/** The prices that stay: a list only brings those that an item lacks. */
function keptPrices(row: ImportedRow, known: KnownGoods): Partial<ImportedRow> {
  const there = knownAs(row, known);
  // An unknown item or a missing price gives NaN, which is not above zero, so nothing is kept.
  // With 0 and 19 here and 12 and 21 in the list, only the selling price is kept: the preview
  // shows 12 and 19.
  const kept = (['purchase_price', 'selling_price'] as const).filter((price) => Number(there?.[price]) > 0);
  return Object.fromEntries(kept.map((price) => [price, String(there?.[price])]));
}

/** Whether there is stock of which neither the list nor this business says what it cost: it would be refused. */
const lacksCost = (row: ImportedRow, known: KnownGoods): boolean =>
  row.opening_qty !== '0' && !(Number(row.purchase_price) > 0 || Number(knownAs(row, known)?.purchase_price) > 0);

/** What is wrong with the file, line by line, and what is worth knowing about it. */
function showProblems(place: HTMLElement, { errors, warnings, rows, records }: Omit<ProductCsv, 'isUnvalued'>): void {
  const list = (kind: string, found: ReturnType<typeof alike<CsvProblem>>) => {
    const lines = found.slice(0, PROBLEMS_SHOWN).map(([{ line, column, message }, ...more]) => {
      const at: Phrase = column
        ? ['Line {line} · {column}:', { line, column }]
        : line
          ? ['Line {line}:', { line }]
          : '';
      const places = more.map((other) => other.line).join(', ');
      const also = more.length > 0 ? inMarkup(['(also in lines {places})', { places }]) : '';
      return html`<li data-csv-${kind}-line="${line}">${inMarkup(at)} <bdi>${inMarkup(message)}</bdi> ${also}</li>`;
    });
    return safeHtml(html`<ul>${safeHtml(lines.join(''))}</ul>`);
  };
  const count = errors.length;
  const wrong = alike(errors, kindOf);
  // Counts the single problems in the groups that aren't shown, to fit the heading, which counts
  // single ones too. If two groups of 3 and 1 are cut off, 4 more are told.
  const more = wrong.slice(PROBLEMS_SHOWN).flat().length;
  const heading = count === 1 ? ONE_PROBLEM : MORE_PROBLEMS;
  const valid =
    records === 1 ? '{valid} of {records} product row are valid.' : '{valid} of {records} product rows are valid.';
  place.innerHTML =
    (count > 0
      ? html`<div class="report-error"><p><b>${inMarkup([heading, { count }])}</b> ${inMarkup([valid, { valid: rows.length, records }])}</p>
          ${list('error', wrong)}${more > 0 ? inMarkup(['…and {more} more.', { more }]) : ''}</div>`
      : '') +
    (warnings.length > 0 ? html`<h3>${inMarkup('Notes')}</h3>${list('warning', alike(warnings, kindOf))}` : '');
  // Notes alone also open this place, so they can stand beside the preview of a sound file.
  place.hidden = count === 0 && warnings.length === 0;
}

/** What is wrong in many rows in the same way is told once. */
const kindOf = ({ column, message, kind = message }: CsvProblem) => `${column} ${kind}`;

const ONE_PROBLEM = '{count} mistake in this file. Correct it and choose the file again.';
const MORE_PROBLEMS = '{count} mistakes in this file. Correct them and choose the file again.';

/**
 * Numbers the previewed rows from 1; this is the place in the preview, not the line of the file.
 */
const previewed = (row: ImportedRow, at: number) => ({ ...row, id: String(at + 1) });

const previewTable = (currency: string) =>
  recordTable<ReturnType<typeof previewed>>('Products to import', [
    { title: '#', cell: ({ id }) => id, isCode: true },
    { title: 'Product', cell: ({ name }) => safeHtml(html`<b data-no-i18n><bdi>${name}</bdi></b>`) },
    { title: 'Item code / barcode', cell: ({ sku, barcode }) => sku || barcode || '—' },
    { title: 'Category', cell: ({ category_name: category }) => category || inMarkup('General') },
    { title: 'Purchase price', cell: ({ purchase_price }) => fmt.money(purchase_price, currency), isFigure: true },
    { title: 'Selling price', cell: ({ selling_price }) => fmt.money(selling_price, currency), isFigure: true },
    { title: 'Stock', cell: ({ opening_qty }) => opening_qty, isFigure: true },
  ]);

const refusedTable = recordTable<RefusedGoods & { readonly id: string }>('Rejected rows', [
  { title: 'Row', cell: ({ line }) => String(line), isFigure: true },
  { title: 'Name', cell: ({ name }) => safeHtml(html`<b data-no-i18n><bdi>${name}</bdi></b>`) },
  { title: 'Problem', cell: ({ error }) => inMarkup(error) },
]);

/**
 * Built at each opening, so that the latest day allowed and the first value of the date field are
 * the fiscal day of that moment.
 */
const dialogMarkup = () => html`<div class="dialog">
  <div class="dialog__head">
    <h2>${safeHtml(icons.upload)} ${inMarkup('Bring in your price list')}</h2>
    <button type="button" class="btn btn--ghost" data-close>${inMarkup('Cancel')}</button>
  </div>
  <p>${inMarkup('Choose your price list as it is: a workbook (.xlsx) or a CSV file. New goods are added with their prices and stock; goods that are here already get what they lack.')}</p>
  <p>${inMarkup('Don’t have a list yet?')}
    <button type="button" class="btn" data-template>${safeHtml(icons.download)}${inMarkup('Download Template')}</button></p>
  <label class="f">${inMarkup('Select or Drop Your List')}<input type="file" accept="${LIST_FILES}"></label>
  <div role="alert" data-problems hidden></div>
  <section data-preview hidden>
    <p class="totals__row"><span data-summary></span><span data-state></span></p>
    <label class="f" data-day>${inMarkup('Opening stock date')}<input type="date" name="opening_date" max="${fiscalToday()}" value="${fiscalToday()}"></label>
    <div data-rows></div>
  </section>
  <p role="alert" data-held hidden>${inMarkup('It isn’t known whether this list was saved. Tap Retry: nothing is added twice.')}</p>
  <div class="dialog__actions">
    <button type="button" class="btn btn--primary" data-import></button>
  </div>
</div>`;
