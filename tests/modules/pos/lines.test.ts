// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { offlineEngine } from '../../../packages/database/engine.ts';
import { createLines } from '../../../public/modules/pos/lines.ts';
import type { TillPage } from '../../../public/modules/pos/page.ts';
import { installLedgerSummaryContract } from '../../../public/services/ledger-summary-contract.ts';
import { createMoney } from '../../../public/shared/money.ts';

const line = (id: string) => ({ product_id: id, name: id, unit: 'pc', unit_price: '100', zero_rated: false, qty: '1' });

test('only the line that changes is drawn anew, and none keeps what was typed into it before', () => {
  vi.stubGlobal('ZarlenV6OfflineEngine', offlineEngine);
  vi.stubGlobal('Money', createMoney({ engine: () => offlineEngine, identities: () => [{ currency: 'PKR' }] }));
  installLedgerSummaryContract();
  document.body.innerHTML = '<input name="search"><div data-cart></div>';
  const page = { root: document.body, toast() {} } as unknown as TillPage;
  const lines = createLines(page, {
    hasRates: false,
    day: () => '2026-03-10',
    isOpen: () => true,
    // `lines` is not assigned yet at this point, which works because the callback runs later,
    // after a change.
    changed: () => lines.draw(),
  });
  const rows = () => [...document.querySelectorAll<HTMLElement>('.cart-row')];
  // Reads each quantity twice, from the input box and from the text after the multiplication sign,
  // so a box left behind by its line would show.
  const shown = () =>
    rows().map((row) => [
      row.querySelector('input')?.value,
      row.querySelector('[data-about]')?.textContent?.split('× ')[1],
    ]);
  lines.add(line('rice'));
  const [rice] = rows();
  lines.add(line('soap'));
  // The comparison is by identity: adding soap must leave the element of the rice line in place,
  // or focus and a half-typed quantity would be lost.
  expect(rows()[0]).toBe(rice);

  const typed = rice?.querySelector('input') as HTMLInputElement;
  typed.value = '2';
  typed.dispatchEvent(new Event('input', { bubbles: true }));
  expect(shown()).toEqual([
    ['2', '2'],
    ['1', '1'],
  ]);
  // The step goes to the line changed last, which is rice and not soap, the last one added. Rice
  // falls from 2 to 1, and the box must give up the typed 2.
  lines.stepLast(-1);
  expect(shown()).toEqual([
    ['1', '1'],
    ['1', '1'],
  ]);

  rice?.querySelector<HTMLElement>('[data-remove]')?.click();
  expect(rows().map((row) => row.dataset.line)).toEqual(['soap']);
  // `draw` follows by hand, so the check does not depend on whether `replace` redraws.
  lines.replace([]);
  lines.draw();
  expect(document.querySelector('[data-cart]')?.textContent).toContain('No items yet.');
});
