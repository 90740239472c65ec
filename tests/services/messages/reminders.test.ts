/*
 * Checks the rules for reminders and the text of messages to customers. The first half compares a
 * server's answer with the draft that was sent, singly and in batches, and turns a local review
 * time into an instant. The second half builds messages from one shared model, changing a field or
 * two per case. The last test runs the same builder with a translator that compares the
 * placeholders of each phrase it is given with those in the text table. The page's currency is
 * installed once, before all of them.
 */
import { beforeAll, expect, test } from 'vitest';
import { fmt } from '../../../public/core/fmt.ts';
import { type ReminderDraft, reminderContract } from '../../../public/services/messages/reminder-contract.ts';
import {
  buildMessage,
  type MessageKind,
  type ReminderTemplateModel,
} from '../../../public/services/messages/reminder-template.ts';
import { payBlockOf } from '../../../public/shared/pay-block.ts';
import { readTable } from '../../../tools/texts/table.ts';
import { installPageMoney } from '../../shared/money/fixture.ts';
import { id } from '../recovery/submission-results/answers.ts';

beforeAll(() => {
  installPageMoney('PKR');
});

/**
 * The trailing space in the template matters: an answer with 'Hello' is refused, so texts are
 * compared without trimming.
 */
const draft: ReminderDraft = {
  id: id('1'),
  party_id: id('2'),
  channel: 'whatsapp',
  template: 'Hello ',
  amount: '150',
  scheduled_at: '2026-03-11T09:00:00.000Z',
};
/**
 * The same reminder in the server's notation: 150.00 equals 150, and 14:00 at +05:00 is 09:00 UTC.
 * Confirming must compare values and instants, not strings.
 */
const saved = {
  ...draft,
  amount: '150.00',
  scheduled_at: '2026-03-11T14:00:00+05:00',
  currency: 'PKR',
  status: 'scheduled',
};

// Each row spoils the accepted answer in one respect. The last row is a single second off, and
// 2001 characters are one over the limit.
test.for<[sentence: string, change: object]>([
  ['Reminder identity is unavailable', { document_id: 'INV-1' }],
  ['Reminder currency differs from this business', { currency: 'USD' }],
  ['Reminder amount is unavailable', { amount: '150.001' }],
  ['Reminder amount must be positive', { amount: '0.00' }],
  ['Write a message of at most 2000 characters', { template: 'x'.repeat(2001) }],
  ['Reminder time is unavailable', { scheduled_at: '2026-03-11' }],
  ['Reminder date is invalid', { scheduled_at: '2026-02-30T09:00:00Z' }],
  ['Reminder state is unavailable', { channel: 'email' }],
  ['Reminder time is unavailable', { status: 'cancelled' }],
  ['Provider confirmation is unavailable', { status: 'sent', sent_at: saved.scheduled_at, provider_reference: ' ' }],
  ['The server gave no clear answer', { template: 'Hello' }],
  ['The server gave no clear answer', { scheduled_at: '2026-03-11T14:00:01+05:00' }],
])('%s: %o', ([sentence, change]) => {
  const confirm = (source: object) => reminderContract.confirm(source, draft, 'PKR', 'scheduled');
  // The unspoiled answer has to pass first, or a row could throw for a reason other than its
  // change. It comes back as the same object, not as a copy.
  expect(confirm(saved)).toBe(saved);
  expect(() => confirm({ ...saved, ...change })).toThrow(sentence);
});

test('a batch is confirmed in the order of its drafts, or not at all', () => {
  const other = { ...draft, id: id('3') };
  const rows = [saved, { ...saved, id: id('3') }];
  const confirm = (answer: object[]) => reminderContract.confirmBatch({ rows: answer }, [other, draft], 'PKR');
  // The drafts are asked as 3, 1 and the rows arrive as 1, 3, so the result is the second row and
  // then the first.
  expect(confirm(rows)).toEqual([rows[1], rows[0]]);
  expect(() => confirm([...rows, { ...saved, id: id('4') }])).toThrow('The server did not confirm every draft');
  // Two rows for two drafts would satisfy a mere count, so duplicates need a check of their own.
  expect(() => confirm([saved, saved])).toThrow('Reminder queue contains duplicate identities');
});

test('a time is that of the clock on the wall, if the clock has it', () => {
  const { localTime } = reminderContract;
  // The month counts from 0 here, so 2 is March. Both sides use the machine's time zone, which
  // lets the test pass in any zone.
  expect(localTime('2026-03-11T09:05')).toBe(new Date(2026, 2, 11, 9, 5).toISOString());
  // JavaScript dates roll such values over: 31 April becomes 1 May, and 24:00 on 30 April is the
  // midnight that starts 1 May. The time must be refused, not moved.
  for (const impossible of ['2026-04-31T09:00', '2026-04-30T24:00']) {
    expect(() => localTime(impossible)).toThrow('Choose a valid local review time');
  }
  expect(() => localTime('2026-03-11T09:05:00')).toThrow('Choose a review date and time');
});

/**
 * The name contains {amount} on purpose: a value that was filled in must not be filled in again.
 * The spaces around the business name must go.
 */
const model: ReminderTemplateModel = {
  name: 'Ayesha {amount}',
  business: ' Corner shop ',
  amount: '1500.00',
  currency: 'PKR',
  asOf: '2026-03-10',
  dueDate: '2026-03-01',
  overdue: '200.00',
  references: ['INV-7', 'INV-8'],
  reference: 'RCP-1',
  status: 'posted',
  date: '2026-03-09',
  // The amount comes from the builder, so the payment lines show what the chosen kind asks for:
  // 200.00 when overdue, 1500.00 when friendly.
  paymentDetails: (amount) => payBlockOf({ payment_raast_id: '03001234567' }, amount, 'PKR'),
};
const english = (phrase: string) => phrase;

test('a message asks for one amount, and its lines on how to pay name the same', () => {
  const write = (kind: MessageKind, change: object = {}) => buildMessage({ ...model, ...change }, kind, english);
  expect(write('overdue').split('\n')).toEqual([
    'Hello Ayesha {amount}, your overdue amount with Corner shop is PKR 200.00. Please contact us to arrange payment.',
    `Earliest open document due date: ${fmt.date('2026-03-01')}.`,
    'Recent document references: INV-7, INV-8',
    '',
    'How to pay:',
    '- Raast ID: 03001234567',
    'Amount: PKR 200.00',
    'Please put the reference on your transfer so we can match it.',
  ]);
  expect(write('friendly')).toContain('Amount: PKR 1,500.00');
  expect(write('statement')).not.toContain('How to pay');
  // A blank business and an empty list of references leave no trace, neither a gap in the sentence
  // nor an empty line.
  expect(write('confirmation', { business: ' ', references: [] })).toBe(
    `Payment recorded for Ayesha {amount}: PKR 1,500.00 on ${fmt.date('2026-03-09')}. Reference: RCP-1. Contact us if anything needs clarification.`,
  );
});

// An overdue amount that is missing and one that is zero are refused with different sentences. A
// confirmation needs both a posted status and a reference that isn't a bare id.
test.for<[sentence: string, kind: MessageKind, change: object]>([
  ['The customer name is unavailable', 'final', { name: ' ' }],
  ['Reminder amount is unavailable', 'final', { amount: '1.005' }],
  ['Reminder amount is unavailable', 'overdue', { overdue: undefined }],
  ['Reminder amount must be positive', 'overdue', { overdue: '0' }],
  ['The message date is unavailable', 'friendly', { dueDate: '2026-02-30' }],
  ['A posted payment reference is required', 'confirmation', { reference: id('1') }],
  ['A posted payment reference is required', 'confirmation', { status: 'void' }],
])('%s in a message of the kind %s', ([sentence, kind, change]) => {
  expect(() => buildMessage({ ...model, ...change }, kind, english)).toThrow(sentence);
});

test('every language of the phrases keeps what is filled in', () => {
  const rows = new Map(readTable().flatMap((area) => area.rows.map(({ english, texts }) => [english, texts])));
  // Sorted, because word order differs between languages. A text without placeholders gives
  // undefined on both sides.
  const slots = (text: string) => text.match(/\{\w+\}/g)?.sort();
  for (const kind of ['friendly', 'overdue', 'final', 'statement', 'confirmation'] as const) {
    // Building the real messages finds the phrases, so there is no list to keep up. The callback
    // returns the phrase as it came, which lets the building go on.
    buildMessage(model, kind, (phrase) => {
      const { ur = '', pa = '', ps = '', sd = '' } = rows.get(phrase) ?? {};
      expect([ur, pa, ps, sd].map(slots), phrase).toEqual(Array(4).fill(slots(phrase)));
      return phrase;
    });
  }
});
