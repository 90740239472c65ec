/*
 * Follows a record from the shell's lists to the server and back: what is held back and why, the
 * order and ids of the operations, when they go up, and what an answer changes in the record. A
 * test that uploads fills shell.D, scripts a reply for the push path and starts a run by hand or
 * through queue and the fake clock. It then looks at the requests that the network kept and at the
 * marks on the records. The tests share one variable, sender, which is replaced before each of
 * them, so a test sets up its own lists and replies.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { SyncOperation } from '../../../../packages/sync/wire.ts';
import { isOnServer } from '../../../../public/shared/on-server.ts';
import type { DocumentLine, SalesInvoice, ShellBook, StockItem } from '../../../../public/shared/shell-records.ts';
import type { FakeRequest } from '../../../fakes/network.ts';
import { heldAnswer } from '../../../services/session/uploader/page.ts';
import { openSender, type Sender } from '../sender.ts';

let sender: Sender;

beforeEach(async () => {
  sender = await openSender();
});
afterEach(() => void vi.unstubAllGlobals());

/**
 * Both the item and its opening stock are marked as known to the server, so rice adds nothing to
 * what waits, and a case can sell it without getting a reason for the item itself.
 */
const rice: StockItem = { c: 'RICE', n: 'Rice', uid: 'rice', sy: 'known', so: 'known' };
const bag: DocumentLine = { c: 'RICE', q: '2', r: '150' };
const ali = { c: 'CUST-001', n: 'Ali', uid: 'ali', sy: 'known' };

const operationsOf = ({ body }: FakeRequest) => (body as { operations: SyncOperation[] }).operations;
/**
 * Gives each operation of a push the same outcome under its own op_id. It is built from the
 * request because the ids aren't known beforehand.
 */
const answerAll = (status: string, reason?: string) => (request: FakeRequest) => ({
  body: { results: operationsOf(request).map(({ op_id }) => ({ op_id, status, reason })) },
});
/**
 * An upload also calls the handshake, so a count of all requests would be too high.
 */
const pushes = ({ network }: Sender) => network.requests.filter(({ path }) => path === '/api/sync/push');

describe('a record is held back, with what to mend,', () => {
  const noCost = 'no unit cost recorded for Salt — set it under + > Value stock, then sync again';
  // Five in stock and no cost: the opening stock can't be valued, which holds back salt itself and
  // the documents that take from it.
  const salt: StockItem = { c: 'SALT', n: 'Salt', sy: 'known', oq: 5, k: '' };
  const nobody = (name: string) => `no single party matches "${name}" (missing, or more than one has that name)`;

  // The reasons are listed in the order in which they come out, which isn't the order of entry: a
  // return stands before a bill although the case names the bill first.
  test.each<[string, Partial<ShellBook>, string[]]>([
    [
      'when it has only a total',
      {
        invoices: [{ no: 'I' }],
        bills: [{ no: 'B', ln: [] }],
        returns: [{ no: 'R' }],
      },
      [
        'this invoice records a total, not the goods sold',
        'R records no returned goods — add the lines and sync again',
        'this bill records a total, not the goods received',
      ],
    ],
    [
      'when a quantity can’t be read',
      {
        invoices: [{ no: 'I', ln: [{ ...bag, q: 'two' }] }],
        gdns: [{ no: 'G', ic: 'RICE', q: null }],
      },
      [
        'I has a quantity that is not a number ("two" on RICE) — correct the line and sync again',
        'G has a quantity that is not a number (null) — correct it before syncing',
      ],
    ],
    [
      'when its item is gone',
      {
        bills: [{ no: 'B', ln: [{ ...bag, c: 'TEA' }] }],
        returns: [{ no: 'R', ln: [{ ...bag, c: 'TEA' }] }],
        gdns: [{ no: 'G', q: 1 }],
      },
      [
        'an item on R is no longer in the item list',
        'an item on B is no longer in the item list',
        'G names an item that is no longer in the item list',
      ],
    ],
    [
      'when the stock that it draws on can’t go up; purchases and returns bring it',
      {
        items: [salt],
        invoices: [{ no: 'I', ln: [{ ...bag, c: 'SALT' }] }],
        returns: [{ no: 'R', ln: [{ ...bag, c: 'SALT' }] }],
        bills: [{ no: 'B', ln: [{ ...bag, c: 'SALT' }] }],
        gdns: [{ no: 'G', ic: 'SALT', q: 1 }],
      },
      [noCost, `I waits on Salt — ${noCost}`, `G waits on Salt — ${noCost}`],
    ],
    [
      'when its party isn’t certain: a debt must not go up without its debtor',
      {
        customers: [ali, { ...ali, c: 'CUST-002', uid: 'ali-2' }],
        invoices: [
          { no: 'I', cust: 'CUST-009', ln: [bag] },
          { no: 'Walk-in', party: 'Walk-in', ln: [bag] },
          { no: 'By id', cust: 'ali-2', ln: [bag] },
        ],
        payments: [{ no: 'P', dir: 1, party: 'Ali', amt: 1 }],
        bills: [{ no: 'B', party: 'Ravi', ln: [bag] }],
      },
      [nobody('CUST-009'), nobody('Ravi'), nobody('Ali')],
    ],
    [
      'when an amount can’t be read, and only then',
      {
        invoices: [{ no: 'I', ln: [{ ...bag, r: '12,50' }] }],
        employees: [{ c: 'E', n: 'Bilal', b: 'much' }],
      },
      [
        'I has an amount that is not a number ("12,50") — correct it and sync again',
        'Bilal has an amount that is not a number ("much") — correct it and sync again',
      ],
    ],
    [
      'when an asset never wears out',
      { assets: [{ c: 'A', n: 'Scale', life: '' }] },
      ['Scale has no useful life yet — open it and set one, then sync again'],
    ],
    [
      'when its period is closed, unless it posts nothing there',
      {
        periods: [{ n: 'February', from: '2026-02-01', to: '2026-02-28', st: 'closed' }],
        invoices: [{ no: 'I', dt: '2026-02-28', ln: [bag] }],
        assets: [
          { c: 'A', n: 'Scale' },
          { c: 'B', n: 'Van', life: 5, dt: '2026-02-28' },
        ],
        employees: [{ c: 'E', n: 'Bilal', dt: '2026-02-28' }],
      },
      [
        'Scale has no useful life yet — open it and set one, then sync again',
        'dated 2026-02-28, which falls in February — the books were closed for that period on the server. Reopen it there, or re-date this document, then upload again.',
      ],
    ],
  ])('%s', (_, lists, reasons) => {
    // Rice is there unless a case brings items of its own, which replace the list and don't add to
    // it.
    Object.assign(sender.shell.D, { items: [rice], ...lists });
    // The comparison is exact, so it also proves what isn't held back. The walk-in sale, the sale
    // that names its customer by uid, the bill and the return of salt, and the employee dated in
    // the closed period would each fail their case by adding a reason.
    expect(sender.why()).toEqual(reasons);
  });
});

test('a new book has nothing to send, nor has what the server or the offline engine holds', () => {
  const { D, syncBuckets } = sender.shell;
  D.items.push(rice);
  // The first has no sy but carries v6. The second has sy but no lines, which would hold it back
  // as a mere total if it still waited.
  D.invoices.push({ no: 'I', v6: true, ln: [bag] }, { no: 'J', sy: 'known' });
  expect(syncBuckets()).toEqual({ ready: [], blocked: [], unsupported: 0 });
});

test('records go up after those that they name, under ids that stay until an edit', async () => {
  const { shell, network } = sender;
  const { D } = shell;
  // With the whole push refused, nothing is marked as sent, and the second upload has to build its
  // operations from the same records again.
  network.answer('POST /api/sync/push', { status: 400, body: { error: 'No' } });
  const tea: StockItem = { c: 'TEA', n: 'Tea', p: '10', k: '5', oq: '3' };
  // Entered as sale, item and customer, so that the expected order of party, product, opening
  // stock and sale can't come from the order of entry.
  D.invoices.push({ no: 'I', cust: 'CUST-001', rate: '12.5', ln: [{ ...bag, c: 'TEA' }] });
  D.items.push(tea);
  D.customers.push({ c: 'CUST-001', n: 'Ali', clm: null });
  await shell.uploadNow();
  const [first = []] = pushes(sender).map(operationsOf);
  expect(first.map(({ entity_type }) => entity_type)).toEqual(['party', 'product', 'opening_stock', 'sale']);
  // Takes the distinct stamps of an operation's fields, then the stamp of the operation itself,
  // one operation after the other. That they are sorted already means that no field is stamped
  // later than its operation, and that stamps don't go back from one operation to the next.
  const stamps = first.flatMap(({ hlc, payload }) => [...new Set(Object.values(payload.field_hlc ?? {})), hlc]);
  expect(stamps).toEqual([...stamps].sort());
  const [party, product, , sale] = first.map(({ payload }) => payload);
  // An explicit null for the credit limit goes up as a value with a stamp of its own, and isn't
  // left out as if nobody had touched it.
  expect(party).toMatchObject({ credit_limit_minor: null, field_hlc: { credit_limit_minor: expect.any(String) } });
  expect(product).toMatchObject({ cost_price_minor: 500, field_hlc: { cost_price_minor: expect.any(String) } });
  // A rate of 12.5 percent is 125,000 parts in a million. The sale names its customer by the id
  // that the party has in this same push, and takes its date from the fake clock, as the invoice
  // has none.
  expect(sale).toMatchObject({ customer_id: party?.id, tax_rate_ppm: 125_000, sale_date: '2026-03-10' });
  expect(sale).not.toHaveProperty('tax_minor');

  // Tea now counts as uploaded, so this is an edit of a record that the server has: the product
  // gets a new op_id, and the untouched cost has no stamp any more. The other three keep their
  // ids, by which a server can tell a repeat from a new record.
  Object.assign(tea, { sy: 'known' });
  shell.editRecord(tea, { p: 1 });
  await shell.uploadNow();
  const second = pushes(sender).map(operationsOf)[1] ?? [];
  expect(second.map(({ op_id }, at) => op_id === first[at]?.op_id)).toEqual([true, false, true, true]);
  expect(second[1]?.payload.field_hlc).not.toHaveProperty('cost_price_minor');
});

test('items whose opening stock an earlier release sent together are sent so again', async () => {
  const { shell, network } = sender;
  network.answer('POST /api/sync/push', answerAll('duplicate'));
  // A and C carry the operation and the document of the earlier attempt, with B between them.
  // Three items therefore make two operations, one with two lines and one with a single line. The
  // answer duplicate settles them as applied would: nothing is left to send.
  const opened = { sy: 'known', k: 1, oq: 1 };
  const together = { ...opened, oso_id: 'op-1', oso_doc: 'doc-1' };
  shell.D.items = [
    { ...together, c: 'A', n: 'A' },
    { ...opened, c: 'B', n: 'B' },
    { ...together, c: 'C', n: 'C' },
  ];
  expect(await shell.uploadNow()).toMatchObject({ duplicate: 2, failed: 0 });
  expect(shell.D.openingStock).toMatchObject([{ no: 'doc-1', lines: 2 }, { lines: 1 }]);
  expect(shell.syncBuckets().ready).toEqual([]);
});

test('an edit that an earlier release left waiting goes up with the next one; of a later one, only what was edited', async () => {
  const { shell, network } = sender;
  network.answer('POST /api/sync/push', answerAll('applied'));
  // Moves the value of sy to srv. The server has had this customer and a change waits, but nothing
  // on the record tells which field it was in.
  const { sy: srv, ...waiting } = ali;
  shell.D.customers = [{ ...waiting, srv, n: 'Aly', fresh: true }];
  // The first round edits just the phone, yet the name goes too, because the change that waited
  // left no note of its field. The second round sends the phone alone. The length gives the phone
  // the value 2 and then 1, so that each round has a real change to send.
  for (const fields of [['display_name', 'phone'], ['phone']]) {
    for (const customer of shell.D.customers) shell.editRecord(customer, { p: String(fields.length) });
    await shell.uploadNow();
    const [sent] = operationsOf(pushes(sender).at(-1) as FakeRequest);
    expect(Object.keys(sent?.payload.field_hlc ?? {})).toEqual(fields);
  }
});

test('a document that waits is counted wherever it stands among the thousands that the server has', () => {
  const { shell } = sender;
  const sales = (name: string, count: number, sy?: string): SalesInvoice[] =>
    Array.from({ length: count }, (_, at) => ({ no: `${name}${at}`, ln: [bag], ...(sy && { sy }) }));
  const { invoices } = shell.D;
  // Holds syncBuckets against a plain walk through the list, in the same order. An invoice that is
  // skipped, repeated or out of place shows up here even when the count happens to be right.
  const waiting = () => {
    const found = shell.syncBuckets().ready.flatMap((entry) => (entry.kind === 'sale' ? entry.e.no : []));
    expect(found).toEqual(invoices.flatMap(({ no, sy }) => (sy ? [] : no)));
    return found.length;
  };
  shell.D.items = [rice];
  invoices.push(...sales('old', 300, 'known'), ...sales('left', 1), ...sales('older', 300, 'known'));
  // Asked twice, because a second answer must not depend on what the first one left behind. The
  // invoice that waits stands at index 300, between two runs of 300 that the server has.
  expect([waiting(), waiting()]).toEqual([1, 1]);
  invoices.unshift(...sales('new', 2));
  invoices.push(...sales('last', 1));
  expect(waiting()).toBe(4);
  // Takes out 50 invoices that the server has and puts in three that wait, so the list gets
  // shorter while the count goes from 4 to 7.
  invoices.splice(100, 50, ...sales('between', 3));
  expect(waiting()).toBe(7);
  // Moves the first invoice to the end. Neither the length nor the count changes, just the order.
  for (const invoice of invoices.splice(0, 1)) invoices.push(invoice);
  expect(waiting()).toBe(7);
  // The marks are set on the invoices themselves, after which 300 known ones and a single new one
  // come in front. That new one is all that may be found.
  for (const invoice of invoices) invoice.sy = 'known';
  invoices.unshift(...sales('next', 300, 'known'), ...sales('today', 1));
  expect([waiting(), waiting()]).toEqual([1, 1]);
});

test('nothing is sent before its ids are stored', async () => {
  const { shell, book } = sender;
  shell.D.customers.push({ c: 'CUST-001', n: 'Ali' });
  // Ids that were sent but not stored would be lost with a reload, and the next upload would offer
  // the same customer under new ones. A failed save therefore ends the run with an error before
  // any push, and the customer still waits.
  book.persistAll.mockResolvedValue(false);
  await expect(shell.uploadNow()).rejects.toThrow('Could not save this batch to the device before uploading.');
  expect(pushes(sender)).toEqual([]);
  expect(shell.pendingCount()).toBe(1);
});

test('an edit made while its record goes up still has to go', async () => {
  const { shell, network } = sender;
  const customer = { c: 'CUST-001', n: 'Ali', fresh: true };
  shell.D.customers.push(customer);
  // The edit falls between the request and its answer, so what the server confirms is the old name
  // and not the new one.
  network.answer('POST /api/sync/push', (request) => {
    shell.editRecord(customer, { n: 'Aly' });
    return answerAll('applied')(request);
  });
  const run = shell.uploadNow();
  // A second call during a run gets the same promise and starts no push of its own.
  expect(shell.uploadNow()).toBe(run);
  expect(await run).toMatchObject({ applied: 1 });
  // The server has the record now, which srv tells, but fresh must stay true, or the new name
  // would not go up with the next run.
  expect(customer).toMatchObject({ fresh: true, srv: '2026-03-10T07:00:00.000Z' });
  expect(shell.pendingCount()).toBe(1);
  network.answer('POST /api/sync/push', answerAll('applied'));
  await shell.uploadNow();
  expect(customer).toMatchObject({ fresh: false, sy: '2026-03-10T07:00:00.000Z' });
});

test('what a person dropped on the server is not sent again: an edit is undone by the next pull, a new record goes', async () => {
  const { shell, network, book } = sender;
  const { D } = shell;
  const edited = { ...ali };
  shell.editRecord(edited, { n: 'Aly' });
  D.customers.push(edited, { c: 'CUST-002', n: 'Nobody' });
  // An empty so makes the opening stock wait again, beside an edit and a new customer. The 6.5 in
  // stock include the opening 5, so a drop has to leave 1.5.
  D.items.push({ ...rice, k: 1, oq: '5', s: '6.5', so: '' });
  const reply = (request: FakeRequest) =>
    operationsOf(request).map(({ op_id }) => ({ op_id, status: 'rejected', dropped: true }));
  network.answer('POST /api/sync/push', (request) => ({ body: { results: reply(request) } }));
  await shell.uploadNow();
  // The edited customer stays in the list and stops waiting, since the next pull can put the old
  // name back. The new one has to leave the list, as the server has nothing to put in its place.
  expect(D.customers).toMatchObject([{ c: 'CUST-001', fresh: false }]);
  // Another device may have brought the opening stock of the same item: the server tells how much is there.
  expect(D.items).toMatchObject([{ s: '1.5' }]);
  expect(book.refreshCounterStock).toHaveBeenCalled();
  expect(shell.pendingCount()).toBe(0);
});

test('an answer for one business changes nothing in the next, which has a run of its own', async () => {
  const { shell, network, platform } = sender;
  // Holds the answer back, so that the change of business can fall between the request and its
  // reply.
  const held = heldAnswer({ results: [] });
  network.answer('POST /api/sync/push', held.answer);
  shell.D.acctTombs = [{ c: '6050', uid: 'tea', was: { c: '6050', n: 'Tea', k: 'expense', s: '', b: 0 } }];
  const run = shell.uploadNow();
  await platform.settle();
  expect(pushes(sender)).toHaveLength(1);
  const other = { tenantId: 'other' };
  // From here on the session names another business and another generation, so the run that is
  // under way no longer belongs to the open one.
  vi.stubGlobal('ZarlenTenantSession', { context: () => other, generation: () => 9 });
  const next = shell.uploadNow();
  expect(next).not.toBe(run);
  held.release();
  // How the two runs end doesn't matter here, so a failure of either is let pass. What counts is
  // that the late answer takes nothing off the list and stores nothing.
  await Promise.allSettled([run, next]);
  expect(shell.D.acctTombs).toHaveLength(1);
  expect(sender.book.persist).not.toHaveBeenCalled();
});

describe('by itself,', () => {
  // Enters a customer and tells the shell of it, which starts the wait for an upload. The code
  // comes from the length of the list, so it stays unique as long as nothing is taken out.
  const change = () => {
    sender.shell.D.customers.push({ c: `CUST-${sender.shell.D.customers.length}`, n: 'Ali' });
    sender.shell.queue();
  };

  test('a burst of changes goes up once, 1.5 seconds after the last', async () => {
    const { platform, network, book, shell } = sender;
    network.answer('POST /api/sync/push', answerAll('applied'));
    // The last change falls at 900 ms and the loop ends at 1,000. Another 1,399 ms make 1,499
    // since that change, still too early, and one more makes the 1,500.
    for (let at = 0; at < 10; at += 1) {
      change();
      await platform.advance(100);
    }
    await platform.advance(1_399);
    expect(pushes(sender)).toHaveLength(0);
    await platform.advance(1);
    expect(pushes(sender).map((request) => operationsOf(request).length)).toEqual([10]);
    expect(book.pullInPause).toHaveBeenCalledOnce();
    expect(shell.$('#toast')?.textContent).toBe('10 records uploaded');
    // With nothing waiting, queue must leave the server alone altogether, so this counts requests
    // on any path and not just pushes.
    shell.queue();
    const before = network.requests.length;
    await platform.advance(50_000);
    expect(network.requests).toHaveLength(before);
  });

  test('while somebody sells on, sales go up together, and don’t wait for ever', async () => {
    const { platform, network, book } = sender;
    network.answer('POST /api/sync/push', answerAll('applied'));
    book.isAtWork.mockReturnValue(true);
    // Changes come 999 ms apart, so 1.5 seconds don't pass without one. The loop ends at 7,992 ms,
    // and 8 more make 8 seconds since the first change. The push comes then, 1,007 ms after the
    // last change, and takes all eight.
    for (let at = 0; at < 8; at += 1) {
      change();
      await platform.advance(999);
    }
    expect(pushes(sender)).toHaveLength(0);
    await platform.advance(8);
    expect(pushes(sender).map((request) => operationsOf(request).length)).toEqual([8]);
    change();
    book.isAtWork.mockReturnValue(false);
    await platform.advance(1_500);
    expect(pushes(sender)).toHaveLength(2);
  });

  test('a record that a document is about to name goes up at once', async () => {
    const { network, shell } = sender;
    network.answer('POST /api/sync/push', answerAll('applied'));
    change();
    const party = shell.D.customers.at(-1) ?? {};
    // The clock isn't moved, so this can't be the delayed upload at work. The same call for a
    // record that the server already has makes no second push.
    await shell.sendFirst(party);
    expect(isOnServer(party)).toBe(true);
    await shell.sendFirst(party);
    expect(pushes(sender)).toHaveLength(1);
  });

  test('who is added right after the PIN comes into the device book, though its download has yet to begin', async () => {
    const { network, shell } = sender;
    network.answer('POST /api/sync/push', answerAll('applied'));
    // Turns true when a pull starts, and until then the device database finds nothing that it is
    // asked for.
    let isThere = false;
    const startPull = async () => {
      isThere = true;
    };
    // The database begins without a pull, and the boot function puts one on this same object. An
    // upload alone isn't enough, then: sendFirst has to boot the database and start the pull as
    // well.
    const device = { db: { get: () => (isThere ? {} : undefined) }, pull: null as object | null };
    vi.stubGlobal('ZarlenDB', device);
    vi.stubGlobal('__zarlenBootCanonicalDatabase', async () => Object.assign(device, { pull: { startPull } }));
    change();
    await shell.sendFirst(shell.D.customers.at(-1) ?? {});
    expect(isThere).toBe(true);
  });

  test('a form that opens right after a customer was entered finds them on the server', async () => {
    const { network, shell } = sender;
    network.answer('POST /api/sync/push', answerAll('applied'));
    change();
    await shell.sendNewRecords();
    expect(isOnServer(shell.D.customers.at(-1))).toBe(true);
    await shell.sendNewRecords();
    expect(pushes(sender)).toHaveLength(1);
  });

  test('behind the PIN the form waits for them, however long the documents of all years take', async () => {
    const { book, network, platform, shell } = sender;
    network.answer('POST /api/sync/push', answerAll('applied'));
    change();
    book.areDocumentsComing.mockReturnValue(true);
    // One promise stands for the reading of the documents. It clears areDocumentsComing first, and
    // then the two promises built on it resolve, so nobody who waited for them finds the flag
    // still set.
    const reading = platform.timers.wait(60_000).then(() => book.areDocumentsComing.mockReturnValue(false));
    book.documentsForTap.mockReturnValue(reading.then(() => true));
    book.documentsRead.mockReturnValue(reading.then(() => {}));
    // Not awaited yet, since the reading ends when the clock is moved below and an await here
    // would hang. The customer is looked up as soon as the form's wait is over, so a wait that
    // gave up early would yield false.
    const isThere = shell.sendNewRecords().then(() => isOnServer(shell.D.customers.at(-1)));
    await platform.advance(60_000);
    expect(await isThere).toBe(true);
  });

  test('a customer whom the server doesn’t take holds up one form, and not each one after it', async () => {
    const { network, shell } = sender;
    network.answer('POST /api/sync/push', answerAll('failed', 'Busy'));
    change();
    await shell.sendNewRecords();
    // The pushes are counted here and not taken to be one, as the first form may need more than
    // one try. After this, a sale and a second form must add none.
    const before = pushes(sender).length;
    // Something is sold.
    shell.autoUpload();
    await shell.sendNewRecords();
    expect(pushes(sender)).toHaveLength(before);
  });

  test('what is written while an upload is failing follows it', async () => {
    const { platform, network, shell } = sender;
    // An empty list of results says nothing about the first customer, who therefore still waits
    // when this run is over.
    const held = heldAnswer({ results: [] });
    network.answer('POST /api/sync/push', held.answer);
    change();
    await platform.advance(1_500);
    change();
    // The second change has its own 1.5 seconds run out while the first push is still without an
    // answer.
    await platform.advance(1_500);
    // Set before the release, so that whatever is pushed once the held run ends is taken. Both
    // customers have to be gone from the list within the minute.
    network.answer('POST /api/sync/push', answerAll('applied'));
    held.release();
    await platform.advance(60_000);
    expect(shell.pendingCount()).toBe(0);
  });

  test('a server that was away for a moment has everything soon after, though the browser never lost its network', async () => {
    const { shell, platform, network } = sender;
    network.answer('POST /api/sync/push', { status: 502 });
    change();
    // The customer still waits after 20 seconds of failed answers. Nothing is entered, called or
    // announced after that, so the upload in the next 30 seconds has to come from a retry of the
    // shell's own.
    await platform.advance(20_000);
    expect(shell.pendingCount()).toBe(1);
    network.answer('POST /api/sync/push', answerAll('applied'));
    await platform.advance(30_000);
    expect(shell.pendingCount()).toBe(0);
  });

  test('what is refused isn’t sent over and over, and the person hears of it once', async () => {
    const { shell, platform, network } = sender;
    network.answer('POST /api/sync/push', answerAll('rejected', 'No'));
    // Watches the setter because the toast keeps just its latest text, which wouldn't show how
    // often the refusal was told.
    const toast = vi.spyOn(shell.$('#toast') as HTMLElement, 'textContent', 'set');
    change();
    await platform.advance(60_000);
    expect(pushes(sender)).toHaveLength(1);
    // Even an upload that a person asks for must not announce the same refusal a second time.
    await shell.uploadNow();
    const told = toast.mock.calls.filter(([text]) => text?.includes('was refused by the server: No'));
    expect(told).toHaveLength(1);
  });

  test('who has lost the right to keep the books hears that new customers no longer arrive', async () => {
    const { shell, platform, network } = sender;
    const body = { code: 'HOSTED_ACCESS_REQUIRED', error: 'Owners only' };
    // The refusal comes with the handshake and not with a push. The toast must open with the
    // changed role, and not with the error text of the server.
    network.answer('POST /api/sync/handshake', { status: 403, body });
    change();
    await platform.advance(1_500);
    expect(shell.$('#toast')?.textContent).toMatch(/^Not uploaded: your role was changed/);
  });

  test.each(['online', 'autoUp'] as const)('nothing goes up while "%s" is off', async (setting) => {
    sender.shell.S[setting] = false;
    change();
    await sender.platform.advance(60_000);
    expect(pushes(sender)).toHaveLength(0);
    // Switching uploads off doesn't switch off saving: the change is still stored on the device.
    expect(sender.book.persist).toHaveBeenCalledOnce();
  });
});

test('rates, ways of paying and amounts as the server has them', () => {
  const { ratePpm, wireMethod, extendMinor, importMoneyText } = sender.shell;
  // A percentage times 10,000, so 17 gives 170,000. What goes beyond a millionth is cut and not
  // rounded: 12.34567 gives 123,456, not 123,457. An empty value gives null, as no rate isn't a
  // rate of 0, and 1e3 is turned down although Number would read it.
  expect([17, '12.5', 0, '12.34567', ' 5 ', '-1', '', null, 'abc', '1e3'].map(ratePpm)).toEqual([
    170_000,
    125_000,
    0,
    123_456,
    50_000,
    -10_000,
    null,
    null,
    null,
    null,
  ]);
  // Capitals and a space at the end make no difference. Nothing entered means cash, and wallet,
  // which has no match of its own, becomes other.
  expect(['Bank transfer ', '', undefined, 'Cheq', 'Online', 'wallet'].map(wireMethod)).toEqual([
    'bank',
    'cash',
    'cash',
    'cheque',
    'mobile',
    'other',
  ]);
  // The product of 15,000 and 333 is 4,995,000, which is 499.5 when divided by 10,000. The half
  // goes away from zero on both sides, so a negative quantity mirrors the positive one exactly.
  expect([extendMinor(15_000n, 333n), extendMinor(-15_000n, 333n)]).toEqual([500n, -500n]);
  // Takes a number as well as a bigint, and keeps the minus sign even where the whole part is 0.
  expect([125_000, -5n].map(importMoneyText)).toEqual(['1250.00', '-0.05']);
});
