/*
 * Measures the frame and its styles in a real browser: position of the menu, equal looks in both
 * frames, printed sheets and width of registers. No test signs in; `openFrame` takes away the lock
 * and the sign-in screen by their classes, so the layout can be measured without data from a
 * session. The tests then put their own markup into the page and compare computed values, not
 * pictures.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { test } from './harness.ts';

/** The frame without its sign-in screen, as it looks once somebody is in. */
async function openFrame(page: Page) {
  // The classes are changed only after the sign-in form is ready, so that the start doesn't set
  // them again afterwards.
  await page.locator('#authCard:not(.restoring) #inEmail').waitFor();
  await page.evaluate(() => {
    document.querySelector('#dodevaVhell')?.classList.remove('locked');
    document.querySelector('#auth')?.classList.remove('on');
  });
}

test('up to 900 px the menu is a drawer, from the side at which reading starts', async ({ shop }) => {
  const page = await shop.open({ signedIn: false });
  await openFrame(page);
  const box = () => page.locator('#side').evaluate((side) => side.getBoundingClientRect().toJSON());
  const turn = (dir: string) => page.locator('#zarlenRoot').evaluate((root, to) => root.setAttribute('dir', to), dir);

  await page.setViewportSize({ width: 901, height: 800 });
  // At 901 px the menu stands in the page at the left edge. One pixel less and its right edge is
  // at 0, which puts all of it outside the window.
  await expect.poll(box).toMatchObject({ left: 0 });
  await page.setViewportSize({ width: 900, height: 800 });
  await expect.poll(box).toMatchObject({ right: 0 });
  await turn('rtl');
  // With reading from the right it waits on the other side: its left edge is at 900, the width of
  // the window. Once open, its right edge is at 900.
  await expect.poll(box).toMatchObject({ left: 900 });
  await page.locator('#side').evaluate((side) => side.classList.add('on'));
  await expect.poll(box).toMatchObject({ right: 900 });
});

test('a page looks the same to owners, inside the shell, as to staff, and its own sheet holds against both frames', async ({
  shop,
}) => {
  const page = await shop.open({ signedIn: false });
  await openFrame(page);
  const differences = await page.evaluate(() => {
    const markup = `
      <div class="page-head"><h1 class="page-title">Stock</h1><button class="btn btn--primary">Add</button></div>
      <div class="card"><h3>Items</h3><p class="muted">Two of them</p>
        <div class="scroll"><table class="table"><thead><tr><th>Item</th><th class="num">Value</th></tr></thead>
          <tbody><tr><td>Tea</td><td class="num"><b class="num">12.50</b></td></tr></tbody></table></div></div>
      <div class="toolbar"><div class="search"><input type="search"></div><label class="f">Name <input></label>
        <span class="chip chip--ok">Paid</span><div class="seg"><button class="seg__btn on">All</button></div></div>
      <div class="note">A note</div><div class="tabs"><button class="tab-btn on">One</button></div>`;
    // Draws the same markup at a fixed width of 700px and returns its elements in document order,
    // so that equal positions in two results are the same element.
    const draw = (place: Element | null, className: string) => {
      const body = document.createElement('div');
      body.className = className;
      body.style.width = '700px';
      body.innerHTML = markup;
      place?.append(body);
      return [...body.querySelectorAll<HTMLElement>('*')];
    };
    const sheet = document.createElement('style');
    // This plays the part of a page's own sheet. Its layer has to win over the styles of both
    // frames, though it uses plain selectors.
    sheet.textContent = '@layer page { .btn { background: rgb(1, 2, 3) } td { padding: 1px; white-space: pre } }';
    document.head.append(sheet);
    // Installing twice must report true both times and still leave a single style element, which
    // `sheets` counts.
    const installed = [ZarlenModuleStyles?.install(), ZarlenModuleStyles?.install()];
    const inside = draw(document.querySelector('#main'), 'mod-body');
    const outside = draw(document.body, '');
    const look = (element: Element) => {
      const style = getComputedStyle(element);
      // Only these properties are compared. Width and height also catch differences that come from
      // a property not listed here.
      const names = [
        'color',
        'background-color',
        'font-size',
        'font-weight',
        'text-align',
        'white-space',
        'display',
        'direction',
        'box-sizing',
        'overflow-wrap',
        'gap',
        'width',
        'height',
      ];
      const sides = ['top', 'right', 'bottom', 'left'].flatMap((side) => [
        `padding-${side}`,
        `margin-${side}`,
        `border-${side}-width`,
        `border-${side}-color`,
      ]);
      return [...names, ...sides].map((name) => `${name}: ${style.getPropertyValue(name)}`);
    };
    // Reads from the inner copy what the page's sheet has set: the background for the button and
    // the padding for the cell. Without a match it falls back to the style element, whose values
    // don't fit the expected ones.
    const own = ['.btn', 'td'].map((name) => {
      const { backgroundColor, padding } = getComputedStyle(inside.find((element) => element.matches(name)) ?? sheet);
      return name === 'td' ? padding : backgroundColor;
    });
    const found = inside.flatMap((element, at) => {
      // An element without a counterpart outside is compared with an empty list, so all its lines
      // are reported as differences.
      const expected = outside[at] ? look(outside[at]) : [];
      // Each line holds name and value, such as 'gap: 8px', so a line missing on the other side
      // means that this very property differs.
      return look(element)
        .filter((line) => !expected.includes(line))
        .map((line) => `${element.tagName}.${element.className} ${line}`);
    });
    return { installed, sheets: document.querySelectorAll('#riridarez-module-style').length, own, found };
  });
  expect(differences).toEqual({ installed: [true, true], sheets: 1, own: ['rgb(1, 2, 3)', '1px'], found: [] });
});

test('a long page prints on as many sheets as it needs, and no empty one', async ({ shop }) => {
  const page = await shop.open({ signedIn: false });
  await openFrame(page);
  await page.evaluate(() => {
    const main = document.querySelector('#main');
    // An A4 sheet is about 1123 CSS pixels high, so 1900px needs more than one sheet and fits on
    // two. A third would be an empty one.
    if (main) main.innerHTML = '<p style="height: 1900px">A long report</p>';
  });
  const paper = await page.pdf({ format: 'A4' });
  // Latin-1 turns each byte into one character, so the raw PDF can be searched as text. The word
  // boundary keeps '/Type /Pages', the page tree, out of the count.
  expect(paper.toString('latin1').match(/\/Type \/Page\b/g)).toHaveLength(2);
});

test('beside the menu of a small laptop registers show their last column, such as balances and what can be done', async ({
  shop,
}) => {
  const page = await shop.open({ signedIn: false });
  await openFrame(page);
  await page.setViewportSize({ width: 1024, height: 700 });
  const hidden = await page.evaluate(() => {
    const name = '<td><bdi>A customer with a very long name indeed &amp; Sons (Private) Limited</bdi></td>';
    const amount = '<td class="num">1,234,567.50</td>';
    // Keys are the ids of tables in the page, values are rows with long names and amounts, the
    // widest content that the columns should still hold.
    const rows = {
      ledTable: `<tr><td>29 Dec 2026</td><td>INV-000001</td><td>—</td><td>—</td>${amount}<td>—</td>${amount}</tr>
        <tr class="total"><td colspan="4">Closing balance</td>${amount}${amount}${amount}</tr>`,
      grnTable: `<tr><td>BILL-000001</td>${name}<td>29 Dec 2026</td><td class="num">50</td>${amount}<td>Posted</td></tr>`,
      prTable: `<tr><td>E1</td>${name}<td>Assistant</td>${'<td class="num">45,000.00</td>'.repeat(4)}</tr>`,
      invTable: `<tr><td>INV-000001</td>${name}<td>—</td>${amount}<td class="doc-state"><span class="pill">Posted</span>
        <span class="pill">On the server</span></td><td><button class="link">Return</button> <button class="link">Reverse</button></td></tr>`,
    };
    return Object.entries(rows).map(([id, markup]) => {
      const table = document.getElementById(id);
      // One page at a time is shown, because a table in a hidden page has no width to measure.
      for (const shown of document.querySelectorAll('.page.on')) shown.classList.remove('on');
      table?.closest('.page')?.classList.add('on');
      // The markup is parsed inside the tbody, where rows and cells are allowed; in a div they
      // would be dropped.
      table?.querySelector('tbody')?.insertAdjacentHTML('beforeend', markup);
      const frame = table?.parentElement;
      // The difference is the part of the table, in pixels, that could only be reached by
      // scrolling sideways. A missing table gives NaN instead of 0, so it can't pass for one that
      // fits.
      return frame ? frame.scrollWidth - frame.clientWidth : Number.NaN;
    });
  });
  expect(hidden).toEqual([0, 0, 0, 0]);
});
