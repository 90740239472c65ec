// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { fmt } from '../../../../public/core/fmt.ts';
import type { CanonicalReader } from '../../../../public/local/canonical-reads.ts';
import type { Section } from '../../../../public/modules/offline-app/context.ts';
import { installDailyControls } from '../../../../public/modules/offline-app/daily/daily-controls.ts';
import { installDailyGuards } from '../../../../public/modules/offline-app/daily/daily-guards.ts';
import { installMessageSheet } from '../../../../public/modules/offline-app/daily/message-sheet.ts';
import { installMessageWording } from '../../../../public/modules/offline-app/daily/message-wording.ts';
import { installPartyBalances } from '../../../../public/modules/offline-app/daily/party-balances.ts';
import { installPartyShares } from '../../../../public/modules/offline-app/daily/party-shares.ts';
import { installReminderQueue } from '../../../../public/modules/offline-app/daily/reminder-queue.ts';
import { installReminderReview } from '../../../../public/modules/offline-app/daily/reminder-review.ts';
import { installReminderSchedule } from '../../../../public/modules/offline-app/daily/reminder-schedule.ts';
import { moneyIn } from '../../../shared/money/fixture.ts';
import { closePages, openPages, WHOLE } from '../pages.ts';

afterEach(closePages);

/**
 * Builds an id in the shape of a UUID: 'a' gives aaaaaaaa-0000-4000-8000-000000000000. Letters
 * serve the customers and digits the new records, so the two can't collide.
 */
const idOf = (digit: string) => `${digit.repeat(8)}-0000-4000-8000-000000000000`;
const [AYESHA, BILAL, CHAND, DAUD] = ['a', 'b', 'c', 'd'].map(idOf) as [string, string, string, string];

/** Ayesha is late, Bilal owes what was brought forward, Chand has paid ahead of a late bill, Daud owes nothing. */
const report = () => {
  // A new report is built on each call, because tests change it in place.
  const none = { due_today: '0', upcoming: '0', no_due_date: '0', newest_due_date: null };
  const late = (customer_id: string, overdue: string) => ({
    customer_id,
    customer_name: 'As the server writes it',
    total: overdue,
    overdue,
    ...none,
    oldest_due_date: '2026-03-01',
  });
  // The figures have to agree with each other: 150 + 90 + 30 + 0 is the total of 270, 100 + 40 is
  // the overdue 140, and the remaining 130 is unclassified. A test that changes a balance changes
  // the total and the unclassified part with it.
  return {
    as_of: '2026-03-10',
    currency: 'PKR',
    total_receivable: '270.00',
    overdue: '140.00',
    ...none,
    unclassified: '130.00',
    party_balances: [
      { id: AYESHA, balance: '150.00' },
      { id: BILAL, balance: '90.00' },
      { id: CHAND, balance: '30.00' },
      { id: DAUD, balance: '0.00' },
    ],
    rows: [late(CHAND, '100.00'), late(AYESHA, '40.00')],
  };
};

/**
 * Opens the reminder pages over a small server kept in memory. The handlers read the server object
 * on each request, so a test changes what is known simply by assigning to its fields.
 */
function open() {
  const server = {
    dues: report(),
    reminders: [] as Record<string, unknown>[],
    payments: [] as object[],
    pending: 0,
    book: WHOLE,
  };
  // The draft comes first, so the status set here wins. No id is added: the one a reminder is
  // later found by has to come with the draft.
  const kept = (draft: object) => ({ ...draft, document_id: null, currency: 'PKR', status: 'scheduled' });
  // Any path that is neither about reminders nor ends in payments gets the report of dues.
  const get = vi.fn(async (path: string): Promise<unknown> => {
    if (path.startsWith('/reminders')) return { rows: server.reminders };
    return path.endsWith('/payments') ? { rows: server.payments } : server.dues;
  });
  const post = vi.fn(async (path: string, body: { items?: object[] }): Promise<unknown> => {
    // A path such as /reminders/ID/cancel splits into an empty part, the collection, the id and
    // the verb, so the id is at index 2.
    const id = path.split('/')[2];
    if (path.endsWith('/cancel')) {
      const own = server.reminders.find((one) => one.id === id);
      // The stored reminder itself is changed, so the next reading of the list shows it as
      // cancelled too.
      return Object.assign(own ?? {}, { status: 'cancelled', cancelled_at: '2026-03-10T10:00:00.000Z' });
    }
    // What is posted replaces the stored list instead of adding to it. A body with items is a
    // batch and is answered with rows; any other body is one reminder and is answered with that
    // reminder.
    server.reminders = (body.items ?? [body]).map(kept);
    return body.items ? { rows: server.reminders } : server.reminders[0];
  });
  // Ids are handed out in a fixed order, and five are enough for one test; after that the shift
  // yields nothing and the ids would repeat.
  const ids = ['1', '2', '3', '4', '5'];
  const later: Section = () => ({ pendingCount: () => server.pending, newUid: () => idOf(ids.shift() ?? '') });
  const sheets = [installDailyControls, installDailyGuards, installMessageSheet, installMessageWording];
  const reminders = [installReminderReview, installReminderSchedule, installReminderQueue, installPartyShares];
  const pages = openPages({ more: [...sheets, installPartyBalances, ...reminders, later] });
  const fetchSettings = async () => ({ payment_raast_id: '0300 1234567' });
  Object.assign(globalThis.ZarlenUploader as object, { get, post, fetchSettings });
  vi.stubGlobal('Money', moneyIn('PKR'));
  // The device's own balance is 12,345 hundredths, shown as 123.45. It differs from the server's
  // 150.00, so a message reveals which source it was written from.
  vi.stubGlobal('__ZarlenCanonicalRead', {
    available: () => true,
    snapshotStatus: () => server.book,
    partyBalance: () => 12_345,
  } satisfies Partial<CanonicalReader>);
  const { shell, platform } = pages;
  Object.assign(shell.S, { cur: 'PKR', online: true, tenant: 'Noor Store' });
  // The short key in c is what 'cu:1' refers to, while uid is the id the server's report uses.
  // Ayesha alone has a phone number.
  shell.D.customers = [
    { c: '1', n: 'Ayesha', p: '0300 7654321', uid: AYESHA, sy: 'x' },
    { c: '2', n: 'Bilal', p: '—', uid: BILAL, sy: 'x' },
    { c: '3', n: 'Chand', p: '—', uid: CHAND, sy: 'x' },
    { c: '4', n: 'Daud', p: '—', uid: DAUD, sy: 'x' },
  ];
  // Runs an action with its real button where there is one, and returns the status line. The
  // handler is called directly, so it also runs when the button is disabled, which lets a test
  // check the handler's own refusal.
  const act = async (name: string, value = '') => {
    const button = shell.$(`#dailyReminderReview [data-daily="${name}"][data-value="${value}"]`);
    // The handler's promise is not awaited; settling the platform is what lets its work finish
    // before the status is read.
    void shell.DAILY_ACTIONS_STATE[name]?.(value, button ?? document.body);
    await platform.settle();
    return shell.$('#dailyReminderReview [data-message-status]')?.textContent;
  };
  const review = async (...people: string[]) => {
    shell.dailyReminderReview(people);
    await platform.settle();
  };
  const at = (index: number, time = '2026-03-12T09:30') => {
    (shell.$(`#reminderWhen${index}`) as HTMLInputElement).value = time;
  };
  const messages = () => shell.$$<HTMLTextAreaElement>('[data-reminder-text]').map(({ value }) => value);
  // Gives undefined when there is no such button, so an expected false also proves that the button
  // exists.
  const isOff = (name: string, value = '') =>
    shell.$<HTMLButtonElement>(`#dailyReminderReview [data-daily="${name}"][data-value="${value}"]`)?.disabled;
  const text = () => shell.$('#dailyReminderReview')?.textContent?.replace(/\s+/g, ' ') ?? '';
  return { ...pages, server, get, post, act, review, at, messages, isOff, text };
}

test('everybody who owes something is asked for it, and nobody for what was paid ahead', async () => {
  const { shell, review, messages, text } = open();
  await review(AYESHA, BILAL, CHAND, DAUD);
  // Daud's balance is 0.00, so three of the four remain.
  expect(messages()).toHaveLength(3);
  // Bilal comes last although he was named second: the late customers lead in the order of the
  // report's rows, Chand and then Ayesha. The space in the Raast ID from the settings is gone in
  // the message.
  expect(messages()[2]).toBe(
    'Hello Bilal, please review your outstanding balance with Noor Store of PKR 90.00.\n\n' +
      'How to pay:\n- Raast ID: 03001234567\nAmount: PKR 90.00\n' +
      'Please put the reference on your transfer so we can match it.',
  );
  expect(text()).toContain('Customers who owe nothing, or aren’t uploaded yet, were left out');
  // Bilal has nothing overdue, so only the first two messages are switched.
  for (const select of shell.$$<HTMLSelectElement>('[data-reminder-template]').slice(0, 2)) {
    select.value = 'overdue';
    select.dispatchEvent(new Event('change', { bubbles: true }));
  }
  // Chand has 100.00 overdue but a balance of just 30.00, so 30.00 is asked for. Ayesha is asked
  // for the late 40.00 out of her 150.00. Each amount appears twice, in the sentence and in the
  // payment instructions, and both must change together.
  expect(messages().map((message) => message.match(/PKR \d+\.\d+/g))).toEqual([
    ['PKR 30.00', 'PKR 30.00'],
    ['PKR 40.00', 'PKR 40.00'],
    ['PKR 90.00', 'PKR 90.00'],
  ]);
  await review(DAUD);
  expect(text()).toContain('Could not review reminders: No selected customer has a current receivable balance');
});

test('after a lost answer only the very same reminder is kept, and then the others', async () => {
  const { shell, post, act, review, at, isOff } = open();
  await review(AYESHA, BILAL, CHAND);
  // No time has been chosen yet, so this is refused before anything is posted.
  expect(await act('reminder-schedule', '0')).toBe('Choose a review date and time');
  for (const index of [0, 1, 2]) at(index);
  // Only the first post fails, and without an answer, so the page can't tell whether the server
  // kept the reminder.
  post.mockRejectedValueOnce(new TypeError('Failed to fetch'));
  expect(await act('reminder-schedule', '0')).toMatch(
    /^It isn’t known whether this was saved: .* Try again with the same message/,
  );
  // While that is open, the uncertain text is locked and the other messages can't be scheduled,
  // but the same message may be tried again or shared.
  expect([shell.$('#reminderText0')?.matches(':disabled'), isOff('reminder-schedule', '1')]).toEqual([true, true]);
  expect([isOff('reminder-schedule', '0'), isOff('reminder-whatsapp', '0')]).toEqual([false, false]);
  // The button is disabled, so this shows that the handler refuses by itself as well.
  expect(await act('reminder-schedule', '1')).toMatch(/^First try again with the same messages/);
  expect(await act('reminder-queue')).toMatch(/^First keep these messages for later, or close this page/);
  expect(await act('reminder-schedule', '0')).toBe('Kept for later. Nothing was sent yet.');
  // The second attempt must equal the first in path and body, including the reminder's id; with a
  // new id, a first attempt that did arrive would leave two reminders.
  expect(post.mock.calls[0]).toEqual(post.mock.calls[1]);

  expect(await act('reminder-schedule-all')).toMatch(/^2 messages kept for later/);
  // Chand's reminder is already kept, so the batch holds just the other two, each with the full
  // balance as its amount.
  expect(post.mock.lastCall?.[1].items).toEqual([
    expect.objectContaining({ party_id: AYESHA, amount: '150.00', channel: 'whatsapp' }),
    expect.objectContaining({ party_id: BILAL, amount: '90.00' }),
  ]);
  // Nothing is left to keep, and with no uncertain save the queue may be opened again.
  expect([isOff('reminder-schedule-all'), isOff('reminder-queue')]).toEqual([true, false]);
});

test('what is late changes with the day, so it can’t be asked for later', async () => {
  const { shell, post, act, review, at } = open();
  await review(AYESHA);
  at(0);
  const kind = shell.$<HTMLSelectElement>('[data-reminder-template]') as HTMLSelectElement;
  const choose = (value: string) => {
    kind.value = value;
    kind.dispatchEvent(new Event('change', { bubbles: true }));
  };
  // The time set before stays valid, so the kind of reminder is the one reason for the refusal.
  choose('overdue');
  expect(await act('reminder-schedule', '0')).toMatch(/^An overdue reminder can be shared now/);
  choose('final');
  expect(await act('reminder-schedule', '0')).toMatch(/^Kept for later/);
  // The single post belongs to the final reminder; the overdue one was refused before it reached
  // the server.
  expect(post).toHaveBeenCalledOnce();
});

test('a kept reminder is shared only while the customer still owes just that, and cancelled once', async () => {
  const { shell, server, post, act, review, at, messages, text } = open();
  await review(AYESHA);
  at(0);
  await act('reminder-schedule', '0');
  const id = String(server.reminders[0]?.id);
  await act('reminder-queue');
  expect(text()).toContain('Ayesha 0300 7654321 scheduled · WhatsApp');
  // The balance is still the 150.00 of the kept message, so it is opened for sharing.
  await act('reminder-review', id);
  expect([messages().length, text()]).toEqual([1, expect.stringContaining('This is still what is owed.')]);

  // Somebody else cancels it while the list is open here.
  const [reminder] = server.reminders;
  await act('reminder-queue');
  // Changed after the list was read, so the page still shows it as scheduled. Reviewing has to ask
  // the server again to notice the cancellation.
  server.reminders = [{ ...reminder, status: 'cancelled', cancelled_at: '2026-03-10T10:00:00.000Z' }];
  await act('reminder-review', id);
  expect([messages(), text()]).toEqual([[], expect.stringContaining('Ayesha 0300 7654321 cancelled')]);
  // A copy is put back, so that the cancelling below, which changes the stored object in place,
  // leaves the saved one alone.
  server.reminders = [{ ...reminder }];

  server.dues.party_balances = [{ id: AYESHA, balance: '150.01' }];
  // The total follows the one balance that is left, and 150.01 less the overdue 140.00 is 10.01.
  Object.assign(server.dues, { total_receivable: '150.01', unclassified: '10.01' });
  await act('reminder-queue');
  await act('reminder-review', id);
  // A difference of 0.01 is enough to withhold the message, because its text still names 150.00.
  expect([messages().length, text()]).toEqual([
    0,
    expect.stringContaining('Another amount is owed now than the message says'),
  ]);
  // Not awaited, so the second call starts while the first is still under way, as with a double
  // tap. One request must come of both.
  void shell.DAILY_ACTIONS_STATE['reminder-cancel']?.(id, document.body);
  await act('reminder-cancel', id);
  expect(post.mock.calls.filter(([path]) => path.endsWith('/cancel'))).toHaveLength(1);
  expect(text()).toContain('Ayesha 0300 7654321 cancelled');
});

test('a balance is told as the server has it, or by the device while it knows more', async () => {
  const { server, act, messages, text, shell } = open();
  await act('share', 'cu:1');
  expect([messages(), text()]).toEqual([
    ['Hello Ayesha, you owe Noor Store PKR 150.00. If you have a question, please look at your statement or ask us.'],
    expect.stringContaining('Balance as of 2026-03-10'),
  ]);
  // Who has paid ahead owes nothing.
  const { total_receivable, unclassified, party_balances } = server.dues;
  // The balance comes without decimals here and has to be read all the same. The report still adds
  // up: -500 less 140.00 is -640.00.
  server.dues.party_balances = [{ id: AYESHA, balance: '-500' }];
  Object.assign(server.dues, { total_receivable: '-500', unclassified: '-640.00' });
  await act('share', 'cu:1');
  // The sentence is turned round and the amount loses its sign.
  expect(messages()[0]).toContain('Hello Ayesha, Noor Store owes you PKR 500');
  Object.assign(server.dues, { total_receivable, unclassified, party_balances });
  // Something on the device has not been uploaded yet, so the server's 150.00 is behind and the
  // device's 123.45 is told instead.
  server.pending = 1;
  await act('share', 'cu:1');
  expect([messages()[0], text()]).toEqual([
    expect.stringContaining('PKR 123.45.'),
    expect.stringContaining('As this device knows it.'),
  ]);
  // The payment that came since may be missing in it.
  server.book = { ...WHOLE, partial: true };
  // The upload is still pending, but a partial book can't vouch for its own balance, so the
  // server's figure is used again.
  await act('share', 'cu:1');
  expect(messages()[0]).toContain('PKR 150.00.');
  // Now neither source will do: the server can't be reached and the book is still partial. The
  // user gets a short notice in place of a sheet.
  shell.S.online = false;
  shell.closeSheets();
  await act('share', 'cu:1');
  expect(shell.$('#toast')?.textContent).toBe('It isn’t known what is owed');
  shell.S.online = true;
  server.pending = 0;
  // A customer missing from the balances is not taken to owe nothing: the balance counts as
  // unavailable, and no message is offered.
  server.dues.party_balances = [];
  Object.assign(server.dues, { total_receivable: '0', unclassified: '-140.00' });
  await act('share', 'cu:1');
  expect(text()).toContain('Could not review balance: Current balance is unavailable');
  expect(shell.openReview()?.items).toEqual([]);
});

test('a payment is confirmed only while it stands', async () => {
  const { shell, server, act, messages, text } = open();
  // The action carries just the payment's id, so the customer is taken from the selected party.
  shell.DAILY_STATE.dailySelectedParty = 'cu:1';
  // Paid in USD while the book is in PKR: the confirmation has to name the payment's own currency.
  const payment = {
    id: 'p1',
    party_id: AYESHA,
    payment_number: 'RCP-7',
    payment_date: '2026-03-09',
    amount: '25.00',
    currency: 'USD',
    status: 'posted',
    method: 'cash',
  };
  server.payments = [payment];
  await act('payment-message', 'p1');
  expect(messages()).toEqual([
    `Payment recorded for Ayesha with Noor Store: USD 25.00 on ${fmt.date('2026-03-09')}. Reference: RCP-7. Contact us if anything needs clarification.`,
  ]);
  // Each case spoils one field of an otherwise good payment: a voided one no longer stands, and a
  // document settlement is not confirmed as a payment.
  for (const gone of [{ status: 'void' }, { method: 'document settlement' }]) {
    server.payments = [{ ...payment, ...gone }];
    await act('payment-message', 'p1');
    expect(text()).toContain('Payment confirmation unavailable: The posted payment is unavailable');
  }
});
