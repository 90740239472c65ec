import { type Fields, fieldsOf, isText } from '../../services/values/answer-reading.ts';
import type { Command } from '../../shared/instructions/command.ts';
import type { Adapter, Operation } from '../../shared/instructions/workflows.ts';
import type { DraftTerms, Term } from './draft-editor.ts';
import { except, only, WAYS } from './trade-terms.ts';

// Reports

const CLOSING = ['report.trial_balance', 'report.balance_sheet', 'report.aging', 'report.inventory'] as const;
const isClosing = only(...CLOSING);
const isStock = only('report.inventory');

/** A report has one way to name its time. */
const isPreset = ({ report }: Command) => Boolean(report?.preset);
const isMonth = (command: Command) => !isPreset(command) && Boolean(command.report?.month);
const isDays = (command: Command) => !isPreset(command) && !isMonth(command);

const REPORT: DraftTerms = {
  answers: true,
  keepsDay: true,
  begin(edited, { draft, date }) {
    const { from, to, as_of, preset, month } = edited.report ?? {};
    if (from || to || as_of || preset || month || isStock(edited)) return;
    const filters = draft && 'report_filters' in draft ? draft.report_filters : undefined;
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
      const when = (command: Command) => isDays(command) && except(...CLOSING, 'report.ledger')(command);
      return [end === 'from' ? 'From' : 'To', `report.${end}`, { when }];
    }),
    [
      'Actual aging report',
      'report.type',
      { when: only('report.aging'), choices: { customer: 'Customer receivables', supplier: 'Supplier payables' } },
    ],
  ],
};

// Work of a trade

const BOM: readonly Operation[] = ['manufacturing.bomrevision', 'manufacturing.bomedit', 'manufacturing.bomactivate'];
const produces = only('manufacturing.produce');
const reverses = only('manufacturing.completionreverse');
const MANUFACTURING: DraftTerms = {
  needs: 'manufacturing',
  terms: [
    ['Planning horizon (whole days)', 'manufacturing.basis', { when: only('manufacturing.mrp') }],
    ['Effective date', 'date', { when: except('manufacturing.mrp', ...BOM) }],
    // Whoever named the order chooses among what came of it.
    ['Actual completion:', 'reference', { when: (command) => reverses(command) && !!command.reference, isFixed: true }],
    ['Actual BOM name/code', 'manufacturing.bom_name', { when: only('manufacturing.produce', ...BOM) }],
    ['Production location name', 'manufacturing.location_name', { when: produces }],
    ['Planned quantity', 'manufacturing.quantity', { when: produces }],
    ['Planned finish', 'manufacturing.planned_end', { when: produces }],
    [
      'Actual order number',
      'manufacturing.order_name',
      { when: except('manufacturing.mrp', 'manufacturing.completionreverse', 'manufacturing.produce', ...BOM) },
    ],
    ['Actual component name', 'manufacturing.product_name', { when: only('manufacturing.issue') }],
    ['Quantity issued', 'manufacturing.quantity', { when: only('manufacturing.issue') }],
    ['Finished quantity', 'manufacturing.quantity', { when: only('manufacturing.complete') }],
    ['Actual minutes', 'manufacturing.minutes', { when: only('manufacturing.labor') }],
    ['Quoted rate per hour', 'manufacturing.rate', { when: only('manufacturing.labor') }],
    ['Actual basis quantity', 'manufacturing.basis', { when: only('manufacturing.overhead') }],
    ['Quoted rate per basis unit', 'manufacturing.rate', { when: only('manufacturing.overhead') }],
  ],
};

const books = only('service.booking');
const isNewJob = only('service.jobcreate');
const isNewWork = only('service.jobcreate', 'service.booking');
const isTimed = only('service.booking', 'service.reschedule');
const SERVICE: DraftTerms = {
  keepsDay: true,
  terms: [
    ['Actual customer name', 'party_name', { when: isNewWork }],
    ['Actual service {number}', 'lines.*.item_name', { when: isNewWork }],
    ['Service quantity {number}', 'lines.*.quantity', { when: isNewJob }],
    ['Quoted net rate {number}', 'lines.*.unit_price', { when: isNewJob }],
    ['Draft job title', 'service.title', { when: isNewJob }],
    ['Actual practitioner name', 'service.staff_name', { when: books }],
    ['Starts at', 'service.starts_at', { when: isTimed }],
    ['Duration in whole minutes', 'service.duration_minutes', { when: isTimed }],
    ['Invoice date', 'date', { when: only('service.jobinvoice') }],
    [
      'Target job status',
      'service.status',
      {
        when: only('service.jobstatus'),
        isGiven: true,
        choices: {
          ...{ draft: 'Draft', scheduled: 'Scheduled', in_progress: 'In progress' },
          ...{ completed: 'Completed', cancelled: 'Cancelled' },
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
const PAYROLL: DraftTerms = {
  needs: 'payroll',
  // What was left open is shown as it goes to the form.
  begin(edited, { draft }) {
    // Where nothing else was said it is cash.
    const usual = pays(edited) && !edited.settlement ? { source: 'cash' } : {};
    const { amount, ...proposed }: Fields = { ...usual, ...fieldsOf(draft) };
    if (isText(amount)) edited.total ??= amount;
    for (const name of ['period_start', 'period_end', 'source'] as const) {
      const value = proposed[name];
      if (isText(value)) edited.payroll = { ...edited.payroll, [name]: edited.payroll?.[name] ?? value };
    }
  },
  terms: [
    ['Payment date', 'date', { when: only('payroll.run') }],
    ['Effective date', 'date', { when: except('payroll.run') }],
    ['Period start', 'payroll.period_start', { when: only('payroll.run') }],
    ['Period end', 'payroll.period_end', { when: only('payroll.run') }],
    ['Actual advance number or ID', 'reference', { when: only('payroll.advancereverse') }],
    ['Actual posted run number', 'payroll.run_name', { when: only('payroll.batch') }],
    ['Exact amount', 'total', { when: pays }],
    [
      'Employee name',
      'payroll.employee_name',
      { when: only('payroll.compensation', 'payroll.deductions', 'payroll.advance') },
    ],
    [
      'Run number',
      'payroll.run_name',
      { when: (command) => pays(command) && except('payroll.remit', 'payroll.advance')(command) },
    ],
    ['Recovery per run', 'payroll.installment', { when: only('payroll.advance') }],
    ['Payroll payment source', 'payroll.source', { when: pays, choices: WAYS }],
  ],
};

// Loans, assets and the business's own money

const ofKind =
  (...kinds: readonly string[]) =>
  ({ liability }: Command): boolean =>
    kinds.includes(liability?.kind ?? '');
const isOtherThan =
  (kind: string) =>
  (command: Command): boolean =>
    !ofKind(kind)(command);
const LIABILITY: DraftTerms = {
  needs: 'liability',
  terms: [
    ['Actual liability account name', 'liability.account_name'],
    ['Effective date', 'date'],
    ['Accrued interest', 'total', { when: ofKind('interest') }],
    ['Principal amount', 'total', { when: isOtherThan('interest') }],
    ['Cash/bank source name', 'liability.source_name', { when: isOtherThan('interest') }],
    ['Explicit interest (zero if none)', 'liability.interest', { when: ofKind('repay') }],
    ['Actual interest expense account name', 'liability.interest_account_name', { when: isOtherThan('borrow') }],
  ],
};

const registers = only('asset.create');
const ASSET: DraftTerms = {
  terms: [
    ['Asset name', 'asset.name'],
    ['Date in depreciation month', 'date', { when: only('asset.depreciate') }],
    ['Effective date', 'date', { when: except('asset.depreciate') }],
    ['Original cost', 'total', { when: registers }],
    ['Residual value', 'asset.residual', { when: registers }],
    ['Useful life in whole months', 'asset.useful_life_months', { when: registers }],
    ['Category', 'asset.category', { when: registers }],
    ['Exact NET acquisition cost', 'total', { when: only('asset.credit') }],
    ['Actual supplier name', 'party_name', { when: only('asset.credit') }],
    ['Quoted tax percentage (if stated)', 'tax_percent', { when: only('asset.credit') }],
    ['Posted acquisition journal reference (optional)', 'asset.source_name', { when: registers }],
    ['Acquisition amount', 'total', { when: only('asset.acquire') }],
    ['Actual payment source name', 'asset.source_name', { when: only('asset.acquire') }],
    ['Explicit proceeds (zero for write-off)', 'total', { when: only('asset.dispose') }],
    ['Proceeds account name', 'asset.source_name', { when: only('asset.dispose') }],
  ],
};

const banking = (date: string, ...amount: readonly Term[]): DraftTerms => ({
  terms: [
    [date, 'date'],
    ...amount,
    ['Account {number} name', 'lines.*.account_name'],
    ['Quoted transfer fee', 'bank.transfer_fee', { when: only('bank.transfer') }],
  ],
});

const recognition = (...others: readonly Term[]): DraftTerms => ({
  terms: [
    ['Effective date', 'date'],
    ['Exact amount', 'total'],
    ['Actual first account name', 'lines.0.account_name'],
    ['Actual second account name', 'lines.1.account_name'],
    ...others,
  ],
});
const recurs = ({ recurrence }: Command) => Boolean(recurrence);

const ADMINISTRATION = { answers: true, isTyped: true, keepsDay: true } as const;

/** Of the bookkeeper's work, of reports and of the trades. */
export const BOOK_TERMS = {
  period: { ...ADMINISTRATION, terms: [['Actual open period name', 'administration.period_name']] },
  budget: {
    ...ADMINISTRATION,
    terms: [
      ['Actual account name', 'administration.account_name'],
      ['Exact monthly cap', 'total'],
      ['Budget month', 'administration.month'],
    ],
  },
  opening: {
    ...ADMINISTRATION,
    terms: [
      ['Actual account name', 'administration.account_name'],
      ['Exact opening amount', 'total'],
      ['Opening date', 'date'],
      ['Opening side (debit / credit)', 'administration.side'],
    ],
  },
  journalreview: { terms: [['Actual manual journal reference', 'reference']] },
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
    ['Number of occurrences', 'recurrence.occurrences', { when: recurs, keepsEmpty: true }],
  ),
  staffexpense: recognition(['Staff member name', 'party_name']),
} satisfies Partial<Record<Adapter, DraftTerms>>;
