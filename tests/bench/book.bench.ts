/*
 * Measures how a book of sales behaves as it grows, first on the devices and then on the server.
 * One till sells in three portions, with a sync after each; a second, empty device downloads the
 * book after the second portion. The trial balance, single sales and openings are timed once the
 * till holds the full number, and pushes and pulls come last. The figures are collected on the
 * test's metadata.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { MAX_PULL_CHANGES } from '../../packages/sync/wire.ts';
import { test } from '../browser/harness.ts';
import { device, openShop, purchaseOf } from '../server/ledger/device.ts';
import { type Figure, median, timeOf } from './figures.ts';
import { openBook, readTrialBalance, sell, sellOneByOne, sync } from './till.ts';

const SALES = 20_000;
const TRIES = 7;
/** What a person takes for an answer at once. */
const TAP_MS = 250;

/** One business grows until it has made its sales, and is measured on the way. */
test.for([
  ['small', SALES / 10],
  ['large', SALES],
] as const)('a %s book, with %i sales', { timeout: 1_800_000 }, async ([size, sales], { shop, task }) => {
  const figures: Figure[] = [];
  // The metadata holds the same array that note fills later, so figures noted before a failing
  // step are already there.
  task.meta.figures = figures;
  // The computed key puts the value in the small or large column. The names quote the large book's
  // counts; the small one handles a tenth of them.
  const note = (figure: string, value: number, limit: number) => figures.push({ figure, [size]: value, limit });

  const { rice, sale } = await openShop(shop.owner);
  const counter = device(shop.owner);
  await counter.do(['purchase', purchaseOf(rice, '1000000')]);
  const till = await shop.open({ shell: false });
  await openBook(till);
  await sync(till);

  await sell(till, sales / 2);
  const up = await sync(till);
  note('10,000 queued operations upload, s', up.upload / 1000, 60);
  note('… longest wait of a tap during the upload, ms', up.tap, TAP_MS);

  // Each sale arrives as three changes.
  const more = Math.ceil(sales / 3);
  // For 20000 sales, 10000 are sold before this and 6667 now: 16667 sales of three changes make
  // about 50000. The sync must finish before the second device opens, or that one would find
  // fewer.
  await sell(till, more);
  await sync(till);
  const office = await shop.open({ shell: false });
  let tap = 0;
  // The time includes opening the empty book, not just the sync.
  const download = await timeOf(async () => {
    await openBook(office);
    ({ tap } = await sync(office));
  });
  await office.close();
  note('50,000 changes arrive on an empty device, s', download / 1000, 60);
  note('… longest wait of a tap then, ms', tap, TAP_MS);

  // The remaining 3333 bring the large book to its 20000 sales.
  await sell(till, sales / 2 - more);
  await sync(till);
  note('Trial balance on the device, ms', median(await readTrialBalance(till, TRIES)), 150);
  const { post, save, image } = await sellOneByOne(till, TRIES);
  note('One more sale is committed on the device, ms', median(post), 20);
  note('The save after it, as a multiple of writing the bare image', median(save) / median(image), 1.3);
  const openings: number[] = [];
  for (let at = 0; at < 3; at += 1) {
    await till.reload();
    openings.push(await openBook(till));
  }
  note('The book opens on the device, s', median(openings) / 1000, 2);
  await till.close();

  const pushes: number[] = [];
  const pulls: number[] = [];
  for (let at = 0; at < TRIES; at += 1) {
    const batch = Array.from({ length: 200 }, () => ['sale', sale('1')] as const);
    const push = await timeOf(() => counter.do(...batch));
    pushes.push(push);
    // After a long request the server has the business wait as long again, for the sake of others.
    await wait(push);
    // Each pull starts one full page after the last, so no two tries ask for the same range.
    const since = at * MAX_PULL_CHANGES;
    pulls.push(await timeOf(() => shop.owner.get(`/sync/pull?since=${since}&limit=${MAX_PULL_CHANGES}`)));
  }
  note('The server posts a push of 200 sales, ms', median(pushes), 500);
  note('The server answers a pull of 500 changes, ms', median(pulls), 50);
});
