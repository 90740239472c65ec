// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { installDailyControls } from '../../../../public/modules/offline-app/daily/daily-controls.ts';
import { installDailyGuards } from '../../../../public/modules/offline-app/daily/daily-guards.ts';
import { installMessageSheet } from '../../../../public/modules/offline-app/daily/message-sheet.ts';
import { installMessageWording } from '../../../../public/modules/offline-app/daily/message-wording.ts';
import { buildMessage, type ReminderTemplateModel } from '../../../../public/services/messages/reminder-template.ts';
import { moneyIn } from '../../../shared/money/fixture.ts';
import { openShell } from '../shell.ts';

// Checks the sheet on which a person looks over reminders before sharing them. open fills it with
// copies of one customer, whose wording comes from the real buildMessage, and catches the links
// that would leave the app. press runs the handler of a button in the sheet and gives back what
// the status line then says, while choose switches the kind of reminder. What is shared is the
// text in the field, so the tests mostly compare that text before and after a step.
afterEach(() => void vi.unstubAllGlobals());

const model: ReminderTemplateModel = {
  name: 'Ayesha',
  amount: '150.00',
  overdue: '40.00',
  currency: 'PKR',
  asOf: '2026-03-10',
  // It takes the amount as an argument, so the payment lines follow the kind of reminder: 150.00
  // for the whole debt, 40.00 for the overdue part.
  paymentDetails: (amount) => `Amount: PKR ${amount}`,
};
/** A customer who owes 150, of which 40 are late. */
const customer = () => ({
  name: 'Ayesha',
  phone: '0300 1234567',
  partyId: 'ali',
  amount: '150.00',
  currency: 'PKR',
  templateModel: { ...model },
  message: buildMessage(model, 'friendly', (phrase) => phrase),
});

/** A signed-in owner with the sheet open. */
function open(count = 1) {
  const get = vi.fn(async (path: string): Promise<unknown> => ({ rows: [], page: 1, has_more: false, path }));
  vi.stubGlobal('ZarlenUploader', { isAuthenticated: () => true, get });
  const opened: string[] = [];
  vi.stubGlobal('open', (url: string) => void opened.push(url));
  const markClean = vi.fn();
  vi.stubGlobal('ZarlenDismissal', { markClean });
  const shell = openShell('', [installDailyControls, installDailyGuards, installMessageSheet, installMessageWording]);
  vi.stubGlobal('Money', moneyIn('PKR'));
  Object.assign(shell.S, { cur: 'PKR', online: true, authed: true });
  const cards = Array.from({ length: count }, customer);
  const sheet = shell.dailyOpenShareReview('Review reminders', cards, 'Nothing is sent automatically.');
  const text = sheet.textOf(0) as HTMLTextAreaElement;
  // The handler is called directly so that it can be awaited. With several cards on the sheet the
  // first button for that action is taken.
  const press = async (action: string) => {
    const button = sheet.element.querySelector<HTMLElement>(`[data-daily="${action}"]`);
    if (button) await shell.DAILY_ACTIONS_STATE[action]?.(button.dataset.value ?? '', button);
    return sheet.element.querySelector('[data-message-status]')?.textContent;
  };
  const choose = (kind: string) => {
    const select = sheet.element.querySelector('select') as HTMLSelectElement;
    select.value = kind;
    // The event bubbles, so a listener further up in the sheet hears it as well.
    select.dispatchEvent(new Event('change', { bubbles: true }));
  };
  return { shell, sheet, text, press, choose, opened, get, markClean };
}

test('what the person wrote goes out, and the sheet says no more than it knows', async () => {
  const { shell, text, press, opened, markClean } = open();
  text.value = 'Please pay';
  expect(await press('reminder-whatsapp')).toMatch(/^WhatsApp opens\. .*send the message\.$/);
  shell.S.online = false;
  expect(await press('reminder-sms')).toMatch(/^Your message app opens\./);
  // The WhatsApp link carries the text without a number, the SMS link the number without its
  // space. The second was opened while offline: handing over to another app needs no connection
  // here.
  expect(opened).toEqual(['https://wa.me/?text=Please%20pay', 'sms:03001234567?body=Please%20pay']);
  expect(markClean).toHaveBeenCalledTimes(2);
  text.value = ' ';
  expect(await press('reminder-email')).toBe('Write a message before sharing');
  // A message of spaces counts as empty. The two links from before are still the only ones.
  expect(opened).toHaveLength(2);
});

test('one of several messages that was sent leaves the others to be asked about', async () => {
  const { press, markClean } = open(2);
  await press('reminder-whatsapp');
  // With two messages the sheet still holds one that wasn't shared, so closing it must go on
  // asking. With a single card, in the test before, sharing did mark it clean.
  expect(markClean).not.toHaveBeenCalled();
});

test('another kind of reminder asks for its own amount', async () => {
  const { sheet, text, choose } = open();
  choose('overdue');
  expect(text.value).toBe(
    'Hello Ayesha, your overdue amount is PKR 40.00. Please contact us to arrange payment.\n\nAmount: PKR 40.00',
  );
  expect(sheet.items[0]?.amount).toBe('40.00');
  sheet.schedule = { isBulk: false, indices: [0], drafts: [], isBusy: false };
  choose('final');
  // Once a schedule is begun the kind can't change, even though the schedule isn't busy. choose
  // had set the list to 'final', so the sheet has to put 'overdue' back or it would show a kind
  // that its text doesn't have.
  expect([sheet.items[0]?.amount, sheet.element.querySelector('select')?.value]).toEqual(['40.00', 'overdue']);
});

test('the numbers of open documents are added once, whatever kind the reminder has', async () => {
  const { text, press, choose, get } = open();
  const written = text.value;
  expect(await press('reminder-references')).toMatch(/^No open documents/);
  expect(text.value).toBe(written);

  const invoice = {
    party_id: 'ali',
    issue_date: '2026-03-01',
    amount_due_exact: '5',
    currency: 'PKR',
    posted_entry_id: 'e',
  };
  // Tells invoices apart by the start of the path; other lists of documents come back empty. The
  // rows differ in nothing but id and number.
  const answerWith = (...numbers: string[]) =>
    get.mockImplementation(async (path) =>
      path.startsWith('/invoices')
        ? { rows: numbers.map((number) => ({ ...invoice, id: `id ${number}`, invoice_number: number })) }
        : { rows: [], page: 1, has_more: false },
    );
  answerWith('INV-1', 'INV-2');
  await press('reminder-references');
  expect(text.value).toBe(`${written}\nRecent document references: INV-1, INV-2`);
  choose('final');
  answerWith('INV-2');
  await press('reminder-references');
  // The new kind has new wording, and the references are placed in front of the payment lines.
  // INV-1 is gone: the line is made from the latest answer and not added to the older one.
  expect(text.value).toMatch(/disagreement\.\nRecent document references: INV-2\n\nAmount: PKR 150\.00$/);

  const before = text.value;
  get.mockRejectedValue(new Error('No line.'));
  expect(await press('reminder-references')).toBe(
    'The numbers of bills could not be loaded: No line. The message stays as it was.',
  );
  // A failed load must leave alone what the person may have written.
  expect(text.value).toBe(before);
});

test('a sheet that closed is told nothing any more', async () => {
  const { shell, sheet, press } = open();
  shell.dailyCloseReminderReview();
  expect([sheet.active(), shell.openReview(), shell.$('#dailyReminderReview')]).toEqual([false, undefined, null]);
  // The test still holds the removed element, so a late status would show up in it.
  expect(await press('reminder-copy')).toBe('');
});
