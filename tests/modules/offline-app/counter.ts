/*
 * Sets up a counter page that tests can work by tapping and typing. openCounter puts fresh globals
 * in place, installs the real counter sections on a fake platform with a fixed clock, and then
 * fills the shared state with goods and tax rates before it draws the page. Sections passed in as
 * `more` are installed last, and the returned object is the shell itself with a few helpers added,
 * so a test can mix clicks with direct changes of the state.
 */
import { vi } from 'vitest';
import { offlineEngine } from '../../../packages/database/engine.ts';
import type { Section, Shell } from '../../../public/modules/offline-app/context.ts';
import { installCounterBill } from '../../../public/modules/offline-app/counter/counter-bill.ts';
import { installHeldBills } from '../../../public/modules/offline-app/counter/counter-held-bills.ts';
import { installCounterScreen } from '../../../public/modules/offline-app/counter/counter-screen.ts';
import { installCounterStock } from '../../../public/modules/offline-app/counter/counter-stock.ts';
import { installGoodsSetAside } from '../../../public/modules/offline-app/counter/goods-set-aside.ts';
import { installUnpostedUndo } from '../../../public/modules/offline-app/counter/unposted-undo.ts';
import { installRedraw } from '../../../public/modules/offline-app/redraw.ts';
import { installTaxState } from '../../../public/modules/offline-app/settings/tax-state.ts';
import { installLedgerSummaryContract } from '../../../public/services/ledger-summary-contract.ts';
import { counterPage } from '../../../public/services/shell-assets/counter-page.ts';
import { createUndoHistory } from '../../../public/services/undo-stack.ts';
import { installCalc } from '../../../public/services/values/shell-calc.ts';
import { emptyCounter } from '../../../public/shared/counter-state.ts';
import { createMoney } from '../../../public/shared/money.ts';
import type { ReviewedTaxRate, StockItem } from '../../../public/shared/shell-records.ts';
import { fakePlatform } from '../../fakes/platform.ts';
import { openShell } from './shell.ts';

/**
 * The rate is in millionths and is handed over as text: 170_000 means 17%. The start date lies
 * before the fake clock's 10 March 2026, so the rule is already in force.
 */
export const rule = (tax_code: string, rate_ppm: number, mode: ReviewedTaxRate['mode'] = 'exclusive') => ({
  tax_code,
  rate_ppm: String(rate_ppm),
  mode,
  review_required: false,
  review_state: null,
  valid_from: '2026-01-01',
  valid_to: null,
});

/** The counter of a shop with these goods; without rules it prices by the rate that is set on the device. */
export function openCounter(
  goods: readonly Partial<StockItem>[],
  rules: readonly ReviewedTaxRate[] = [],
  more: readonly Section[] = [],
) {
  // vi.unstubAllGlobals doesn't take away what was set without vi.stubGlobal, so these two names
  // are cleared by hand before the installers run.
  for (const name of ['DodevaVhellCalc', 'ZarlenLedgerSummaryContract']) Reflect.deleteProperty(globalThis, name);
  installCalc();
  installLedgerSummaryContract();
  vi.stubGlobal('ZarlenV6OfflineEngine', offlineEngine);
  const platform = fakePlatform({ now: '2026-03-10T07:00:00.000Z' });
  vi.stubGlobal('ZarlenUndo', createUndoHistory(platform));
  const sections = [
    installUnpostedUndo,
    installCounterBill,
    installCounterScreen,
    installHeldBills,
    installCounterStock,
    installGoodsSetAside,
    installTaxState,
    installRedraw,
    ({ $ }: Shell) => ({
      // These few answers replace whole sections of the shell. ratePpm does real work: 17 percent
      // becomes 170000.
      shownPage: () => ($('#p-stock.on') ? 'stock' : 'pos'),
      persist: () => {},
      isInBooks: () => true,
      isOnItsWay: () => false,
      afterNewItem: (act: (isThere: boolean) => void) => act(true),
      ratePpm: (percent: unknown) => Math.round(Number(percent) * 10_000),
    }),
    ...more,
  ];
  const shell = openShell(counterPage(), sections, platform);
  vi.stubGlobal('Money', createMoney({ engine: () => offlineEngine, identities: () => [{ currency: 'PKR' }] }));
  // The values go into the existing object, so that sections which hold it see them too.
  Object.assign(shell.COUNTER_STATE, emptyCounter());
  Object.assign(shell.S, { gst: 17, taxReviewedRates: rules });
  // The item's own fields come last and win over the defaults, so a test names just what matters
  // to it. Codes follow the position: I0, I1 and so on.
  shell.D.items = goods.map((item, at) => ({ c: `I${at}`, n: `Item ${at}`, s: '100', p: '1', t: 1, ...item }));
  shell.$('#p-pos')?.classList.add('on');
  shell.posAll();
  return Object.assign(shell, {
    said: () => shell.$('#toast')?.textContent,
    /** The bill as "code quantity". */
    bill: () => shell.COUNTER_STATE.cart.map(({ c, q }) => `${c} ${q}`),
    // An unknown code changes nothing and raises no error, because the value then lands in a
    // throwaway object.
    setStock(code: string, s: string) {
      Object.assign(shell.item(code) ?? {}, { s });
    },
    tap: (selector: string) => shell.$(selector)?.click(),
    // Unlike tap, this throws when the field isn't there. The event bubbles, so a listener further
    // up the page hears it as well.
    type(selector: string, value: string) {
      const field = shell.$<HTMLInputElement>(selector);
      if (!field) throw new Error(`There is no ${selector}`);
      field.value = value;
      field.dispatchEvent(new Event('input', { bubbles: true }));
    },
  });
}
