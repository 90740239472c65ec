// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { DRAFT_EDITORS } from '../../../public/modules/instructions/draft-editors.ts';
import { blankCommand, blankCommandLine, type Command } from '../../../public/shared/instructions/command.ts';
import { type CommandReview, NON_POSTING } from '../../../public/shared/instructions/review.ts';
import { type Operation, WORKFLOWS } from '../../../public/shared/instructions/workflows.ts';

/**
 * Draws the editor that belongs to the operation's workflow into an element outside the page and
 * returns what the editor may change or call. If there is no editor for the adapter, nothing is
 * drawn and the labels are empty.
 */
function draw(operation: Operation, terms: Partial<Command> = {}) {
  const command: Command = { ...blankCommand(operation), ...terms };
  const workflow = WORKFLOWS[operation];
  const review: CommandReview = {
    ...NON_POSTING,
    status: 'ready',
    workflow,
    command,
    entities: [],
    requirements: [],
    date: '2026-03-10',
    date_suggested: true,
    currency: 'PKR',
  };
  // The editor changes a deep copy, so the command inside the review stays as it was prepared.
  const [host, edited, changed] = [document.createElement('div'), structuredClone(command), vi.fn()];
  const prepareEdited = vi.fn(async () => {});
  DRAFT_EDITORS[workflow.adapter]?.(host, { review, edited, changed, prepareEdited });
  return {
    edited,
    changed,
    prepareEdited,
    labels: [...host.querySelectorAll('label > span')].map(({ textContent }) => textContent),
    press: (selector: string) => host.querySelector<HTMLElement>(selector)?.click(),
    enter(place: string, value: string) {
      // A wrong place fails with its name here, since otherwise a test would go on without having
      // typed anything.
      const field = host.querySelector<HTMLInputElement>(`[data-term="${place}"]`);
      if (!field) throw new Error(`There is no field for ${place}`);
      field.value = value;
      field.dispatchEvent(new Event('input', { bubbles: true }));
    },
  };
}

const [ASKED, LINE] = ['Is this an expense?', blankCommandLine()];
const cash = { method: 'cash', source_name: 'till' } as const;

// Each row gives the starting terms, the field, what is typed and the terms that must follow. A
// blank discount becomes null and ' 3 ' is trimmed to '3'. The suggested date of the review is
// taken over for a sale but stays null for a new customer. Buying on credit drops the settlement,
// while a split payment keeps it. An open question outlasts an edited total and the answer
// 'journal', but 'expense' ends it and 'owed' also turns the command into a payment.
test.each<[Operation, Partial<Command>, place: string, value: string, Partial<Command>]>([
  ['sale.create', { discount: '50' }, 'discount', ' ', { discount: null, date: '2026-03-10' }],
  [
    'sale.create',
    { lines: [{ ...LINE }, { ...LINE }] },
    'lines.1.quantity',
    ' 3 ',
    { lines: [LINE, { ...LINE, quantity: '3' }] },
  ],
  ['purchase.create', { settlement: cash }, 'payment_method', 'credit', { payment_method: 'credit', settlement: null }],
  ['purchase.create', { settlement: cash }, 'payment_method', 'split', { payment_method: 'split', settlement: cash }],
  ['expense.create', {}, 'lines.0.account_name', 'rent', { lines: [{ ...LINE, account_name: 'rent' }] }],
  ['expense.create', { question: ASKED }, 'total', '500', { question: ASKED, total: '500' }],
  ['expense.create', { question: ASKED }, 'question', 'journal', { question: ASKED }],
  ['expense.create', { question: ASKED }, 'question', 'expense', { question: null }],
  ['expense.create', { question: ASKED }, 'question', 'owed', { question: null, operation: 'payment.create' }],
  ['customer.create', { question: ASKED }, 'party_name', 'Quvan', { question: null, party_name: 'Quvan', date: null }],
  ['inventory.adjust', {}, 'stock.mode', 'count', { stock: { mode: 'count' } }],
  ['report.balance_sheet', {}, 'report.as_of', '2026-02-28', { report: { as_of: '2026-02-28' }, date: null }],
  ['report.aging', {}, 'report.type', 'supplier', { report: { as_of: '2026-03-10', type: 'supplier' } }],
  [
    'expense.schedule',
    { recurrence: { occurrences: '12' } },
    'recurrence.occurrences',
    '',
    { recurrence: { occurrences: '' } },
  ],
])('%s: what is edited is sent, and ends what was prepared', (operation, terms, place, value, expected) => {
  const { edited, changed, enter } = draw(operation, terms);
  enter(place, value);
  // Only the named terms are compared, but a list of lines must have the same length, so an edit
  // that added a line would be noticed.
  expect(edited).toMatchObject(expected);
  expect(changed).toHaveBeenCalledOnce();
});

// A remittance without payroll terms shows no fields at all. A report with a month shows only the
// month, even if a first day was given too.
test.each<[Operation, Partial<Command>, labels: string[]]>([
  ['payroll.remit', { payroll: {} }, ['Effective date', 'Amount', 'Paid from']],
  ['payroll.remit', {}, []],
  ['report.profit_loss', { report: { month: '2026-02', from: '2026-01-01' } }, ['Reporting month']],
  ['report.inventory', {}, ['Optional dated inventory cutoff']],
  [
    'liability.journal',
    { liability: { kind: 'borrow' } },
    ['Account of the loan', 'Effective date', 'Principal amount', 'Cash or bank account'],
  ],
])('%s: only what it needs can be edited', (operation, terms, labels) => {
  expect(draw(operation, terms).labels).toEqual(labels);
});

test('a draft has a hundred lines at most, and each can be taken away', () => {
  // With 99 lines the first press makes the hundredth and asks for a new preparation. The second
  // press does neither, so there are still 100 lines and one call.
  const lines = Array.from({ length: 99 }, (_, at) => ({ ...LINE, item_name: `Item ${at}` }));
  const { edited, prepareEdited, press } = draw('sale.create', { lines });
  press('[data-add-line]');
  press('[data-add-line]');
  expect([edited.lines.length, prepareEdited.mock.calls.length]).toEqual([100, 1]);
  press('[data-remove-line="0"]');
  // The first line is gone and the others move up, so 'Item 1' now stands at the start.
  expect([edited.lines.length, edited.lines[0]?.item_name]).toEqual([99, 'Item 1']);
});
