// @vitest-environment happy-dom
import { IDBKeyRange } from 'fake-indexeddb';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { makerOf, putAhead } from '../../../../public/shared/put-off.ts';
import type { SalesInvoice, StockItem } from '../../../../public/shared/shell-records.ts';
import { karim, otherShop } from '../../../fakes/karim.ts';
import { BOOK, customers, newBrowser, openPage, openShop, type Page, PIN } from '../owner.ts';

beforeEach(newBrowser);
// Spies and stubbed globals outlast a test unless they are taken back here; an indexedDB.open that
// still throws would break the next one.
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

const opened = ({ shell }: Page) => vi.waitFor(() => expect(shell.bookIsOpen()).toBe(true));

/** A press while the last one is still at work does nothing. */
async function pressGo(page: Page) {
  // The button is disabled during the work of the last press, and a click on it then would be lost
  // without an error.
  await vi.waitFor(() => expect(page.shell.$('#pinGo')).toHaveProperty('disabled', false));
  page.press('#pinGo');
}

/**
 * This returns once the button is pressed, not once the book is open. Callers wait for opened, or
 * for the gate that they expect instead.
 */
async function unlock(page: Page, pin = PIN) {
  await vi.waitFor(() => expect(page.gate()).toBe('Enter your PIN'));
  page.type(pin);
  await pressGo(page);
}

test('a book comes back after a reload as it was left', async () => {
  const page = await openShop();
  const { D, S, SEQ, PULL_STATE } = page.shell;
  Object.assign(S, { gst: 17, theme: 'dark', serverStd: 18 });
  SEQ.inv = 1050;
  // Zero is a real position and must come back as 0, not as null, which stands for no position.
  PULL_STATE.bookCursor = 0;
  D.acctTombs = [{ c: '6000' }];
  D.journal = [{ no: 'JV-1' }];
  await page.shell.persistNow();

  const later = await page.reload();
  await later.session.activate(karim);
  await unlock(later);
  await opened(later);
  expect(customers(later)).toEqual(['Bilal']);
  expect(later.shell.D).toMatchObject({ acctTombs: [{ c: '6000' }] });
  // Not all that was set comes back: the journal is left out and the theme is 'system' again,
  // while the tax rates, the number sequence and the deleted accounts return as they were.
  expect(later.shell.D.journal).toBeUndefined();
  expect(later.shell.S).toMatchObject({ gst: 17, theme: 'system', serverStd: 18, tenant: 'Karim General Store' });
  expect(later.shell.SEQ.inv).toBe(1050);
  expect(later.shell.PULL_STATE.bookCursor).toBe(0);
});

test('a sale that stands twice in the book of a large shop is one after a reload', async () => {
  vi.stubGlobal('IDBKeyRange', IDBKeyRange);
  const page = await openShop();
  // The uid is what makes two rows one sale. The extra row below has the uid s0 of the first one
  // but another number and customer.
  const sale = (at: number, more: Partial<SalesInvoice> = {}): SalesInvoice =>
    ({ no: `INV-${at}`, uid: `s${at}`, sy: 'then', ...more }) as SalesInvoice;
  const sales = Array.from({ length: 5_000 }, (_, at) => sale(at, { cust: 'C-1' }));
  page.shell.D.invoices = [...sales, sale(0, { no: 'INV-9000', cust: 'p1' })];
  await page.shell.persistNow();

  const later = await page.reload();
  await later.session.activate(karim);
  await unlock(later);
  await opened(later);
  expect(later.shell.D.invoices).toHaveLength(5_000);
  // 5,001 rows become 5,000. The joined row has the number of the later row and the customer of
  // the earlier one.
  expect(later.shell.D.invoices[0]).toMatchObject({ no: 'INV-9000', uid: 's0', cust: 'C-1' });
});

test('who was signed in before the book opened gets today’s tax and changes into it', async () => {
  const learnServerTaxRate = vi.fn();
  const page = await (await openShop(() => ({ learnServerTaxRate }))).reload();
  await page.session.activate(karim);
  // The sign-in is noted while the book is still locked, so it is the opening that has to fetch
  // the tax rate and the changes, each of them once.
  page.shell.S.authed = true;
  await unlock(page);
  await opened(page);
  expect(learnServerTaxRate).toHaveBeenCalledOnce();
  expect(page.pull.now).toHaveBeenCalledOnce();
});

describe('a stored book outlives a page that', () => {
  /** Everything a page may do while its book isn't there. */
  async function workOn({ shell, platform }: Page) {
    // Both ways to save are tried. persist saves after a wait of 400 ms, so the clock moves on by
    // 1,000 to let such a save happen if the page were to allow it.
    shell.persist();
    expect(await shell.persistNow()).toBe(false);
    await platform.advance(1_000);
  }

  async function expectKept(page: Page) {
    // The storage has to answer again before the reload, or the check would meet the same failure
    // as the test before it.
    vi.restoreAllMocks();
    const later = await page.reload();
    await later.session.activate(karim);
    await unlock(later);
    await opened(later);
    expect(customers(later)).toEqual(['Bilal']);
  }

  test('waits for the PIN', async () => {
    const page = await (await openShop()).reload();
    await page.session.activate(karim);
    await vi.waitFor(() => expect(page.gate()).toBe('Enter your PIN'));
    expect(page.text('#pinSub')).toBe('The books for Karim General Store are locked on this device.');
    // The page holds an empty book at this point. Saving that would replace the stored one, and
    // Bilal would be missing after the PIN.
    await workOn(page);
    await unlock(page);
    await opened(page);
    expect(customers(page)).toEqual(['Bilal']);
  });

  test('gets no answer from its storage, until it answers again', async () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    const page = await (await openShop()).reload();
    // The quick copy may be missing at any time.
    page.platform.storage.local.remove(BOOK);
    await page.session.activate(karim);
    await vi.waitFor(() => expect(page.gate()).toBe('Enter your PIN'));
    // The failure starts after the PIN gate is shown. Were it there before the sign-in, the page
    // couldn't tell whether a PIN exists and wouldn't ask for one.
    const open = vi.spyOn(indexedDB, 'open').mockImplementation(() => {
      throw new Error('Internal error');
    });
    await unlock(page);
    await vi.waitFor(() => expect(page.gate()).toBe('The books cannot be opened'));
    await workOn(page);
    open.mockRestore();
    // The same button now means trying again. The PIN isn't typed a second time.
    await pressGo(page);
    await opened(page);
    expect(customers(page)).toEqual(['Bilal']);
    await vi.waitFor(() => expect(page.gate()).toBeNull());
  });

  test('gets no answer at a second try either, and offers to give it up', async () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    const page = await (await openShop()).reload();
    page.platform.storage.local.remove(BOOK);
    await page.session.activate(karim);
    await vi.waitFor(() => expect(page.gate()).toBe('Enter your PIN'));
    // Nothing was found, but one storage is named as unanswered. That is different from a shop
    // without a book, and the page must not start an empty one.
    vi.spyOn(page.vault, 'load').mockResolvedValue({
      found: false,
      payload: null,
      from: null,
      saved_at: null,
      unanswered: ['indexeddb'],
    });
    await unlock(page);
    await vi.waitFor(() => expect(page.gate()).toBe('The books cannot be opened'));
    await pressGo(page);
    // The first press after the failure is a second try, and only its failure brings the offer.
    // The book is still kept after that, because nobody has accepted.
    await vi.waitFor(() => expect(page.text('#pinSub')).toContain('to try once more'));
    await workOn(page);
    await expectKept(page);
  });

  test('has it open in another tab, until that one has closed', async () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    const first = await openShop();
    const second = openPage(first.platform.otherTab());
    await second.session.activate(karim);
    await unlock(second);
    // The second tab waits by the clock of its platform, which stands still unless it is advanced,
    // so each attempt moves it by half a second.
    await vi.waitFor(async () => {
      await second.platform.advance(500);
      expect(second.text('#pinSub')).toContain('open in another tab');
    });
    await workOn(second);
    // With the store let go by the first tab, one more press is enough to open the book here.
    first.shell.releaseBookStore();
    await pressGo(second);
    await opened(second);
    expect(customers(second)).toEqual(['Bilal']);
  });

  test('can’t tell whether there is a PIN', async () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    const page = await (await openShop()).reload();
    // Storage fails before the sign-in, so even the question whether a PIN is set has no answer.
    // The gate goes straight to the failure without asking for one.
    vi.spyOn(indexedDB, 'open').mockImplementation(() => {
      throw new Error('Internal error');
    });
    await page.session.activate(karim);
    await vi.waitFor(() => expect(page.gate()).toBe('The books cannot be opened'));
    await workOn(page);
    await expectKept(page);
  });

  test('is signed out and in again while it reads', async () => {
    const first = await (await openShop()).reload();
    const load = vi.spyOn(first.vault, 'load');
    let answer = () => {};
    // The first reading hangs until answer is called and then claims that there is no book. Later
    // readings use the real vault again.
    load.mockImplementationOnce(async () => {
      await new Promise<void>((resolve) => (answer = resolve));
      return { found: false, payload: null, from: null, saved_at: null };
    });
    await first.session.activate(karim);
    await unlock(first);
    // answer does nothing until the reading has begun and put its resolver there, so the test has
    // to wait for the call.
    await vi.waitFor(() => expect(load).toHaveBeenCalled());
    const waiting = first.shell.persistNow();
    await first.session.release();
    await first.session.activate(karim);
    // The late answer belongs to a sign-in that is over. It must not open an empty book for the
    // new one, and the save that waited for it ends with false.
    answer();
    expect(await waiting).toBe(false);
    expect(first.shell.bookIsOpen()).toBe(false);
    await workOn(first);
    await unlock(first);
    await opened(first);
    expect(customers(first)).toEqual(['Bilal']);
  });

  test('is locked while it reads', async () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    const page = await (await openShop()).reload();
    // The real load is taken out before the spy replaces it, so the mock can pass the call on once
    // it has locked the page.
    const { load } = page.vault;
    vi.spyOn(page.vault, 'load').mockImplementationOnce((key) => {
      page.lock.lock();
      return load(key);
    });
    await page.session.activate(karim);
    await unlock(page);
    // The reading itself succeeds, yet its book isn't shown: the lock came first and the PIN is
    // asked for again.
    await vi.waitFor(() => expect(page.lock.locked() && page.gate()).toBe('Enter your PIN'));
    await workOn(page);
    await unlock(page);
    await opened(page);
    expect(customers(page)).toEqual(['Bilal']);
  });

  test('doesn’t know its form', async () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    const page = await openShop();
    // Only the version differs from a good copy, so it is the version that makes the page refuse
    // it.
    await page.vault.save(BOOK, { ...page.shell.snapshot(), v: 2 });
    const older = await page.reload();
    await older.session.activate(karim);
    await unlock(older);
    await vi.waitFor(() => expect(older.gate()).toBe('This copy of the books cannot be opened'));
    await workOn(older);
    // The vault is asked directly, as this page can't open the copy. It must still hold version 2
    // with its customer after all attempts to save.
    expect(await older.vault.load(BOOK)).toMatchObject({ payload: { v: 2, data: { customers: [{ n: 'Bilal' }] } } });
  });

  test('has lost the key, until the person gives the copy up and the books are downloaded', async () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    const page = await (await openShop()).reload();
    // The books stay where they are; only the database with the lock goes. The deletion has to be
    // finished before the sign-in looks for the key.
    await new Promise((done) => {
      indexedDB.deleteDatabase('dodevav_lock').onsuccess = done;
    });
    await page.session.activate(karim);
    const isGiven = () => expect(page.gate()).toBe('This copy of the books cannot be opened');
    await vi.waitFor(isGiven);
    await workOn(page);

    // The first press finds no uploader to vouch for the person and is turned down with a reason
    // on the gate.
    await pressGo(page);
    await page.platform.settle();
    expect(page.text('#pinErr')).toContain('signed in and online');
    vi.stubGlobal('ZarlenUploader', { isRecognised: async () => true });
    // Now the person is recognised, but this press doesn't start the download yet. It takes
    // another one, and not too soon after this.
    await pressGo(page);
    await page.platform.settle();
    expect(page.pull.now).not.toHaveBeenCalled();
    // A double tap answers nothing.
    await page.platform.advance(1_000);
    // Nothing comes: the old copy stays.
    page.pull.now.mockImplementationOnce(async () => Number(await page.shell.persistNow()));
    await pressGo(page);
    await page.platform.settle();
    expect(page.text('#pinErr')).toContain('could not be downloaded');
    isGiven();
    await workOn(page);
    // BOOK_LOCKED shows that the old copy is still there under the lost key. A new book in its
    // place would load without an error.
    await expect(page.vault.load(BOOK)).rejects.toMatchObject({ code: 'BOOK_LOCKED' });

    // This time customers arrive, the position moves and the count is 1, so the old copy may be
    // replaced by what came from the server.
    page.pull.now.mockImplementation(async () => {
      page.shell.D.customers = [{ c: 'CUST-001', n: 'Bilal from the server' }];
      page.pull.position = 7;
      return 1;
    });
    await pressGo(page);
    await vi.waitFor(() => expect(page.gate()).toBeNull());
    expect(await page.vault.load(BOOK)).toMatchObject({ payload: { data: { customers: [{ c: 'CUST-001' }] } } });
  });
});

test('a business that is let go is saved with its last change and its own key, and leaves nothing behind', async () => {
  const page = await openShop();
  page.shell.D.customers.push({ c: 'CUST-002', n: 'Asma' });
  page.shell.S.gst = 5;
  // This save is merely planned, and the clock doesn't move before the switch. Asma and the tax of
  // 5 survive only if letting go of the shop saves them.
  page.shell.persist();
  await page.session.activate(otherShop);
  await opened(page);
  // The second shop starts with no customers and a tax of 18; nothing of the first may show
  // through. Its own save must leave the first shop's book alone too.
  expect(customers(page)).toEqual([]);
  expect(page.shell.S).toMatchObject({ gst: 18, tenant: 'Karim Traders' });
  expect(await page.shell.persistNow()).toBe(true);

  await page.session.activate(karim);
  await unlock(page);
  await opened(page);
  expect(customers(page)).toEqual(['Bilal', 'Asma']);
  expect(page.shell.S.gst).toBe(5);
});

test('a burst of changes is saved once, and a save that is asked for now covers it', async () => {
  const page = await openShop();
  const save = vi.spyOn(page.vault, 'save');
  page.shell.persist();
  // The wait of 400 ms starts anew with each change. The second one comes at 300, so nothing is
  // saved at 699 and one save follows at 700.
  await page.platform.advance(300);
  page.shell.persist();
  await page.platform.advance(399);
  expect(save).not.toHaveBeenCalled();
  await page.platform.advance(1);
  expect(save).toHaveBeenCalledTimes(1);
  page.shell.persist();
  // The save that is asked for takes over the planned one. Otherwise the next second would bring a
  // third call.
  expect(await page.shell.persistNow()).toBe(true);
  await page.platform.advance(1_000);
  expect(save).toHaveBeenCalledTimes(2);
});

test('what was sold is saved behind whoever sells on, for five seconds at most; what no other book has is saved at once', async () => {
  const { shell, vault, platform } = await openShop();
  const save = vi.spyOn(vault, 'save');
  // The click marks the person as busy, and the list with one row says that this change is one the
  // device has elsewhere. Both are needed for the save to be put off.
  const sell = async (ms: number) => {
    platform.page.window.dispatchEvent(new Event('click'));
    shell.persist([{}]);
    await platform.advance(ms);
  };
  for (const _ of [1, 2, 3, 4]) await sell(1_000);
  expect(save).not.toHaveBeenCalled();
  // Four sales in as many seconds leave all unsaved. The fifth wait runs to 5,500 ms after the
  // first sale, past the limit of five seconds.
  await sell(1_500);
  expect(save).toHaveBeenCalledTimes(1);
  // A change without named rows has no other copy, so it is saved within 400 ms although a sale
  // follows at once.
  shell.persist();
  await sell(400);
  expect(save).toHaveBeenCalledTimes(2);
  await sell(300);
  // After 300 ms the last sale still waits. Hiding the page saves it without any more time
  // passing, since a hidden page may not come back.
  platform.turn('hidden');
  await platform.advance(0);
  expect(save).toHaveBeenCalledTimes(3);
});

describe('in a large shop', () => {
  /** It has had its first download. */
  async function openLargeShop() {
    vi.stubGlobal('IDBKeyRange', IDBKeyRange);
    const page = await openShop();
    page.pull.position = 7;
    page.shell.D.items = Array.from({ length: 3_000 }, (_, at) => ({ c: `I-${at}`, n: 'Tea', uid: `i${at}`, s: '5' }));
    await page.shell.persistNow();
    // The spy comes after the first full save, so told starts with an empty list.
    const save = vi.spyOn(page.vault, 'save');
    const item = (at: number) => page.shell.D.items[at] as StockItem;
    return {
      ...page,
      item,
      /** How many rows each save since the last call was told of; all where nobody named any. */
      told: () => save.mock.calls.splice(0).map(([, , changed]) => changed?.size ?? 'all'),
      // Stock is read from a reloaded page, so it shows what reached the storage and not what the
      // first page still has in memory.
      async stockAfterReload(...places: number[]) {
        const later = await page.reload();
        await later.session.activate(karim);
        await unlock(later);
        await opened(later);
        return places.map((at) => later.shell.D.items[at]?.s);
      },
    };
  }

  test('rows that are named are saved alone, together with those that wait, unless something else does', async () => {
    const { shell, platform, item, told } = await openLargeShop();
    await shell.persistNow(undefined, [item(1)]);
    shell.persist([]);
    shell.persist([item(2)]);
    shell.unsavedRows().add(item(3));
    await shell.persistNow(undefined, [item(4)]);
    shell.persist([item(5)]);
    await platform.advance(400);
    // Item 1 goes alone. Then items 2 and 3, which wait, go together with item 4, while the empty
    // list adds nothing. Item 5 goes alone after its 400 ms.
    expect(told()).toEqual([1, 3, 1]);
    // A change without names waits here, so the next save has to cover all although it names a
    // row. After that a single name is enough again.
    shell.persist();
    await shell.persistNow(undefined, [item(1)]);
    await shell.persistNow(undefined, [item(1)]);
    await shell.persistNow();
    expect(told()).toEqual(['all', 1, 'all']);
  });

  test('a change that nobody named is there after a reload all the same', async () => {
    const page = await openLargeShop();
    const { shell, platform, item, told } = page;
    for (const at of [700, 2_100]) item(at).s = '4';
    // Two items have changed but one is named. The other, at 2,100, has to be found by comparing
    // the book with what is stored.
    await shell.persistNow(undefined, [item(700)]);
    expect(told()).toEqual([1]);
    await platform.advance(10_000);
    // told empties its list with each call, so an attempt that sees no save fails and the next one
    // starts afresh, until the single row of the found change appears.
    await vi.waitFor(async () => {
      await platform.advance(400);
      expect(told()).toEqual([1]);
    });
    await shell.persistNow(undefined, []);
    expect(await page.stockAfterReload(1, 700, 2_100)).toEqual(['5', '4', '4']);
  });

  test('it is there, too, where named rows wait and nobody else saves them', async () => {
    const page = await openLargeShop();
    const { shell, platform, item, told } = page;
    for (const at of [700, 2_100]) item(at).s = '4';
    await shell.persistNow(undefined, [item(1)]);
    // So does what a merge notes of documents that have reached the server.
    shell.unsavedRows().add(item(700));
    // The counts are gathered here because told forgets them. Three saves of one row are expected:
    // the named item 1, the waiting item 700 and the unnamed item 2,100.
    const saves = told();
    await vi.waitFor(async () => {
      await platform.advance(2_000);
      saves.push(...told());
      expect(saves).toEqual([1, 1, 1]);
    });
    expect(await page.stockAfterReload(700, 2_100)).toEqual(['4', '4']);
  });

  test('nor does it need a name while another one is looked for', async () => {
    const page = await openLargeShop();
    const { shell, vault, item, told } = page;
    const prepare = vi.spyOn(vault, 'prepare').mockImplementationOnce(async (...given) => {
      const isDone = await vault.prepare(...given);
      for (const at of [1, 2_100]) item(at).s = '3';
      shell.persist();
      return isDone;
    });
    item(700).s = '4';
    await shell.persistAll(() => true);
    expect(prepare).toHaveBeenCalled();
    // The comparison knew of item 700 alone. The unnamed change that came in between makes its
    // result too small, so all is saved.
    expect(told()).toEqual(['all']);
    item(1).s = '2';
    await shell.persistAll(() => true);
    // With nothing else in between, the comparison finds item 1 by itself and one row is enough.
    expect(told()).toEqual([1]);
    expect(await page.stockAfterReload(1, 700, 2_100)).toEqual(['2', '4', '3']);
  });

  test('the look for such a change begins once, however long it waits for whoever sells on', async () => {
    const { shell, vault, platform, item } = await openLargeShop();
    // The first look stays open for good. A second one, begun by a later save, would reach the
    // real method and be counted.
    const look = vi.spyOn(vault, 'isAsSaved').mockReturnValueOnce(new Promise(() => {}));
    for (const at of [1, 2, 3]) {
      await shell.persistNow(undefined, [item(at)]);
      await platform.advance(10_000);
    }
    expect(look).toHaveBeenCalledTimes(1);
  });

  test('what is saved right after the PIN reads no documents, and the book is whole wherever the page ends', async () => {
    const page = await openLargeShop();
    page.shell.D.invoices = Array.from({ length: 12_000 }, (_, at) => ({ no: `INV-${at}`, uid: `s${at}`, sy: 'then' }));
    await page.shell.persistNow();

    async function reopen(before: Page) {
      const later = await before.reload();
      await later.session.activate(karim);
      await unlock(later);
      await opened(later);
      // The list of invoices still has its maker, which means that the documents haven't been read
      // yet.
      expect(makerOf(later.shell.D, 'invoices')).toBeDefined();
      return later;
    }
    /** A till's sale comes into the lists together with the stock that it moved. */
    async function work({ shell }: Page, name: string) {
      // The stock, the invoice and the customer change before a single save, and no row is named.
      // The invoice goes ahead of a list that is still unread.
      Object.assign(shell.D.items[0] ?? {}, { s: name });
      putAhead(shell.D, 'invoices', { no: name, uid: name });
      shell.D.customers.push({ c: name, n: name });
      await shell.saySaved('Saved');
    }
    let later = await reopen(page);
    for (const name of ['4', '3']) await work(later, name);
    later.shell.D.suppliers.push({ c: 'S-1', n: 'Mill' });
    later.shell.persist();
    const save = vi.spyOn(later.vault, 'save');
    later.platform.turn('hidden');
    await vi.waitFor(() => expect(save).toHaveBeenCalled());
    // Even the full save of a page that is being hidden must not read 12,000 documents first, as
    // the page may end before that is done.
    expect(makerOf(later.shell.D, 'invoices')).toBeDefined();
    later = await reopen(later);
    await work(later, '2');
    // After a quiet minute the list has been read, so the change below is made to a real row and
    // not to a list that is put off.
    await later.platform.advance(60_000);
    expect(makerOf(later.shell.D, 'invoices')).toBeUndefined();
    Object.assign(later.shell.D.invoices[5_000] ?? {}, { st: 'void' });
    await later.shell.saySaved('Saved');

    const { D } = (await reopen(later)).shell;
    expect([D.items[0]?.s, D.customers.map(({ n }) => n)]).toEqual(['2', ['Bilal', '4', '3', '2']]);
    expect(D.suppliers).toHaveLength(1);
    expect(D.invoices.slice(0, 4).map(({ no }) => no)).toEqual(['2', '3', '4', 'INV-0']);
    // Three sales now stand before the 12,000 old ones, so place 5,000 holds INV-4997, and the
    // void mark must have stayed with it.
    expect([D.invoices.length, D.invoices[5_000]]).toMatchObject([12_003, { no: 'INV-4997', st: 'void' }]);
  });

  test('what is sold before all goods are read is saved, and the goods are whole wherever the page ends', async () => {
    let page: Page = await openLargeShop();
    page.shell.D.items = Array.from({ length: 12_000 }, (_, at) => ({ c: `I-${at}`, n: 'Tea', uid: `i${at}`, s: '5' }));
    await page.shell.persistNow();
    const isUnread = () => makerOf(page.shell.D, 'items') !== undefined;

    async function reopen() {
      // The variable itself is replaced, so isUnread and sell work on the page that was opened
      // last.
      page = await page.reload();
      await page.session.activate(karim);
      await unlock(page);
      await opened(page);
      expect(isUnread()).toBe(true);
    }
    async function sell(code: string, left: string, save: (item: StockItem) => Promise<unknown>) {
      // A single item can be had by its code while the list as a whole is unread.
      const item = page.shell.item(code) as StockItem;
      item.s = left;
      await save(item);
    }
    await reopen();
    await sell('I-1', '4', (item) => page.shell.persistNow(undefined, [item]));
    await sell('I-2', '3', () => page.shell.persistNow());
    // Neither a save with a named row nor one without any makes the page read all goods.
    expect(isUnread()).toBe(true);
    await reopen();
    await sell('I-3', '2', (item) => page.shell.persistNow(undefined, [item]));
    // Item I-1, near the start, was saved from the unread list. For the very last item the page
    // reads the whole list.
    await sell('I-11999', '1', (item) => page.shell.persistNow(undefined, [item]));
    expect(isUnread()).toBe(false);
    await reopen();
    await page.platform.advance(2_000);
    // Here nothing is sold; the goods are read in the background as time passes.
    await vi.waitFor(() => expect(isUnread()).toBe(false));
    const { items } = page.shell.D;
    // The length shows that no item is lost, and the number of different codes that none stands
    // twice after being saved ahead of the list.
    expect([items.length, new Set(items.map(({ c }) => c)).size]).toEqual([12_000, 12_000]);
    expect([0, 1, 2, 3, 4, 11_999].map((at) => items[at]?.s)).toEqual(['5', '4', '3', '2', '5', '1']);
  });

  test('after a save that failed, all is compared', async () => {
    const { shell, vault, item, told } = await openLargeShop();
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    vi.mocked(vault.save).mockRejectedValueOnce(new Error('broken'));
    expect(await shell.persistNow(undefined, [item(1)])).toBe(false);
    // The failed save leaves it open what the storage holds. Item 2 is the only one named, but
    // saving it alone would leave out item 1.
    await shell.persistNow(undefined, [item(2)]);
    expect(told()).toEqual([1, 'all']);
  });
});

test.each([
  ['all refuse', { ok: false, wrote: [] }, 'Could not save — device storage is full', false],
  ['one refuses', { ok: true, wrote: ['indexeddb'] }, '', true],
  ['nobody is asked', new Error('broken'), 'Could not save to device storage', false],
])('where %s, the person is told the truth of a save', async (_, answer, told, saved) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const page = await openShop();
  // The quick copy fails in each case that gets an answer. It is ok that decides whether the
  // person hears of it: with the book in IndexedDB, a full local storage is no loss.
  const failed = [{ name: 'localstorage' as const, ok: false as const, error: 'full' }];
  // An earlier message would otherwise still stand there and be taken for the answer to this save.
  page.shell.toast('');
  vi.spyOn(page.vault, 'save').mockImplementation(async () => {
    if (answer instanceof Error) throw answer;
    return { ...(answer as { ok: boolean; wrote: [] }), failed, saved_at: '', sealed: true };
  });
  expect(await page.shell.persistNow()).toBe(saved);
  expect(page.text('#toast')).toBe(told);
});

test('what the device book has, such as a sale, is never told as not saved', async () => {
  const { shell, vault, text } = await openShop();
  const answer = { wrote: [], failed: [], saved_at: '', sealed: true };
  const save = vi.spyOn(vault, 'save').mockResolvedValue({ ...answer, ok: false });
  // Named rows stand for what the device book has too; no list at all stands for changes that
  // exist nowhere else.
  const told = async (changed?: unknown[]) => {
    await shell.persistNow(undefined, changed);
    return text('#toast');
  };
  expect([await told([{}]), await told([{}])]).toEqual(Array(2).fill(expect.stringContaining('Make room on it soon')));
  // Once a change without another copy has failed to save, a later save of a sale must report it
  // as well, because that change is still unsaved.
  expect([await told(), await told([{}])]).toEqual(Array(2).fill('Could not save — device storage is full'));
  // One save that succeeds settles the open change, so the next failure with named rows brings the
  // milder message again.
  save.mockResolvedValueOnce({ ...answer, ok: true });
  expect([await told([]), await told([{}])][1]).toContain('Make room on it soon');
});

describe('a snapshot', () => {
  const invoice = (more: Partial<SalesInvoice>): SalesInvoice => ({ no: 'INV-1043', uid: 'U', sy: 'then', ...more });

  test.each([
    ['of another business', { tenantId: 'shop-2' }],
    ['of another version', { v: 2 }],
    ['without data', { data: null }],
  ])('%s is refused', async (_, wrong) => {
    // The data offered has no customers. Had it been applied, the one customer of the shop would
    // be gone.
    const { shell } = await openShop();
    expect(shell.applySnapshot({ ...shell.snapshot(), data: { customers: [] }, ...wrong })).toBe(false);
    expect(shell.D.customers).toHaveLength(1);
  });

  // Both rows have the uid U. They become one with the later number, and the customer is the first
  // row's where it has one, else 77. A fresh first row is kept apart, so two documents remain.
  test.each([
    [{ cust: 'CUST-001' }, ['INV-000001 for CUST-001']],
    [{}, ['INV-000001 for 77']],
    [{ fresh: true, cust: 'CUST-001' }, ['INV-1043 for CUST-001', 'INV-000001 for 77']],
  ])('makes one document of two rows, where the first has %j', async (first, expected) => {
    const { shell } = await openShop();
    const invoices = [invoice(first), invoice({ no: 'INV-000001', cust: '77' })];
    shell.applySnapshot({ ...shell.snapshot(), data: { invoices } });
    expect(shell.D.invoices.map(({ no, cust }) => `${no} for ${cust}`)).toEqual(expected);
  });

  // A position has to be a number that isn't negative. Anything else becomes null, while 0 stays
  // 0.
  test.each([
    [-1, null],
    ['12', null],
    [undefined, null],
    [0, 0],
  ])('with the position %j is at %j', async (pull_cursor, position) => {
    const { shell } = await openShop();
    shell.applySnapshot({ ...shell.snapshot(), pull_cursor });
    expect(shell.PULL_STATE.bookCursor).toBe(position);
  });

  test('of the older chart moves to the codes of today, once', async () => {
    const { shell } = await openShop();
    const accounts = [{ c: '1020', n: 'Bank', k: 'asset', s: '', b: 5 }];
    // Chart 1 has the bank at 1020, and it must be found at 1010 with its balance of 5.
    shell.applySnapshot({ ...shell.snapshot(), chart: 1, data: { accounts } });
    expect(shell.acctOf('1010')).toMatchObject({ n: 'Bank', b: 5 });
    // The snapshot taken now is of the present chart, so applying it must not move the account
    // again. The clone shares no rows with the open book.
    shell.applySnapshot(structuredClone(shell.snapshot()));
    expect(shell.acctOf('1010')).toMatchObject({ n: 'Bank', b: 5 });
  });
});

test('a rebuilt book counts, and its position with it, only once it is saved', async () => {
  const page = await openShop();
  const { shell, pull } = page;
  // The copy gets its own list of customers, so the open book keeps Bilal until the rebuilt one is
  // accepted.
  const rebuilt = { ...shell.D, customers: [{ c: 'CUST-009', n: 'Server' }] };
  // A position that is a fraction or below zero is refused before anything changes.
  for (const wrong of [1.5, -1]) expect(await shell.adoptRebuiltBook(rebuilt, wrong)).toBe(false);
  expect(customers(page)).toEqual(['Bilal']);

  shell.markCleared();
  vi.spyOn(page.vault, 'save').mockRejectedValueOnce(new Error('full'));
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  expect(await shell.adoptRebuiltBook(rebuilt, 40)).toBe(false);
  // After the failed save the position is still 0 and the mark of a deliberate clearing stands.
  // Moving on to 40 here would skip changes that no stored book has.
  expect([pull.position, shell.clearedDeliberately()]).toEqual([0, true]);
  expect(await shell.adoptRebuiltBook(rebuilt, 40)).toBe(true);
  expect([pull.position, shell.clearedDeliberately()]).toEqual([40, false]);
  // The position is stored in the same payload as the customers, so a reload can't find one
  // without the other.
  expect(await page.vault.load(BOOK)).toMatchObject({
    payload: { pull_cursor: 40, data: { customers: { length: 1 } } },
  });
});
