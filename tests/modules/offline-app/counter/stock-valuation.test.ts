// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { installStockValuation } from '../../../../public/modules/offline-app/counter/stock-valuation.ts';
import { send } from '../../../../public/shared/events.ts';
import { endingWith, inLines } from '../../../../server/http/json.ts';
import { openCounter } from '../counter.ts';

// Checks when the stock valuation asks the server for its figures and which answers it keeps.
// openStock installs a fake uploader that leaves its questions open, so a test decides through
// answers[n] when question n is answered and with what. worth builds such an answer, and state
// reads the outcome from STOCK_VALUATION_STATE. Time passes through platform.settle and
// platform.advance, so the order of writes, waits and answers in a test is the thing being tested.
afterEach(() => vi.unstubAllGlobals());

/** As the server writes it. */
const worth = (cost_value: string, currency = 'PKR') => {
  // One line stands for one item, its id and quantity split by a tab. The valuation keeps the line
  // whole under the id, which is why a lookup further down gives back 'item-1199\t5'.
  const items = inLines(Array.from({ length: 1200 }, (_, at) => `item-${at}\t5`));
  const totals = { cost_value, units_exact: '5', units: 9 };
  return new Blob([endingWith({ currency, totals, reconciliation: { difference: '0.00' } }, 'items', items).text]);
};

function openStock() {
  const render = vi.fn();
  vi.stubGlobal('DodevaVhellStock', { render });
  const answers: ((answer: unknown) => void)[] = [];
  vi.stubGlobal('ZarlenUploader', {
    isAuthenticated: () => true,
    get: () => new Promise((answer) => answers.push(answer)),
  });
  vi.stubGlobal('ZarlenTenantSession', { context: () => null, generation: () => 1 });
  const shell = openCounter([], [], [installStockValuation, () => ({ pendingCount: () => 0 })]);
  shell.S.online = true;
  shell.root.insertAdjacentHTML('beforeend', '<section id="p-stock" class="on"></section>');
  const state = () => [shell.STOCK_VALUATION_STATE.read?.state, shell.STOCK_VALUATION_STATE.valuation?.total];
  return { shell, answers, state, render, platform: shell.platform };
}

test('only the last word of the server counts, and a busy till asks for it at most every six seconds', async () => {
  const { shell, answers, state, render, platform } = openStock();
  const first = shell.refreshServerStockValuation();
  expect(state()).toEqual(['loading', undefined]);
  for (let sale = 0; sale < 5; sale += 1) send(platform.page, 'zarlen:server-write');
  expect(state()).toEqual(['idle', undefined]);
  answers[0]?.(worth('100.00'));
  // The 100.00 was asked for before the five writes, so it may describe stock from before them:
  // the refresh resolves to null, nothing is kept, and no second question has gone out yet.
  expect([await first, state(), answers.length]).toEqual([null, ['idle', undefined], 1]);

  // Who has just opened it doesn't wait for the sales of that moment, and from then on for each.
  await platform.settle();
  answers[1]?.(worth('90.00'));
  // It is read in turns.
  await vi.waitFor(() => expect(state()[0]).toBe('ready'));
  const { valuation } = shell.STOCK_VALUATION_STATE;
  expect([state(), valuation?.units, valuation?.items.size]).toEqual([['ready', '90.00'], '5', 1200]);
  expect(valuation?.items.get('item-1199')).toBe('item-1199\t5');
  render.mockClear();
  for (let part = 0; part < 5; part += 1) {
    send(platform.page, 'zarlen:server-write');
    await platform.advance(300);
  }
  // An upload of many parts has the list drawn once.
  expect(render).toHaveBeenCalledOnce();
  // The five parts took 5 × 300 = 1500 ms. With 4400 more it is 5900, still short of six seconds;
  // the next 200 make 6100, and the third question goes out.
  await platform.advance(4_400);
  expect(answers.length).toBe(2);
  await platform.advance(200);
  answers[2]?.(worth('80.00'));
  await vi.waitFor(() => expect(state()).toEqual(['ready', '80.00']));
  // Without a further write a whole minute brings no question, so the figures are not polled.
  await platform.advance(60_000);
  expect(answers.length).toBe(3);
});

test('figures in another currency, and those of a server that is out of reach, are not shown', async () => {
  const { shell, answers, state, platform } = openStock();
  const asked = shell.refreshServerStockValuation();
  answers[0]?.(worth('100.00', 'USD'));
  expect([await asked, state()]).toEqual([null, ['error', undefined]]);
  expect(shell.STOCK_VALUATION_STATE.read?.message).toMatch(/^Current inventory currency or valuation evidence/);

  shell.S.online = false;
  platform.page.window.dispatchEvent(new Event('offline'));
  await platform.advance(10_000);
  // Ten seconds are longer than the six-second wait, so a question that was merely put off would
  // have shown up here.
  expect([state(), answers.length]).toEqual([['offline', undefined], 1]);
  expect(await shell.refreshServerStockValuation()).toBeNull();
  expect(answers.length).toBe(1);
});
