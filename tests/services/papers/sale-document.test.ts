/*
 * Tests a saved sale on its way to paper: saleDocument checks the figures and gathers the
 * document, renderSalePdf draws it, and exportSavedSalePdf hands the PDF on. The cases are changes
 * to one sale whose figures add up. Layout is judged by the texts and positions that the watcher
 * records, so watching has to begin before rendering. The font is read from disk for these
 * drawings, which keeps them off the network.
 */
import { PDFDocument } from 'pdf-lib';
import { afterEach, expect, test, vi } from 'vitest';
import {
  exportSavedSalePdf,
  type SalePaperName,
  saleDocument,
  salePaper,
} from '../../../public/services/papers/sale-document.ts';
import { renderSalePdf } from '../../../public/services/papers/sale-pdf.ts';
import { canonicalSaleDisplay, type SavedSale } from '../../../public/services/papers/sale-reading.ts';
import { fillMessage, type MessageValues } from '../../../public/shared/fill-message.ts';
import { fakePhone } from '../../fakes/phone.ts';
import { fakePlatform } from '../../fakes/platform.ts';
import { installPageMoney } from '../../shared/money/fixture.ts';
import { unicodeFont, watchText } from './pdf-fixture.ts';

installPageMoney('PKR');

/**
 * 2 x 1250.00 = 2500.00, which is also the subtotal and, without discount or tax, the total of the
 * sale below. With 500.00 paid, 2000.00 is left. The blanks around the name are trimmed in the
 * document.
 */
const item = { product_name: ' Sugar ', qty_exact: '2.0000', rate_exact: '1250.00', amount_exact: '2500.00' };
const sale = {
  invoice_no: 'INV/7',
  status: 'posted',
  sale_date: '2026-03-10',
  currency: 'PKR',
  customer_id: null,
  customer_name: null,
  items: [item],
  subtotal_exact: '2500.00',
  discount_exact: '0.00',
  tax_amount_exact: '0.00',
  total_exact: '2500.00',
  paid_exact: '500.00',
};
const settings = { business_name: 'Corner shop', address: 'Lahore', logo: 'data:image/png;base64,AAAA' };

// Without this, the Urdu wording and the tenant session stubbed below would reach the tests that
// follow them.
afterEach(() => {
  vi.unstubAllGlobals();
});

const PRECISION = 'Financial amount exceeds its currency precision';

// An undefined paper means the default of that kind. 1.005 has three decimals where the currency
// takes two, and the number 2500 is refused although its value is right, because amounts must be
// text. A customer id with an empty name is refused, while a sale with neither belongs to a
// walk-in customer.
test.each([
  [{}, 'estimate', undefined, 'Unsupported sale document'],
  [{}, 'invoice', '80mm', 'Unsupported paper for this document'],
  [{ items: [] }, 'invoice', undefined, 'Complete sale document is unavailable'],
  [{ customer_id: 'ahmed', customer_name: '' }, 'invoice', undefined, 'Customer identity is unavailable'],
  [{ items: [{ ...item, product_name: ' ' }] }, 'invoice', undefined, 'Document line name is unavailable'],
  [{ items: [{ ...item, qty_exact: '0' }] }, 'invoice', undefined, 'Enter a quantity above zero'],
  [{ items: [{ ...item, rate_exact: '1.005' }] }, 'invoice', undefined, PRECISION],
  [{ total_exact: 2500 }, 'invoice', undefined, 'Canonical document amount is unavailable'],
  [{ discount_exact: '-1.00' }, 'invoice', undefined, 'Canonical document amount is invalid'],
  [{ paid_exact: '2501.00' }, 'invoice', undefined, 'Receipt payment exceeds the sale total'],
])('%j as %s on %s: %s', (change, kind, paper, refusal) => {
  // The casts let unsupported kinds and papers past the type checker, so that the check at run
  // time is reached.
  const build = () => saleDocument({ ...sale, ...change }, settings, kind as 'invoice', paper as SalePaperName);
  expect(build).toThrow(refusal);
});

test.each([
  [{ items: undefined }, 'Complete invoice details are unavailable'],
  [{ items: [] }, 'Invoice lines are unavailable'],
  [{ items: [{ ...item, product_name: '' }] }, 'Invoice line name is unavailable'],
  [{ items: [{ ...item, rate_exact: 1250 }] }, 'Exact invoice line values are unavailable'],
  [{ tax_amount_exact: '-1.00' }, 'Invoice totals are unavailable'],
])('an invoice is shown with its saved figures or not at all: %j', (change, refusal) => {
  // The unchanged sale is read in each case as well, which shows that the refusal below comes from
  // the change.
  expect(canonicalSaleDisplay(sale)).toMatchObject({ paid: '500.00', balance: '2000.00' });
  expect(() => canonicalSaleDisplay({ ...sale, ...change })).toThrow(refusal);
});

test('a choice of paper is a document', () => {
  expect(salePaper('thermal58')).toEqual({ kind: 'receipt', paper: '58mm' });
  expect(() => salePaper('letter')).toThrow('Choose A4, 80 mm or 58 mm paper');
  // A receipt goes to 80 mm when no paper is named, and it carries no logo although the settings
  // hold one. The saved quantity stays beside its shortened form, 2.0000 and 2.
  expect(saleDocument(sale, settings, 'receipt')).toMatchObject({
    paper: '80mm',
    party: 'Walk-in customer',
    letterhead: { logo: '', lines: ['Lahore'] },
    lines: [{ name: 'Sugar', qty: '2.0000', shownQty: '2' }],
    balance: '2000.00',
  });
});

/**
 * Turns a paper choice into a finished PDF. The bytes are loaded again, so the page sizes come
 * from the file itself and not from the drawing code.
 */
async function print(change: object, choice: string) {
  const { kind, paper } = salePaper(choice);
  const drawn = watchText();
  const document = saleDocument({ ...sale, ...change }, settings, kind, paper);
  const pdf = await PDFDocument.load(await renderSalePdf(document, undefined, { unicodeFont }));
  const pages = pdf.getPages().map((page) => page.getSize());
  return { pages, drawn, texts: drawn.map(({ text }) => text) };
}

test('a receipt is as long as what is on it, up to what readers of PDFs take', async () => {
  const short = await print({ items: [item, item, item] }, 'thermal');
  // 226.77 points are 80 mm. A precision of -2 allows a difference of less than 50, so any height
  // between 190 and 290 passes and small changes of spacing do no harm.
  expect(short.pages).toEqual([{ width: 226.77, height: expect.closeTo(240, -2) }]);
  // A single page is not numbered and a discount of zero is left out, but tax is printed even at
  // 0.00.
  expect(short.texts.some((text) => /^Page|^Discount/.test(text))).toBe(false);
  expect(short.texts).toEqual(expect.arrayContaining(['Tax', 'Balance due', '2,000.00']));

  // So many lines do not fit into 14,400 points, which is 200 inches at 72 points each. The
  // receipt goes on to a second page of that height, and the column heads are repeated there.
  const long = await print({ items: Array(1100).fill(item) }, 'thermal');
  expect(long.pages.map(({ height }) => height)).toEqual([14_400, 14_400]);
  expect(long.texts).toEqual(expect.arrayContaining(['RECEIPT INV/7', 'Page 2 of 2']));
  expect(long.drawn.filter(({ text }) => text === 'Qty').map(({ page }) => page)).toEqual([1, 2]);
});

test('a receipt says when and how it was paid, with what was given and what came back', async () => {
  // The 3,000.00 expected below is in none of these fields: it is what was handed over, 2500.00
  // paid plus 500.00 change.
  const paid = { sale_date: '2026-03-10T19:27', payment_method: 'Cash', paid_exact: '2500.00', change: '500.00' };
  const { texts } = await print(paid, 'thermal');
  expect(texts).toEqual(expect.arrayContaining(['10 Mar 2026 19:27', 'Payment: Cash', '3,000.00', 'Change', '500.00']));
});

test('wide figures go below the name, and too wide ones are refused', async () => {
  // One more digit in the rate and the amount is enough on 58 mm paper: 1250.00 still has its own
  // column, while 12500.00 moves below the name together with its quantity.
  const wide = { ...item, rate_exact: '12500.00', amount_exact: '25000.00' };
  expect((await print({ items: [item] }, 'thermal58')).texts).toContain('1250.00');
  expect((await print({ items: [wide] }, 'thermal58')).texts).toContain('2 x 12500.00');
  // A total of 25 digits before the point has to stop the rendering, so that no paper shows a
  // clipped amount.
  const total = `${'9'.repeat(25)}.00`;
  const tooWide = 'Document amount is too wide for the PDF page';
  await expect(print({ total_exact: total }, 'thermal')).rejects.toThrow(tooWide);
});

test('an Urdu invoice is headed from the right, and its figures stay where they are', async () => {
  const english = await print({}, 'a4');
  const urdu = { ...item, product_name: 'باسمتی چاول' };
  // Watching anew replaces the earlier watcher, so english.drawn keeps the English invoice and
  // this list receives the Urdu one.
  const drawn = watchText();
  const document = saleDocument({ ...sale, items: [urdu] }, { ...settings, business_name: 'کریانہ سٹور' }, 'invoice');
  await renderSalePdf(document, undefined, { unicodeFont });
  const xOf = (text: string, all = drawn) => all.find((one) => one.text === text)?.x;
  expect(xOf('INVOICE')).toBe(40);
  expect(xOf('INVOICE', english.drawn)).toBeGreaterThan(400);
  // Equal positions show that Urdu names move the heading but not the columns of figures.
  expect(xOf('1250.00')).toBe(xOf('1250.00', english.drawn));
});

test('in Urdu an invoice has its words, begins at the right and ends with the amounts at the left', async () => {
  const words: Readonly<Record<string, string>> = { Invoice: 'انوائس', Amount: 'رقم' };
  // Here the language of the program is Urdu, not just the data as in the test before. Words
  // missing from the small table come back as their key and stay Latin, so they can still be found
  // among the recorded texts.
  vi.stubGlobal('ZarlenI18n', {
    language: () => 'ur',
    translate: (key: string) => words[key] ?? key,
    formatMessage: (key: string, values: MessageValues) => fillMessage(key, key, values),
    formatDate: (day: string) => day,
  });
  const { drawn, texts } = await print({}, 'a4');
  const xOf = (text: string) => drawn.find((one) => one.text === text)?.x;
  expect(texts).not.toContain('INVOICE');
  // The layout is mirrored as a whole. A4 is about 595 points wide, so a name beyond 500 begins
  // near the right edge, and the amount begins at the left margin of 40.
  expect(xOf('Sugar')).toBeGreaterThan(500);
  expect(xOf('2,500.00')).toBeCloseTo(40);
});

test('nobody takes a voided sale for a valid one, on any page', async () => {
  // Sixty lines force a second page. The mark has to be on both, since a page may be read without
  // the other.
  const { pages, drawn } = await print({ status: 'void', items: Array(60).fill(item) }, 'a4');
  expect(pages).toHaveLength(2);
  expect(drawn.filter(({ text }) => text === 'VOID').map(({ page }) => page)).toEqual([1, 2]);
  expect(drawn.map(({ text }) => text)).toContain('VOID INVOICE');
});

test('a PDF goes out under its number, unless the business changes on the way', async () => {
  // The session stub reads this variable on each call, so raising it later stands for a switch to
  // another business.
  let generation = 1;
  vi.stubGlobal('ZarlenTenantSession', { generation: () => generation, context: () => null });
  vi.stubGlobal('DodevaVhell', { owns: false });
  const { bridge, controls } = fakePhone({});
  const platform = fakePlatform({ phone: bridge });
  // Rendering is replaced by a few bytes that begin like a PDF, which keeps drawing out of this
  // test and lets the calls be counted.
  const render = vi.fn(async () => new TextEncoder().encode('%PDF-1.7'));
  const save = (read: () => Promise<SavedSale>) =>
    exportSavedSalePdf(read, settings, 'receipt', 'share', platform, render);

  expect(await save(async () => sale)).toEqual({ status: 'opened_share_sheet' });
  // The slash in INV/7 separates folders in a path, so the file name has an underscore in its
  // place.
  expect(controls.shared).toMatchObject([{ title: 'INV_7.pdf' }]);

  // The switch happens while the sale is being read, so the export finds generation 2 where it
  // began with 1. It stops before rendering: the single call counted at the end belongs to the
  // first export.
  const changed = save(async () => {
    generation += 1;
    return sale;
  });
  await expect(changed).rejects.toThrow('Business changed during export');
  expect(render).toHaveBeenCalledTimes(1);
});
