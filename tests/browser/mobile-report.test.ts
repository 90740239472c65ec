/*
 * Checks how report tables read on a phone and on a wide screen. The first test lets the kit adapt
 * raw tables and compares the text that is really rendered; the second starts from markup that is
 * already adapted, so it depends on the styles alone.
 */
import { expect } from 'vitest';
import { test } from './harness.ts';
import { openScreen } from './screen-kit.ts';

const report = `<div class="table-wrap"><table>
  <thead><tr><th colspan="4">March</th></tr><tr><td></td><th>Account</th><th>Debit</th><th>Credit</th></tr></thead>
  <tbody>
    <tr><th scope="row">02 Mar</th><td>Cash in hand</td><td class="num">12,500.00</td><td class="num">0.00</td></tr>
    <tr><td colspan="2">Carried over</td><td class="num">7.00</td><td class="num">8.00</td></tr>
  </tbody>
  <tfoot><tr><th>Total</th><td></td><td>12,507.00</td><td>8.00</td></tr></tfoot>
</table></div>
<table data-keep-table><thead><tr><th>Kept</th></tr></thead><tbody><tr><td>as it is</td></tr></tbody></table>
<table><tbody><tr><td>no headings</td></tr></tbody></table>`;

test.for([360, 1280] as const)('every figure of a report has its heading at %i px', async (width, { shop }) => {
  const page = await openScreen(shop, report, { width });
  const tables = await page.evaluate(() => {
    const view = document.getElementById('view');
    // The second pass must change nothing. If labels were added again, a cell would read "Account
    // Account Cash in hand" at 360 px.
    for (const _ of [1, 2]) if (view) kit.adaptReportTables(view);
    return [...document.querySelectorAll('table')].map((table) => table.className);
  });
  // Just the first table is adapted: the second opts out by its attribute, and the third has no
  // headings to take labels from.
  expect(tables).toEqual(['mobile-report-table', '', '']);

  const cells = await page.locator('table').first().locator('tbody :is(th, td)').allInnerTexts();
  const asRead = cells.map((text) => text.replace(/\s+/g, ' ').trim());
  // The cell that spans two columns gets no label, yet it counts as two, so 7.00 falls under
  // Debit, the third column. At 1280 px innerText leaves out labels that aren't rendered.
  expect(asRead).toEqual(
    width === 360
      ? [
          '02 Mar',
          'Account Cash in hand',
          'Debit 12,500.00',
          'Credit 0.00',
          'Carried over',
          'Debit 7.00',
          'Credit 8.00',
        ]
      : ['02 Mar', 'Cash in hand', '12,500.00', '0.00', 'Carried over', '7.00', '8.00'],
  );
  // The real heading must stay in the accessibility tree at both widths, and the labels in the
  // cells must not count as headings.
  expect(await page.getByRole('columnheader', { name: 'Debit' }).count()).toBe(1);
  expect(await page.evaluate(() => document.documentElement.scrollWidth)).toBeLessThanOrEqual(width);
});

/**
 * The value of "In" is an empty element with a space before it, so the cell has text although it
 * has no figure.
 */
const movement = `<div class="table-wrap" data-columns="5"><table class="mobile-report-table"><tbody><tr><th scope="row">2 Jan</th>
  <td class="num"><span class="report-cell-label">In</span> <bdi></bdi></td>
  <td class="num"><span class="report-cell-label">Out</span> 200.00</td><td class="sum num">8,190.00</td></tr></tbody></table></div>`;

test.for(['ltr', 'rtl'] as const)(
  'a phone leaves out a figure without a value, also %s',
  async (direction, { shop }) => {
    const page = await openScreen(shop, movement, { width: 360 });
    await page.evaluate((dir) => {
      document.documentElement.dir = dir;
    }, direction);
    expect(await page.getByText('Out').isVisible()).toBe(true);
    expect(await page.getByText('In', { exact: true }).isVisible()).toBe(false);
  },
);
