// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import type { Section } from '../../../../public/modules/offline-app/context.ts';
import { installDailyControls } from '../../../../public/modules/offline-app/daily/daily-controls.ts';
import { installDailyGuards } from '../../../../public/modules/offline-app/daily/daily-guards.ts';
import { installMessageSheet } from '../../../../public/modules/offline-app/daily/message-sheet.ts';
import { installPartyBalances } from '../../../../public/modules/offline-app/daily/party-balances.ts';
import { installPartyDocuments } from '../../../../public/modules/offline-app/daily/party-documents.ts';
import { installPartyPage } from '../../../../public/modules/offline-app/daily/party-page.ts';
import { installPartyPapers } from '../../../../public/modules/offline-app/daily/party-papers.ts';
import { installPartyWork } from '../../../../public/modules/offline-app/daily/party-work.ts';
import { installCreateRights } from '../../../../public/modules/offline-app/session/create-rights.ts';
import { moneyIn } from '../../../shared/money/fixture.ts';
import { closePages, openPages } from '../pages.ts';

// The pages and the stubbed globals belong to one test, so they are put away before the next one
// opens its own.
afterEach(closePages);

/**
 * One row of a sales list for customer A, the party that open() shows. Overrides are spread last,
 * so a test can replace a single field, such as the owner or the type of the total.
 */
const sale = (id: string, more = {}) => ({
  id,
  customer_id: 'A',
  sale_date: '2026-03-10',
  invoice_no: `INV-${id}`,
  total_exact: '10.00',
  currency: 'PKR',
  ...more,
});
/**
 * A draft by default, without any paid or due amount; a test that needs an issued invoice has to
 * add those fields along with the status.
 */
const invoice = (more = {}) => ({
  id: 'I',
  party_id: 'A',
  invoice_number: 'SINV-1',
  issue_date: '2026-03-10',
  currency: 'PKR',
  status: 'draft',
  total_exact: '10.00',
  lines: [{ description: 'Repair', quantity: '1.0', unit_price_exact: '10.00', amount_exact: '10.00' }],
  ...more,
});

async function open(answers: Readonly<Record<string, unknown>>) {
  // Answers are looked up at the time of each request, so a test may change them after the page is
  // open. A path without an answer gets an empty, complete first page instead of a failure.
  const get = vi.fn(async (path: string) => answers[path] ?? { page: 1, has_more: false, rows: [] });
  const sections = [installDailyControls, installDailyGuards, installCreateRights, installMessageSheet];
  const party = [installPartyBalances, installPartyWork, installPartyPage, installPartyPapers, installPartyDocuments];
  const later: Section = () => ({ pendingCount: () => 0, openForm() {}, gstUI() {}, buildHub() {} });
  const pages = openPages({ more: [...sections, ...party, later] });
  const { shell, platform } = pages;
  Object.assign(globalThis.ZarlenUploader as object, { get });
  vi.stubGlobal('Money', moneyIn('PKR'));
  Object.assign(shell.S, { cur: 'PKR', online: true });
  shell.D.customers = [{ c: 'A', n: 'Ayesha', p: '—', uid: 'A', sy: 'x' }];
  shell.DAILY_ACTIONS_STATE['request-invoice'] = () => {};
  shell.openParty('cu:A');
  // An unknown action name does nothing because of the optional call, so a misspelt name shows up
  // only in the later expectations.
  const act = async (name: string, value: string) => {
    await shell.DAILY_ACTIONS_STATE[name]?.(value, document.body);
    await platform.settle();
  };
  const text = () => shell.$('#dailyPartyDocuments')?.textContent?.replace(/\s+/g, ' ').trim();
  return { ...pages, answers, act, text };
}

test('the page of a list that somebody reads stays through redraws, and nothing of anybody else’s is in it', async () => {
  // This object stays in the answers and is changed in place below, which changes what the next
  // request for page 2 returns.
  const second: Record<string, unknown> = { page: 2, has_more: true, rows: [sale('7')] };
  const { shell, platform, act, text } = await open({ '/customers/A/sales?page=2': second });
  await act('documents', 'sales:2');
  expect(text()).toMatch(/INV-7.*PKR 10\.00 Newer ?Older/);
  second.rows = [sale('8')];
  // Only the path with page=2 holds a sale. Had the redraw gone back to the first page, the empty
  // default answer would appear and INV-8 would not.
  shell.bookChanged();
  await platform.settle();
  expect(text()).toContain('INV-8');

  // Without a connection the redraw has to keep the rows it already has.
  shell.S.online = false;
  shell.bookChanged();
  await platform.settle();
  expect(text()).toContain('INV-8');
  shell.S.online = true;
  for (const [wrong, refusal] of [
    [{ rows: [sale('8'), sale('9', { customer_id: 'B' })] }, 'A sale belongs to another customer'],
    [{ page: 1 }, 'Incomplete page from the server'],
    [{ rows: [sale('8', { total_exact: 10 })] }, 'Exact document amount is unavailable'],
  ] as const) {
    // The shallow copy is enough to undo each case, since every wrong field replaces a whole value
    // that the copy still holds.
    const right = { ...second };
    Object.assign(second, wrong);
    await act('documents', 'sales:2');
    // The whole text is compared, so the valid sale 8 beside the foreign sale 9 must not be shown
    // either: one bad row refuses the entire page.
    expect(text()).toBe(`Could not load sales: ${refusal}Retry`);
    Object.assign(second, right);
  }
  // The answer for page 2 is right again by now, so the old error still standing shows that asking
  // a customer for purchases neither switched nor reloaded the list.
  await act('documents', 'purchases');
  expect(text()).toContain('Could not load sales');
});

test('nobody is asked to pay a draft, nor what is paid', async () => {
  const answers: Record<string, unknown> = {};
  const { act, text } = await open(answers);
  const owed = (due: string) => invoice({ status: 'sent', amount_paid_exact: '0.00', amount_due_exact: due });
  const asks = async (answer: unknown) => {
    answers['/invoices/I'] = answer;
    await act('document-detail', 'I');
    await expect.poll(text).toContain('Invoice SINV-1');
    return text()?.includes('Request payment');
  };
  // The three run one after another, because they share the same answer path: a draft is not asked
  // for, 10.00 due is, and 0.00 due is not.
  expect([await asks(invoice()), await asks(owed('10.00')), await asks(owed('0.00'))]).toEqual([false, true, false]);
  answers['/invoices/I'] = invoice({ currency: 'USD' });
  await act('document-detail', 'I');
  await expect.poll(text).toContain('Document identity or currency does not match this party');
});
