/*
 * Prints ledger statements into a simulated browser window and compares the rows with the figures
 * that the server itself reports. `printed` gives the export a minimal page whose `get` is the
 * owner's client, then reads the table rows left in `#print-area`. The globals are rebuilt before
 * each test, so rows of one test cannot show up in the next.
 */
import { Window } from 'happy-dom';
import { beforeEach, expect, vi } from 'vitest';
import type { Page } from '../../public/components/page.ts';
import { fmt } from '../../public/core.ts';
import { exportLedgerPDFReport } from '../../public/modules/pdfReport.ts';
import { type Answer, type Client, test } from '../server/harness.ts';
import { installPageMoney } from '../shared/money/fixture.ts';

installPageMoney('PKR');

const GLOBALS = [
  ...['document', 'navigator', 'location', 'localStorage', 'sessionStorage', 'addEventListener', 'Event', 'Node'],
  ...['Element', 'HTMLElement', 'HTMLInputElement', 'HTMLSelectElement', 'IntersectionObserver'],
];
const print = vi.fn();
const toast = vi.fn();

beforeEach(() => {
  const window = new Window();
  window.document.body.innerHTML = '<div id="print-area"></div>';
  // What is on no screen has no place there.
  window.HTMLElement.prototype.getClientRects = () => [] as never;
  vi.stubGlobal('window', Object.assign(window, { print }));
  // The code under test uses these names as bare globals, so each must point into the new window,
  // or elements and events would come from different places.
  for (const name of GLOBALS) vi.stubGlobal(name, Reflect.get(window, name));
  // The callback is dropped, so work put off to the next frame does not run in these tests.
  vi.stubGlobal('requestAnimationFrame', () => 0);
  vi.stubGlobal('networkManager', { isOnline: true });
  vi.stubGlobal('ZarlenBusinessAccess', { authorize: async () => {}, snapshot: () => null });
  for (const spy of [print, toast]) spy.mockClear();
});

/** What lies in the printer, row by row. */
async function printed(owner: Client, ...asked: string[]): Promise<string[]> {
  // `exportLedgerPDFReport` gets just these three members, and the cast hides the rest from the
  // type check. If the export comes to need another member, it has to be added here.
  const page = { get: owner.get, active: () => true, toast } as unknown as Page;
  await exportLedgerPDFReport(page, ...asked);
  return [...document.querySelectorAll('#print-area tr')].map((row) =>
    [...row.children].map(({ textContent }) => textContent.trim()).join(' | '),
  );
}

test('each statement of the ledger prints whole, with the totals of the books', async ({ server }) => {
  const owner = await server.signUp();
  await owner.put('/settings', { owner_name: 'Sana & Co' });
  const accounts: Answer[] = await owner.get('/accounts');
  const idOf = (wanted: string) => accounts.find(({ code }) => code === wanted).id;
  // More postings than a long list draws at first.
  const sales = Array.from({ length: 115 }, (_, at) => ({ account_id: idOf('4000'), credit: `${at + 1}.25` }));
  // The debit must equal the 115 credits: 1 to 115 add up to 6670, and 115 times 0.25 is 28.75,
  // together 6698.75.
  const lines = [{ account_id: idOf('1000'), debit: '6698.75' }, ...sales];
  // Posting the same entry twice doubles the totals to 13397.50 and gives account 4000 its 230
  // rows.
  for (const entry_date of ['2026-02-10', '2026-02-10']) await owner.post('/journal', { entry_date, lines });

  const [tb, pl, bs, gl] = await Promise.all(
    ['trial-balance', 'pl', 'balance-sheet', `gl/${idOf('4000')}`].map((path) => owner.get(`/ledger/${path}`)),
  );
  const money = (amount: string) => fmt.amount(amount, 'PKR');
  expect(await printed(owner)).toContain(`Total | ${money(tb.totD)} | ${money(tb.totC)}`);
  expect(await printed(owner, 'pl')).toContain(`Net profit | ${money(pl.net)}`);
  expect(await printed(owner, 'bs')).toContain(`Liabilities and equity | ${money(bs.totals.LE)}`);
  const postings = await printed(owner, 'gl', idOf('4000'));
  expect(postings.filter((row) => row.startsWith('10 Feb 2026'))).toHaveLength(gl.rows.length);
  // The closing balance has to stand in the very last row, which also shows that the list was not
  // cut off on the way.
  expect(postings.at(-1)).toContain(money(gl.totals.closing_balance));
  expect([tb.totD, pl.net, bs.totals.A, gl.totals.credit, gl.rows.length]).toEqual([...Array(4).fill('13397.50'), 230]);
  expect(document.querySelector('#print-area')?.textContent).toContain('Prepared By: Sana & Co');
  expect(print).toHaveBeenCalledTimes(4);
});

test('what is no statement, or has no answer, is refused in words, and nothing prints', async ({ server }) => {
  const owner = await server.signUp();
  // `constructor` is a name that plain objects inherit, so a careless lookup by report name would
  // find something there. It must be refused like an unknown report.
  for (const [report, account, reason] of [
    ['audit', '', 'Only financial statements can be printed here.'],
    ['constructor', '', 'This report has no configured document permission.'],
    ['gl', 'nobody', expect.stringMatching(/./)],
  ] as const) {
    expect(await printed(owner, report, account)).toEqual([]);
    expect(toast).toHaveBeenLastCalledWith(['Failed to print ledger PDF: {reason}', { reason }], 'error');
  }
  expect(print).not.toHaveBeenCalled();
});
