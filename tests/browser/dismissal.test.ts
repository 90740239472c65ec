/*
 * Checks how sheets, dialogs, the side menu and unsaved drafts behave when somebody presses Back,
 * Forward or Escape, swipes, or goes to another screen. The tests run on SHELL, a small page that
 * openShell loads and install wires up with the dismissal service and a simple router. A test acts
 * as a person would and then compares the shown screen, the address and the open layers as where
 * reports them, or the buttons of the question as answers reads them. Browser history is the state
 * they share, so most tests end by counting Back steps to Home.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { addUnits, openBarePage } from './bare-page.ts';
import { type Shop, test, type View } from './harness.ts';

/**
 * Steps through the history finish some time after the call that asked for them, so the page gets
 * a moment before it is read.
 */
const settled = (page: Page) => page.waitForTimeout(80);
/**
 * Layers are listed in the order of the document, not in the order they are stacked or were
 * opened. A layer without an id goes by its class.
 */
const where = async (page: Page) => {
  await settled(page);
  return page.evaluate(() => ({
    page: document.querySelector('.page.on')?.id,
    address: location.hash,
    open: [
      ...document.querySelectorAll('.sheetwrap.on, .overlay:not([data-dialog-closed]), #side.on, dialog[open]'),
    ].map((layer) => layer.id || layer.className),
  }));
};

async function back(page: Page) {
  // Waiting for commit only is enough, because these steps change the hash within one document;
  // where then lets the page settle.
  await page.goBack({ waitUntil: 'commit' });
  return where(page);
}

async function forward(page: Page) {
  await page.goForward({ waitUntil: 'commit' });
  return where(page);
}

/**
 * With an empty open list, a comparison with one of these also fails if any sheet, menu or
 * question is still there.
 */
const HOME = { page: 'home', address: '#home', open: [] };
const SALES = { page: 'sales', address: '#sales', open: [] };
const BILLS = { page: 'bills', address: '#bills', open: [] };

test('Back closes what is open, then leaves the screen; Forward brings no closed sheet back', async ({ shop }) => {
  const page = await openShell(shop);
  await page.click('[data-go=sales]');
  await page.click('#create');
  // An open sheet takes a history step of its own under the same address: the first Back uses it
  // up and the second leaves Sales.
  expect(await where(page)).toEqual({ ...SALES, open: ['chooser'] });
  expect(await back(page)).toEqual(SALES);
  expect(await back(page)).toEqual(HOME);
  expect(await forward(page)).toEqual(SALES);
  expect(await back(page)).toEqual(HOME);
});

test('a sheet that was closed in another way leaves no step behind', async ({ shop }) => {
  const page = await openShell(shop);
  await page.click('[data-go=sales]');
  // Had any of the three rounds left its step in the history, the single Back below would stop at
  // Sales instead of reaching Home.
  for (let times = 0; times < 3; times++) {
    await page.click('#create');
    await page.click('#chooser button[data-close]');
    expect(await where(page)).toEqual(SALES);
  }
  expect(await back(page)).toEqual(HOME);
  expect(await forward(page)).toEqual(SALES);
  // Whether or not the browser finds anything ahead, Sales must stay without a sheet. The catch
  // keeps a refused step from ending the test.
  await page.goForward({ waitUntil: 'commit' }).catch(() => null);
  expect(await where(page)).toEqual(SALES);
  expect(await back(page)).toEqual(HOME);
});

test('whoever goes on from an open sheet comes back in one step', async ({ shop }) => {
  const page = await openShell(shop);
  await page.click('[data-go=sales]');
  await page.click('#create');
  // The sheet's step must not remain between Sales and Bills, so the history has to read Home,
  // Sales, Bills in both directions.
  await page.click('#chooser [data-go=bills]');
  expect(await where(page)).toEqual(BILLS);
  expect(await back(page)).toEqual(SALES);
  expect(await back(page)).toEqual(HOME);
  expect(await forward(page)).toEqual(SALES);
  expect(await forward(page)).toEqual(BILLS);
});

test.for([
  ['at once', 0],
  ['while the step back is on its way', 1],
] as const)('a screen that sets the address %s after closing a dialog gets there', async ([, ticks], { shop }) => {
  const page = await openShell(shop);
  await page.click('[data-go=sales]');
  await page.click('#create');
  await settled(page);
  // With 0 the address changes in the same turn as the closing; with 1 a timer lets the service
  // react first. In both cases the step back that removes the sheet's entry must not undo the move
  // to Bills.
  await page.evaluate(async (wait) => {
    document.getElementById('chooser')?.classList.remove('on');
    if (wait) await new Promise((resolve) => setTimeout(resolve));
    location.hash = '#bills';
  }, ticks);
  expect(await where(page)).toEqual(BILLS);
  await back(page);
  expect(await where(page)).toEqual(SALES);
  expect(await back(page)).toEqual(HOME);
});

test('where the browser is slow to take a closed sheet out of the history, what follows holds', async ({ shop }) => {
  const page = await openShell(shop);
  await page.click('[data-go=sales]');
  const openOnSlowDevice = async () => {
    await page.click('#create');
    await settled(page);
    await page.evaluate(() => {
      // Bound, because the native method fails when it is called without its history object.
      const back = history.back.bind(history);
      history.back = () => {
        setTimeout(back, 2500);
        Reflect.deleteProperty(history, 'back');
      };
    });
  };
  await openOnSlowDevice();
  await page.click('#chooser button[data-close]');
  // The held-back step is due 2,500 ms after the closing, so the sheet opens again with about 300
  // ms to go. The next wait lasts well beyond it, and the new sheet must neither be closed by it
  // nor lose its own step.
  await page.waitForTimeout(2200);
  await page.click('#create');
  await page.waitForTimeout(2800);
  expect(await where(page)).toEqual({ ...SALES, open: ['chooser'] });
  expect(await back(page)).toEqual(SALES);

  await openOnSlowDevice();
  await page.click('#chooser [data-go=bills]');
  // Long enough for a step delayed by 2,500 ms to arrive, which must not carry the person away
  // from Bills.
  await page.waitForTimeout(2800);
  expect(await where(page)).toEqual(BILLS);
  expect(await back(page)).toEqual(SALES);
  expect(await back(page)).toEqual(HOME);
});

test('a page that was loaded again with a sheet open needs no second Back', async ({ shop }) => {
  const page = await openShell(shop);
  await page.click('[data-go=sales]');
  await page.click('#create');
  await settled(page);
  await page.reload();
  // Loading again wipes the globals of the page but keeps its history. The units have to come back
  // before install, which calls them at once.
  await addUnits(page);
  await install(page);
  expect(await where(page)).toEqual(SALES);
  expect(await back(page)).toEqual(HOME);
});

test('the highest layer goes first, by whatever the person does', async ({ shop }) => {
  const page = await openShell(shop, { width: 360 });
  // The sheet begins 300 px from the top, so a click at y = 5 lands on its backdrop. A swipe of 64
  // px is just long enough, as the next test shows that 63 is not.
  const ways: Record<string, () => Promise<unknown>> = {
    escape: () => page.keyboard.press('Escape'),
    back: () => page.goBack({ waitUntil: 'commit' }),
    beside: () => page.mouse.click(180, 5),
    swipe: () => drag(page, 0, 64),
  };
  for (const [name, close] of Object.entries(ways)) {
    await page.evaluate(() => {
      document.getElementById('side')?.classList.add('on');
      document.getElementById('chooser')?.classList.add('on');
    });
    expect((await where(page)).open, name).toEqual(['side', 'chooser']);
    await close();
    expect((await where(page)).open, name).toEqual(['side']);
    await page.keyboard.press('Escape');
    expect((await where(page)).open, name).toEqual([]);
  }

  // The chooser gets its class last and yet closes last, so the time of opening does not decide.
  // The native dialog goes first, then Second, First and the chooser.
  await page.evaluate(() => {
    for (const name of ['First', 'Second']) units.createModal(`<h2>${name}</h2>`).el.id = name;
    document.body.append(Object.assign(document.createElement('dialog'), { id: 'native' }));
    document.querySelector<HTMLDialogElement>('#native')?.showModal();
    document.getElementById('chooser')?.classList.add('on');
  });
  for (const open of [['chooser', 'First', 'Second'], ['chooser', 'First'], ['chooser'], []]) {
    await page.keyboard.press('Escape');
    expect((await where(page)).open).toEqual(open);
  }
});

test('a short or slanting swipe, text marked past the edge and the sheets that must be answered close nothing', async ({
  shop,
}) => {
  const page = await openShell(shop, { width: 360 });
  await page.click('#create');
  // The first swipe is one pixel too short. The second is long enough but strays 48 px sideways
  // over its 90 px down.
  await drag(page, 0, 63);
  await drag(page, 48, 90);
  const text = await page.locator('#chooser h4').boundingBox();
  if (!text) throw new Error('The sheet was not drawn');
  // Pressed on the heading and let go over the backdrop, as when text is marked past the edge.
  // That must not count as a click beside the sheet.
  await page.mouse.move(text.x + 3, text.y + 3);
  await page.mouse.down();
  await page.mouse.move(180, 5);
  await page.mouse.up();
  expect((await where(page)).open).toEqual(['chooser']);
  await page.keyboard.press('Escape');

  // Neither sheet gives way to Escape, and the codes sheet is tried with Back as well. Only the
  // script takes them away, so that the next round starts with nothing open.
  for (const id of ['pinSheet', 'codesSheet']) {
    await page.evaluate((sheet) => document.getElementById(sheet)?.classList.add('on'), id);
    await page.keyboard.press('Escape');
    if (id === 'codesSheet') await back(page);
    expect((await where(page)).open).toEqual([id]);
    await page.evaluate((sheet) => document.getElementById(sheet)?.classList.remove('on'), id);
  }
});

test('a typed draft is asked about before it is left, and Back leads where it would have led', async ({ shop }) => {
  const page = await openShell(shop);
  await page.click('[data-go=sales]');
  await page.fill('#customer', 'Ayesha');
  // The address stays at Sales while the question is open, although Back had been pressed.
  const asked = { ...SALES, open: ['dismiss-guard'] };

  expect(await back(page)).toEqual(asked);
  expect(await answers(page)).toEqual(['Keep editing', 'Discard']);
  // Back on the question itself means to keep editing, just as Escape does further down; neither
  // loses the typed name.
  expect(await back(page)).toEqual(SALES);
  await page.click('[data-go=bills]');
  expect(await where(page)).toEqual(asked);
  await page.keyboard.press('Escape');
  expect(await where(page)).toEqual(SALES);
  expect(await page.inputValue('#customer')).toBe('Ayesha');

  // Discard completes the step that was held up, so it ends at Home. Forward and Back afterwards
  // show that the question left no step behind.
  await back(page);
  await page.getByRole('button', { name: 'Discard' }).click();
  expect(await where(page)).toEqual(HOME);
  expect(await forward(page)).toEqual(SALES);
  expect(await back(page)).toEqual(HOME);
});

test('a page that keeps its draft is asked about once, and again after a return', async ({ shop }) => {
  const page = await openShell(shop);
  await page.evaluate(() => {
    const sales = document.getElementById('sales');
    // With retainDraft given and canDiscard false, the question offers to leave and keep the draft
    // in place of Discard.
    if (sales) ZarlenDismissal?.register(sales, { close() {}, retainDraft: async () => {}, canDiscard: () => false });
  });
  await page.click('[data-go=sales]');
  await page.fill('#customer', 'Ayesha');
  // Forward returns to Sales with the name still in its field, so the second Back has to ask
  // again.
  for (const times of ['first', 'second']) {
    await back(page);
    expect(await answers(page), times).toEqual(['Keep editing', 'Leave and keep draft']);
    await page.getByRole('button', { name: 'Leave and keep draft' }).click();
    expect(await where(page), times).toEqual(HOME);
    expect(await forward(page), times).toEqual(SALES);
  }
});

test('only what was typed and not undone, sent or drawn anew is a draft', async ({ shop }) => {
  const page = await openShell(shop);
  await page.click('#create');
  // None of these counts as a draft: an amount taken out again, a password, and a search. The
  // first Escape empties the search field, and only the second closes the sheet.
  await page.fill('#amount', '5');
  await page.fill('#amount', '');
  await page.fill('#password', 'secret');
  await page.fill('#find', 'soap');
  await page.keyboard.press('Escape');
  expect(await page.inputValue('#find')).toBe('');
  await page.keyboard.press('Escape');
  expect(await where(page)).toEqual(HOME);

  await page.evaluate(() => {
    const sheet = document.getElementById('chooser');
    if (sheet) ZarlenDismissal?.register(sheet, { close: () => sheet.classList.remove('on') });
  });
  await page.click('#create');
  await page.fill('#amount', '5');
  await page.keyboard.press('Escape');
  expect(await answers(page)).toEqual(['Keep editing', 'Discard']);
  await page.getByRole('button', { name: 'Discard' }).click();
  expect(await where(page)).toEqual(HOME);
  // The discarded amount must not count any more, so this time Escape closes the sheet without a
  // question.
  await page.click('#create');
  await page.keyboard.press('Escape');
  expect(await where(page)).toEqual(HOME);

  await page.click('[data-go=sales]');
  // Three ways to be done with a draft: the form is reset, it is replaced by a copy, or the screen
  // is marked clean. A cloned input keeps its value, so in the second case the name is still there
  // but nobody typed it into the new field.
  for (const settle of [
    () => document.querySelector('form')?.reset(),
    () => document.querySelector('form')?.replaceWith(document.querySelector('form')?.cloneNode(true) ?? ''),
    () => ZarlenDismissal?.markClean(document.querySelector('#sales') ?? document.body),
  ]) {
    await page.fill('#customer', 'Ayesha');
    await page.evaluate(settle);
    expect(await back(page)).toEqual(HOME);
    // Back has left for Home, and the next round needs Sales on the screen to fill in the name.
    await forward(page);
  }
});

test('a write whose result is open is asked about; a refused or finished one is not', async ({ shop }) => {
  const page = await openShell(shop);
  await page.click('[data-go=sales]');
  // Starts a write that ends as the outcome says, presses Back and returns the buttons offered. An
  // empty list means that nobody was asked.
  const left = async (outcome: { status?: number; settled?: boolean } | 'done' | 'never') => {
    await page.evaluate((result) => {
      const write = () =>
        result === 'never' ? new Promise(() => {}) : result === 'done' ? Promise.resolve() : Promise.reject(result);
      // The refusal is intended, so it is swallowed here to keep it from surfacing as an unhandled
      // rejection.
      void ZarlenDismissal?.trackWrite(write).catch(() => {});
    }, outcome);
    await back(page);
    return answers(page);
  };
  const keepsRecovery = ['Keep editing', 'Leave and keep recovery'];
  // No status or a 503 leaves open whether the write went through, so recovery is offered. A 422,
  // or an error marked settled, is a definite answer and asks nothing. While a write is still
  // running, the only choice is to stay.
  for (const [outcome, expected] of [
    [{}, keepsRecovery],
    [{ status: 503 }, keepsRecovery],
    [{ status: 422 }, []],
    [{ status: 0, settled: true }, []],
    ['done', []],
    ['never', ['Keep editing']],
  ] as const) {
    expect(await left(outcome), JSON.stringify(outcome)).toEqual(expected);
    // After a question Escape stays on Sales; without one Back has already reached Home and
    // Forward must return.
    if (expected.length > 0) await page.keyboard.press('Escape');
    else await forward(page);
    // Clears the screen between the cases, so that a write with an open result does not colour the
    // next one.
    await page.evaluate(() => ZarlenDismissal?.markClean(document.querySelector('#sales') ?? document.body));
  }
});

test('what is typed while a save runs stays a draft', async ({ shop }) => {
  const page = await openShell(shop);
  await page.click('[data-go=sales]');
  await page.fill('#customer', 'Ayesha');
  await page.evaluate(() => {
    // The resolver is put on the global object so that a later evaluate can finish the save at a
    // chosen moment.
    void ZarlenDismissal?.trackWrite(() => new Promise<void>((done) => Object.assign(globalThis, { done })));
  });
  // Typed after the save began, so the save cannot cover it: once the save is done, Back must
  // still offer Discard.
  await page.fill('#customer', 'Bilal');
  await back(page);
  expect(await answers(page)).toEqual(['Keep editing']);
  await page.evaluate(() => Reflect.get(globalThis, 'done')());
  // Nobody is asked to wait for a result that is there.
  await expect.poll(() => answers(page)).toEqual([]);
  await back(page);
  expect(await answers(page)).toEqual(['Keep editing', 'Discard']);
});

test('the question outlasts neither the business nor the person', async ({ shop }) => {
  const page = await openShell(shop);
  await page.click('[data-go=sales]');
  await page.fill('#customer', 'Ayesha');
  await back(page);
  // The reset takes away both the question and the draft behind it, which is why the next Back
  // reaches Home unasked.
  await page.evaluate(() => dispatchEvent(new Event('zarlen:tenant-reset')));
  expect(await where(page)).toEqual(SALES);
  expect(await back(page)).toEqual(HOME);
});

/**
 * Reads what is there at this moment without waiting and gives an empty list when no question is
 * open. Callers let the page settle first or poll.
 */
const answers = (page: Page) => page.locator('.dismiss-actions button').allTextContents();

/**
 * x and y are distances from the grip, not places on the page. The start lies 100 px in and 5 px
 * down, within the 20 px height of the grip.
 */
async function drag(page: Page, x: number, y: number) {
  const grab = await page.locator('#chooser .grab').boundingBox();
  if (!grab) throw new Error('The sheet was not drawn');
  const start = { x: grab.x + 100, y: grab.y + 5 };
  await page.mouse.move(start.x, start.y);
  await page.mouse.down();
  await page.mouse.move(start.x + x, start.y + y);
  await page.mouse.up();
}

/**
 * A layer shows only while it has the class on, so opening and closing come down to that class.
 * The menu stands before the chooser, which fixes their order in what where reports.
 */
const SHELL = `
<style>
  .page:not(.on), .sheetwrap:not(.on), #side:not(.on) { display: none }
  .sheetwrap { position: fixed; inset: 0; z-index: 2 } .sheet { position: absolute; inset: 300px 0 0; background: white }
  .sheetbg { position: absolute; inset: 0 } .grab { height: 20px; background: grey }
</style>
<div id="zarlenRoot">
  <main id="main">
    <section class="page on" id="home"><h1>Home</h1></section>
    <section class="page" id="sales"><form><input id="customer"></form></section>
    <section class="page" id="bills"><h1>Bills</h1></section>
    <button data-go="sales">Sales</button> <button data-go="bills">Bills</button> <button id="create">Create</button>
  </main>
  <nav id="side">Menu</nav>
  <div class="sheetwrap" id="chooser"><div class="sheetbg" data-close></div><div class="sheet">
    <div class="grab"></div><h4>Create new</h4><input id="amount"><input id="password" type="password">
    <input id="find" type="search"><button data-go="bills">Bill</button><button data-close>Done</button>
  </div></div>
  <div class="sheetwrap" id="pinSheet"><div class="sheet">PIN</div></div>
  <div class="sheetwrap" id="codesSheet"><div class="sheet">Codes</div></div>
</div>
<div id="toasts"></div><div id="overlay-root"></div>`;

/** A page with sheets, a menu and three screens that navigate as the shell does, and the service that is tested. */
async function openShell(shop: Shop, view: View = {}): Promise<Page> {
  // The path comes after the spread, so a test may choose the width but starts at Home in any
  // case.
  const page = await openBarePage(shop, SHELL, { ...view, path: '#home' });
  await install(page);
  return page;
}

async function install(page: Page) {
  await page.evaluate(() => {
    // The service goes in before the router below. Listeners on one target run in the order they
    // were added, so any that it puts on the window hear of a step before the router does.
    units.installDismissal(units.browserPlatform());
    const show = (id: string) => {
      for (const screen of document.querySelectorAll('.page')) screen.classList.toggle('on', screen.id === id);
    };
    // Shows a screen. isNew is true for a click, which adds a history step, and false when the
    // browser has already moved.
    const go = (id: string, isNew: boolean) => {
      const isShown = document.querySelector('.page.on')?.id === id;
      // A true answer means that the service has taken over, so nothing may change yet; the
      // callback lets it repeat the same move later. A step to the screen already shown, as when
      // only a sheet closes, is not guarded.
      if (!isShown && ZarlenDismissal?.guardRoute(() => go(id, isNew))) return;
      for (const layer of document.querySelectorAll('.sheetwrap, #side')) layer.classList.remove('on');
      // pushState fires neither popstate nor hashchange, so the screen has to be switched by hand
      // on the next line.
      if (isNew) history.pushState({ screen: id }, '', `#${id}`);
      show(id);
    };
    Object.assign(globalThis, {
      DodevaVhellDismissal: {
        close: (sheet: Element) => sheet.classList.remove('on'),
        drawers: () => document.getElementById('side')?.classList.remove('on'),
      },
    });
    // A step between two hashes can fire both events. The second finds the screen already shown
    // and changes nothing more.
    for (const event of ['popstate', 'hashchange']) addEventListener(event, () => go(location.hash.slice(1), false));
    document.addEventListener('click', ({ target }) => {
      // Listening on the document covers the buttons inside sheets too. Nothing in install listens
      // for data-close, so closing that way is left to the service.
      const way = target instanceof Element && target.closest<HTMLElement>('[data-go]')?.dataset.go;
      if (way) go(way, true);
    });
    document.getElementById('create')?.addEventListener('click', () => {
      document.getElementById('chooser')?.classList.add('on');
    });
    // The markup starts with Home switched on. After a reload at #sales, this line is what brings
    // Sales back.
    show(location.hash.slice(1));
  });
}
