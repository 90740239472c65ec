/*
 * Describes, adapter by adapter, which values of an instruction can be edited: each term has a
 * label, a path into the command and, where needed, a condition. The conditions are predicates
 * over the command, mostly built from operation names with only and except, so one table can serve
 * several operations and one path can carry a different label for each. The report and payroll
 * tables also have a begin step that writes starting values from the draft into the edited
 * command. The exported record at the end joins the tables to their adapters, some of which share
 * one.
 */
import { WAY_NAMES } from '../../../packages/accounting-core/ways-to-pay.ts';
import { type Fields, fieldsOf, isText } from '../../services/answers/answer-reading.ts';
import type { Command } from '../../shared/instructions/command.ts';
import type { Adapter, Operation } from '../../shared/instructions/workflows.ts';
import type { DraftTerms, Term } from './draft-editor.ts';
import { except, only } from './trade-terms.ts';

// Reports

const CLOSING = ['report.trial_balance', 'report.balance_sheet', 'report.aging', 'report.inventory'] as const;
/**
 * These reports describe the state on one closing day and use as_of, while the others cover a
 * stretch of time and use from and to.
 */
const isClosing = only(...CLOSING);
/**
 * Stock is a closing report whose day is optional. It therefore has a label of its own, and begin
 * leaves its day empty where other closing reports get one filled in.
 */
const isStock = only('report.inventory');

/** A report has one way to name its time. */
const isPreset = ({ report }: Command) => Boolean(report?.preset);
/**
 * The three tests exclude one another in the order preset, month, days. A report with both the
 * preset "today" and a month shows the preset alone, and a report that names no time at all counts
 * as days.
 */
const isMonth = (command: Command) => !isPreset(command) && Boolean(command.report?.month);
const isDays = (command: Command) => !isPreset(command) && !isMonth(command);

const REPORT: DraftTerms = {
  answers: true,
  keepsDay: true,
  begin(edited, { draft, date }) {
    const { from, to, as_of, preset, month } = edited.report ?? {};
    // Any time already named is left as it is, because adding another would give the report two.
    // Stock stops here too, as it may go without a cutoff.
    if (from || to || as_of || preset || month || isStock(edited)) return;
    // Not every kind of draft has filters, hence the test with in. Without them the fallbacks
    // below apply.
    const filters = draft && 'report_filters' in draft ? draft.report_filters : undefined;
    // A trial balance with no time gets the as_of of the filters, or else the date passed in. A
    // report over a stretch of time gets from and to, each null where the filters have none. The
    // spread keeps other settings, such as the type of an aging report.
    edited.report = isClosing(edited)
      ? { ...edited.report, as_of: filters?.as_of ?? date }
      : { ...edited.report, from: filters?.from ?? null, to: filters?.to ?? null };
  },
  terms: [
    [
      'Relative period (today, yesterday, last_7_days, this/last_week, month, quarter or year)',
      'report.preset',
      { when: isPreset },
    ],
    ['Reporting month', 'report.month', { when: isMonth }],
    ['Optional dated inventory cutoff', 'report.as_of', { when: (command) => isDays(command) && isStock(command) }],
    [
      'Inclusive closing date',
      'report.as_of',
      { when: (command) => isDays(command) && isClosing(command) && !isStock(command) },
    ],
    // A ledger is opened whole.
    ...(['from', 'to'] as const).map((end): Term => {
      // Shown for neither closing reports nor the ledger, and hidden as soon as a preset or month
      // is named.
      const when = (command: Command) => isDays(command) && except(...CLOSING, 'report.ledger')(command);
      return [end === 'from' ? 'From' : 'To', `report.${end}`, { when }];
    }),
    [
      'How old the debts are',
      'report.type',
      { when: only('report.aging'), choices: { customer: 'Customer receivables', supplier: 'Supplier payables' } },
    ],
  ],
};

// Work of a trade

const BOM: readonly Operation[] = ['manufacturing.bomrevision', 'manufacturing.bomedit', 'manufacturing.bomactivate'];
const produces = only('manufacturing.produce');
const reverses = only('manufacturing.completionreverse');
/**
 * The same path appears under several labels: manufacturing.quantity is the planned amount for
 * produce, the amount taken for issue and the finished amount for complete. The conditions of rows
 * that share a path do not overlap, so an operation meets a path once at most; a new row has to
 * keep to that. The date and the order number are given by exception, so an operation that is not
 * listed there, such as labor, gets both.
 */
const MANUFACTURING: DraftTerms = {
  needs: 'manufacturing',
  terms: [
    ['Planning horizon (whole days)', 'manufacturing.basis', { when: only('manufacturing.mrp') }],
    ['Effective date', 'date', { when: except('manufacturing.mrp', ...BOM) }],
    // Whoever named the order chooses among what came of it.
    ['Finished goods:', 'reference', { when: (command) => reverses(command) && !!command.reference, isFixed: true }],
    ['What is made', 'manufacturing.bom_name', { when: only('manufacturing.produce', ...BOM) }],
    ['Made at', 'manufacturing.location_name', { when: produces }],
    ['Planned quantity', 'manufacturing.quantity', { when: produces }],
    ['Planned finish', 'manufacturing.planned_end', { when: produces }],
    [
      'Number of the order',
      'manufacturing.order_name',
      { when: except('manufacturing.mrp', 'manufacturing.completionreverse', 'manufacturing.produce', ...BOM) },
    ],
    ['Material', 'manufacturing.product_name', { when: only('manufacturing.issue') }],
    ['How much of it was taken', 'manufacturing.quantity', { when: only('manufacturing.issue') }],
    ['Finished quantity', 'manufacturing.quantity', { when: only('manufacturing.complete') }],
    ['How many minutes', 'manufacturing.minutes', { when: only('manufacturing.labor') }],
    ['Pay for an hour', 'manufacturing.rate', { when: only('manufacturing.labor') }],
    ['How many', 'manufacturing.basis', { when: only('manufacturing.overhead') }],
    ['Cost of each', 'manufacturing.rate', { when: only('manufacturing.overhead') }],
  ],
};

const books = only('service.booking');
const isNewJob = only('service.jobcreate');
/**
 * A job and a booking both name a customer and services. Quantity, price and title are asked for a
 * job alone, and the staff member for a booking alone.
 */
const isNewWork = only('service.jobcreate', 'service.booking');
/**
 * Rescheduling changes the time and nothing else, so it shares the start and the length with a
 * booking but not the customer or the services.
 */
const isTimed = only('service.booking', 'service.reschedule');
const SERVICE: DraftTerms = {
  keepsDay: true,
  terms: [
    ['Customer', 'party_name', { when: isNewWork }],
    ['Service {number}', 'lines.*.item_name', { when: isNewWork }],
    ['How many of service {number}', 'lines.*.quantity', { when: isNewJob }],
    ['Price of one of service {number}, without tax', 'lines.*.unit_price', { when: isNewJob }],
    ['What is to be done', 'service.title', { when: isNewJob }],
    ['Who does it', 'service.staff_name', { when: books }],
    ['Starts at', 'service.starts_at', { when: isTimed }],
    ['How many minutes', 'service.duration_minutes', { when: isTimed }],
    ['Invoice date', 'date', { when: only('service.jobinvoice') }],
    [
      'New status',
      'service.status',
      {
        when: only('service.jobstatus'),
        isGiven: true,
        choices: {
          draft: 'Draft',
          scheduled: 'Scheduled',
          in_progress: 'In progress',
          completed: 'Completed',
          cancelled: 'Cancelled',
        },
      },
    ],
  ],
};

// Payroll

/** An advance, the payment of a run, or what is passed on to others. */
const pays = except(
  ...(['payroll.run', 'payroll.compensation', 'payroll.deductions'] as const),
  ...(['payroll.advancereverse', 'payroll.batch'] as const),
);
/**
 * Operations that pay show an amount. A repayment counts among them although its money comes in,
 * so payroll.source has two rows that exclude each other: "Received into" for payroll.repay and
 * "Paid from" for the rest. The run number likewise has one row for payroll.batch, which is not a
 * payment, and one for payments that belong to a run.
 */
const PAYROLL: DraftTerms = {
  needs: 'payroll',
  // What was left open is shown as it goes to the form.
  begin(edited, { draft }) {
    // Where nothing else was said it is cash.
    const usual = pays(edited) && !edited.settlement ? { source: 'cash' } : {};
    // The draft is spread last, so a source that it names replaces the usual cash. The amount is
    // taken out because it belongs in edited.total and not under edited.payroll.
    const { amount, ...proposed }: Fields = { ...usual, ...fieldsOf(draft) };
    // Fills the total only where it is null or undefined, so an amount already in the command
    // stays.
    if (isText(amount)) edited.total ??= amount;
    // Only these three are carried over; whatever else the draft proposes is not copied.
    for (const name of ['period_start', 'period_end', 'source'] as const) {
      const value = proposed[name];
      // What the command already says wins over the proposal: a source given there stays even when
      // the proposal is cash. The spread keeps the other payroll fields and creates the object
      // where there was none.
      if (isText(value)) edited.payroll = { ...edited.payroll, [name]: edited.payroll?.[name] ?? value };
    }
  },
  terms: [
    ['Payment date', 'date', { when: only('payroll.run') }],
    ['Effective date', 'date', { when: except('payroll.run') }],
    ['Period start', 'payroll.period_start', { when: only('payroll.run') }],
    ['Period end', 'payroll.period_end', { when: only('payroll.run') }],
    ['Number of the advance', 'reference', { when: only('payroll.advancereverse') }],
    ['Number of the payroll run', 'payroll.run_name', { when: only('payroll.batch') }],
    ['Amount', 'total', { when: pays }],
    [
      'Employee name',
      'payroll.employee_name',
      { when: only('payroll.compensation', 'payroll.deductions', 'payroll.advance', 'payroll.repay') },
    ],
    [
      'Number of the payroll run',
      'payroll.run_name',
      { when: (command) => pays(command) && except('payroll.remit', 'payroll.advance', 'payroll.repay')(command) },
    ],
    ['Kept back each time', 'payroll.installment', { when: only('payroll.advance') }],
    [
      'Paid from',
      'payroll.source',
      { when: (command) => pays(command) && except('payroll.repay')(command), choices: WAY_NAMES },
    ],
    ['Received into', 'payroll.source', { when: only('payroll.repay'), choices: WAY_NAMES }],
  ],
};

// Loans, assets and the business's own money

const ofKind =
  (...kinds: readonly string[]) =>
  ({ liability }: Command): boolean =>
    kinds.includes(liability?.kind ?? '');
/**
 * A command with no liability has the empty kind, which matches none of the kinds used here. This
 * test is then true, so the principal and both account rows show.
 */
const isOtherThan =
  (kind: string) =>
  (command: Command): boolean =>
    !ofKind(kind)(command);
/**
 * The rows follow liability.kind, not the operation. Borrowing shows the principal and the cash or
 * bank account; a repayment adds the interest in it and the account for interest; accrued interest
 * shows its amount and that account, but no cash or bank account. The total is thus interest for
 * one kind and principal for the others, never both at once.
 */
const LIABILITY: DraftTerms = {
  needs: 'liability',
  terms: [
    ['Account of the loan', 'liability.account_name'],
    ['Effective date', 'date'],
    ['Accrued interest', 'total', { when: ofKind('interest') }],
    ['Principal amount', 'total', { when: isOtherThan('interest') }],
    ['Cash or bank account', 'liability.source_name', { when: isOtherThan('interest') }],
    ['Interest in it (0 if none)', 'liability.interest', { when: ofKind('repay') }],
    ['Account for interest', 'liability.interest_account_name', { when: isOtherThan('borrow') }],
  ],
};

const registers = only('asset.create');
/**
 * Shared by three adapters, with the operation choosing the rows. asset.source_name is the
 * purchase entry when an asset is created, the account paid from when it is acquired and the
 * account paid into when it is disposed of. Depreciation asks for just the name and a day in the
 * month.
 */
const ASSET: DraftTerms = {
  terms: [
    ['Asset name', 'asset.name'],
    ['A day in that month', 'date', { when: only('asset.depreciate') }],
    ['Effective date', 'date', { when: except('asset.depreciate') }],
    ['Original cost', 'total', { when: registers }],
    ['Residual value', 'asset.residual', { when: registers }],
    ['Useful life in whole months', 'asset.useful_life_months', { when: registers }],
    ['Category', 'asset.category', { when: registers }],
    ['Cost without tax', 'total', { when: only('asset.credit') }],
    ['Supplier', 'party_name', { when: only('asset.credit') }],
    ['Tax in % (if you know it)', 'tax_percent', { when: only('asset.credit') }],
    ['Entry with which it was bought (optional)', 'asset.source_name', { when: registers }],
    ['What it cost', 'total', { when: only('asset.acquire') }],
    ['Paid from', 'asset.source_name', { when: only('asset.acquire') }],
    ['What it brought (0 if nothing)', 'total', { when: only('asset.dispose') }],
    ['Paid into', 'asset.source_name', { when: only('asset.dispose') }],
  ],
};

/**
 * The amount rows are a rest argument, so bankreview and bankopening, which ask for no amount,
 * pass the date label alone. Any amount stands between the date and the accounts.
 */
const banking = (date: string, ...amount: readonly Term[]): DraftTerms => ({
  terms: [
    [date, 'date'],
    ...amount,
    ['Account {number} name', 'lines.*.account_name'],
    ['Fee of the bank', 'bank.transfer_fee', { when: only('bank.transfer') }],
  ],
});

/**
 * The two accounts are addressed by index, unlike the lines.* pattern in banking, so the table has
 * exactly two account rows. Extra rows follow them.
 */
const recognition = (...others: readonly Term[]): DraftTerms => ({
  terms: [
    ['Effective date', 'date'],
    ['Amount', 'total'],
    ['First account', 'lines.0.account_name'],
    ['Second account', 'lines.1.account_name'],
    ...others,
  ],
});
/**
 * A recognitionschedule command without a recurrence shows only the four rows that every
 * recognition table has.
 */
const recurs = ({ recurrence }: Command) => Boolean(recurrence);

/**
 * Spread into period, budget and opening, which add only their terms, so a flag changed here
 * changes for all three.
 */
const ADMINISTRATION = { answers: true, isTyped: true, keepsDay: true } as const;

/** Of the bookkeeper's work, of reports and of the trades. */
export const BOOK_TERMS = {
  period: { ...ADMINISTRATION, terms: [['Which period', 'administration.period_name']] },
  budget: {
    ...ADMINISTRATION,
    terms: [
      ['Account', 'administration.account_name'],
      ['Most in a month', 'total'],
      ['Budget month', 'administration.month'],
    ],
  },
  opening: {
    ...ADMINISTRATION,
    terms: [
      ['Account', 'administration.account_name'],
      ['Amount at the beginning', 'total'],
      ['Opening date', 'date'],
      ['Side (debit / credit)', 'administration.side'],
    ],
  },
  journalreview: { terms: [['Number of the entry', 'reference']] },
  report: REPORT,
  manufacturing: MANUFACTURING,
  serviceworkflow: SERVICE,
  payroll: PAYROLL,
  liability: LIABILITY,
  asset: ASSET,
  assetjournal: ASSET,
  assetbill: ASSET,
  bankmove: banking('Movement date', ['Amount moved', 'total']),
  bankreview: banking('Statement ending date'),
  bankopening: banking('Movement date'),
  recognition: recognition(),
  recognitionschedule: recognition(
    ['Frequency (Weekly / Monthly / Quarterly / Yearly)', 'recurrence.frequency', { when: recurs, keepsEmpty: true }],
    ['How many times', 'recurrence.occurrences', { when: recurs, keepsEmpty: true }],
  ),
  staffexpense: recognition(['Staff member name', 'party_name']),
} satisfies Partial<Record<Adapter, DraftTerms>>;
