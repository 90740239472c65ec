// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { send } from '../../../public/shared/events.ts';
import { closePages, openPages } from './pages.ts';

/**
 * These mocks are shared by all tests below, so counts and behaviour would carry over from one
 * test to the next if they weren't reset.
 */
const renderCOA = vi.fn();
const renderTxn = vi.fn();
const renderPayroll = vi.fn();
const syncUI = vi.fn();

// `mockReset` clears the counts and also takes away a mocked implementation, so a draw that throws
// in one test doesn't throw in the next.
beforeEach(() => {
  for (const draw of [renderCOA, renderTxn, renderPayroll, syncUI]) draw.mockReset();
});
afterEach(closePages);

/** The chart of accounts is on the screen, and drawn. */
function openChart() {
  const pages = openPages({ more: [() => ({ renderCOA, renderTxn, syncUISoon: syncUI })] });
  pages.shell.go('coa');
  // Going to the chart has already drawn it. Without this reset the counts in `drawn` would start
  // at 1 for the chart.
  renderCOA.mockReset();
  const { shell, platform } = pages;
  /** How often each was drawn since. */
  const drawn = () => [renderCOA.mock.calls.length, renderTxn.mock.calls.length];
  // The draw follows the change with a delay, so await this before counting.
  const change = async () => {
    shell.bookChanged();
    await platform.settle();
  };
  return { ...pages, drawn, change };
}

test('a change draws the page on the screen, and no other before somebody opens it', async () => {
  const { shell, drawn, change } = openChart();
  await change();
  await change();
  // Two settled changes give two draws of the chart and two calls of `syncUI`, while the invoices
  // are left at 0.
  expect([drawn(), syncUI.mock.calls.length]).toEqual([[2, 0], 2]);
  shell.go('invoices');
  expect(drawn()).toEqual([2, 1]);
  shell.go('coa');
  shell.go('invoices');
  expect(drawn()).toEqual([2, 1]);
  // The invoices are on the screen now, so this change draws them (1 to 2). The chart only becomes
  // outdated and is drawn by the visit that follows (2 to 3).
  await change();
  shell.go('coa');
  expect(drawn()).toEqual([3, 2]);
});

test('what changes several times, and leads to another page, is drawn once and there', async () => {
  const { shell, platform, drawn } = openChart();
  shell.persist();
  shell.bookChanged();
  shell.go('invoices');
  shell.persist();
  await platform.settle();
  // The chart was left before its draw came, so it stays at 0. The invoices are drawn by the visit
  // and once more for the `persist` after it.
  expect(drawn()).toEqual([0, 2]);
  shell.bookChanged();
  shell.go('coa');
  await platform.settle();
  expect(drawn()).toEqual([1, 2]);
});

test('a page that could not be drawn says so, and is drawn again at the next visit', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { shell, drawn, change } = openChart();
  renderCOA.mockImplementation(() => {
    throw new Error('broken');
  });
  // The failed draw doesn't reject here: it leaves a note in the page. `renderAll` below passes
  // the same error on to its caller instead, and still calls `syncUI`.
  await change();
  const note = () => shell.$('#p-coa [data-outdated]');
  expect([drawn(), note()?.textContent]).toEqual([[1, 0], 'Could not load Chart of AccountsRetry']);
  expect(() => shell.renderAll()).toThrow('broken');
  expect(syncUI).toHaveBeenCalledTimes(2);
  shell.go('invoices');
  renderCOA.mockImplementation(() => {});
  shell.go('coa');
  // Three tries at the chart: the change, `renderAll` and this visit. The one that succeeds also
  // removes the note.
  expect([drawn(), note()]).toEqual([[3, 1], null]);
});

test('a page that needs documents which are still being read is drawn again once they are there', async () => {
  let tellRead = () => {};
  const read = new Promise<void>((resolve) => {
    tellRead = resolve;
  });
  let isComing = true;
  // Gets one entry for each draw, telling whether the page still had to wait at that moment.
  const waits: boolean[] = [];
  const { shell, platform } = openPages({
    more: [
      () => ({
        areDocumentsComing: () => isComing,
        documentsRead: () => read,
        // `shell` is assigned only after `openPages` returns. That works because this function
        // runs later, when the page is drawn.
        renderTxn: () => void waits.push(shell.awaitsDocuments('invoices')),
      }),
    ],
  });
  shell.go('invoices');
  shell.bookChanged();
  await platform.settle();
  expect(waits).toEqual([true, true]);
  // Has to be false by the time the promise brings the next draw, or the third entry would be true
  // again.
  isComing = false;
  tellRead();
  await platform.settle();
  expect(waits).toEqual([true, true, false]);
});

test('while the device book isn’t open its pages wait for it without a word', () => {
  const log = vi.spyOn(console, 'info').mockImplementation(() => {});
  const { shell, drawn } = openChart();
  // The code on the error makes the difference: the plain `broken` error above leaves a note in
  // the page, whereas this one is only logged with `console.info`.
  renderTxn.mockImplementation(() => {
    throw Object.assign(new Error('no book'), { code: 'NO_CANONICAL_BOOK' });
  });
  shell.go('invoices');
  expect([log.mock.calls, shell.$('[data-outdated]')]).toEqual([
    [['[redraw]', 'renderTxn', 'failed:', 'no book']],
    null,
  ]);
  shell.go('coa');
  shell.go('invoices');
  // A failed draw doesn't count as done, so the second visit tries again although nothing changed.
  expect(drawn()).toEqual([0, 2]);
});

test.each([
  ['a write to the server', ({ platform }) => send(platform.page, 'zarlen:server-write')],
  ['another day', ({ platform }) => platform.advance(24 * 3_600_000)],
] satisfies [string, (pages: ReturnType<typeof openChart>) => unknown][])(
  'after %s a page is drawn anew when it is next opened',
  async (_, happens) => {
    const pages = openChart();
    const { shell, drawn } = pages;
    // The invoices must have been drawn once before `before` is taken. Otherwise the later visit
    // would draw them as a first visit, and the test would prove nothing.
    shell.go('invoices');
    shell.go('coa');
    const before = drawn()[1] ?? 0;
    await happens(pages);
    shell.go('invoices');
    shell.go('coa');
    shell.go('invoices');
    expect((drawn()[1] ?? 0) - before).toBeGreaterThan(0);
  },
);

test('who goes to the till while the shell still opens has it drawn once', async () => {
  const posAll = vi.fn();
  const { shell, platform } = openPages({ more: [() => ({ posAll })] });
  shell.$('#dodevaVhell')?.classList.add('entering');
  shell.go('pos');
  shell.$('#dodevaVhell')?.classList.remove('entering');
  shell.drawEntered();
  shell.drawAfterPaint('pos');
  await platform.advance(2_000);
  expect(posAll).toHaveBeenCalledOnce();
  // Unlike the invoices in the first test, the till is drawn at a new visit even though nothing
  // changed.
  shell.go('pos');
  await platform.advance(2_000);
  expect(posAll).toHaveBeenCalledTimes(2);
});

test('who stays on a page past midnight sees the new day', async () => {
  const { shell, platform, drawn } = openChart();
  await platform.advance(23 * 3_600_000);
  const version = shell.bookVersion();
  // Taken after 23 hours, so that the next 24 hours hold exactly one midnight and the chart has to
  // gain exactly one draw. Reading the version every 7 seconds must not use up that draw.
  const before = drawn()[0] ?? 0;
  // A scan does.
  platform.timers.every(7_000, () => void shell.bookVersion());
  await platform.advance(24 * 3_600_000);
  expect([(drawn()[0] ?? 0) - before, shell.bookVersion() > version]).toEqual([1, true]);
});

test('a till that stays open past midnight asks the server again which medicines may be sold', async () => {
  const [posAll, askForGoodsSetAside] = [vi.fn(), vi.fn()];
  const { shell, platform } = openPages({ more: [() => ({ posAll, askForGoodsSetAside })] });
  shell.go('pos');
  await platform.advance(2_000);
  const [drawn, asked] = [posAll.mock.calls.length, askForGoodsSetAside.mock.calls.length];
  const since = () => [posAll.mock.calls.length - drawn, askForGoodsSetAside.mock.calls.length - asked];
  await platform.advance(24 * 3_600_000);
  expect(since()).toEqual([1, 1]);
  // With the shell locked, a second midnight passes without a draw or a question, so the totals
  // stay at 1 and 1.
  shell.$('#dodevaVhell')?.classList.add('locked');
  await platform.advance(24 * 3_600_000);
  expect(since(), 'behind the PIN').toEqual([1, 1]);
});

test('what somebody is choosing at midnight stays', async () => {
  const renderMerchantCapabilities = vi.fn();
  const { shell, platform } = openPages({ more: [() => ({ renderMerchantCapabilities })] });
  shell.go('capabilities');
  await platform.advance(24 * 3_600_000);
  expect(renderMerchantCapabilities).toHaveBeenCalledOnce();
});

test('what a page asks for at a visit is shown, however soon it comes', async () => {
  const { shell, platform } = openPages({
    more: [() => ({ renderPayroll, checkPayrollGate: () => shell.bookChanged() })],
  });
  // The gate check reports a change during the visit itself. The page is drawn for the visit and
  // again for that change, which must not get lost because a draw has just been made.
  shell.go('payroll');
  await platform.advance(20);
  expect(renderPayroll).toHaveBeenCalledTimes(2);
});

test('on a new device, what fills the dashboard waits for the till’s first goods, and no page that somebody chose', async () => {
  const [checkPayrollGate, askForDashboard, renderAttention] = [vi.fn(), vi.fn(), vi.fn()];
  const renderDashboard = () => shell.drawRest('dashboard');
  const more = [() => ({ checkPayrollGate, askForDashboard, renderAttention, renderDashboard })];
  const { shell, platform } = openPages({ more });
  // The goods come at 5,000 ms on the test's clock. Payroll is checked within the first 2,000, the
  // dashboard still waits at 4,000, and at 5,500 both of its calls have been made, once each
  // although it was asked for twice.
  const shown = platform.timers.wait(5_000);
  vi.stubGlobal('ZarlenFirstGoods', { shown: () => shown });
  shell.go('payroll');
  await platform.advance(2_000);
  expect(checkPayrollGate).toHaveBeenCalledOnce();
  shell.go('dashboard');
  shell.redrawPage('dashboard');
  await platform.advance(2_000);
  expect([askForDashboard, renderAttention].map(({ mock }) => mock.calls.length)).toEqual([0, 0]);
  await platform.advance(1_500);
  expect([askForDashboard, renderAttention].map(({ mock }) => mock.calls.length)).toEqual([1, 1]);
});

test('what changes while a page is drawn is drawn at the next visit, and not for ever', async () => {
  const { shell, platform, drawn } = openChart();
  // The draw changes the book itself. If such a change led to another draw at once, the page would
  // be drawn without end.
  renderTxn.mockImplementation(() => shell.persist());
  shell.go('invoices');
  await platform.settle();
  expect(drawn()).toEqual([0, 1]);
  shell.go('coa');
  shell.go('invoices');
  // The `persist` within the draw outdated both pages, so each visit draws once.
  expect(drawn()).toEqual([1, 2]);
});

test('who works with the keyboard stays on the row that is drawn anew', async () => {
  const { shell, change } = openChart();
  const page = shell.$('#p-coa tbody');
  renderCOA.mockImplementation(() => {
    if (page)
      page.innerHTML = '<tr><td><button data-acc="1000">Cash</button><button data-acc="1010">Bank</button></td></tr>';
  });
  // The first change puts the rows in. The second replaces both buttons with new elements, so the
  // focused one leaves the document and the focus has to move to its successor, not to the first
  // row.
  await change();
  shell.$('[data-acc="1010"]')?.focus();
  await change();
  expect(document.activeElement?.textContent).toBe('Bank');
});

test('nothing of a business stays in a page that it leaves', () => {
  const { shell, drawn } = openChart();
  shell.go('invoices');
  shell.go('dashboard');
  // The next visit would have drawn it anew.
  shell.redrawPage('invoices');
  shell.emptyPages();
  // Both opened pages are drawn although the dashboard is on the screen: the chart goes from 0 to
  // 1, the invoices from 1 to 2.
  expect(drawn()).toEqual([1, 2]);
  shell.go('coa');
  expect(drawn()).toEqual([2, 2]);
});
