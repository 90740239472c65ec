/*
 * Builds the form for the draft and turns its controls into one record when it is saved. Each part
 * (company facts, adjustments, two registers, proof, reliefs) draws its controls at once and hands
 * back something to read later, so no value is taken before the callback given to `readBy` runs.
 * That callback reads the shared proof first, because the evidence made from it goes into the
 * facts and into each adjustment. The lists at the end supply the options and the columns, and the
 * column keys become member names in the record.
 */
import type { CTDraft } from '../../shared/uk/ct-data.ts';
import { fieldsOf, isList } from '../answers/answer-reading.ts';
import { exactPence, savedRows, typed } from './accounts-fields.ts';
import { mountUKCTEvidence } from './ct-evidence.ts';
import { lineFinder, periodFinder } from './ct-finders.ts';
import type { Choices, Column, Fields, PreparationEditor } from './preparation-tools.ts';

/**
 * The draft of a company's Corporation Tax: what the server needs beside its own ledger, each with its evidence. Nothing is
 * calculated here.
 */
export function editCT(editor: PreparationEditor): void {
  const { context, period, saved, tools, openForm } = editor;
  const form = openForm('Save CT computation draft');
  const { fields } = form;
  // A function comes back here, not a record: the evidence that the facts must carry is only known
  // once the proof has been read.
  const facts = companyFacts(editor, fields);
  tools.note(
    fields,
    'Accounting profit before tax comes from the server’s canonical ledger. The explicitly mapped CT expense is added back; no journal is silently excluded. VAT and CT accounts remain separate. Ordinary capital allowances and losses require source-bound external assessments. Complex regimes and deferred tax remain unavailable.',
  );

  // `lineFinder` is called once for the whole schedule, so its rows share one reading of the
  // journals instead of fetching them for each adjustment.
  const adjustments = tools.schedule(fields, 'tax adjustment', ADJUSTMENT, {
    saved: saved.adjustments,
    ids: true,
    help: lineFinder(editor),
  });
  // The period finder keeps no state between rows, so one instance can serve both registers.
  const findPeriod = periodFinder(editor);
  // Both registers have the same columns and the same help and differ only in their label and the
  // saved member they start from. The union type of `key` makes a misspelt member a compile error.
  const register = (label: string, key: 'loss_register' | 'allowance_register') =>
    tools.schedule(fields, label, REGISTER, { saved: saved[key], ids: true, help: findPeriod });
  const lossRegister = register('loss register', 'loss_register');
  const allowanceRegister = register('allowance register', 'allowance_register');

  const proof = tools.proof(fields, 'CT preparation', saved);
  // No saved state is passed for this box, unlike the associates box in `companyFacts`, which gets
  // one from the draft.
  const attested = tools.check(
    fields,
    'Reviewed evidence covers the company, period, associates, distributions and each declared adjustment',
  );
  attested.required = true;
  const reliefs = mountUKCTEvidence(fields, { saved, context, helpers: tools });

  // The return type takes its names from `CTDraft` but leaves each value unknown. A member missing
  // here fails to compile, while the contents are passed on unjudged.
  form.readBy((): { [Name in keyof CTDraft]: unknown } => {
    const reviewed = proof.read();
    // The proof is used in two shapes. Company facts and adjustments carry it nested as
    // `evidence`, with the review state added; register rows and the draft itself have its members
    // spread among their own, without that state.
    const evidence = { ...reviewed, review_state: attested.checked ? 'reviewed' : 'unreviewed' };
    // These two are taken out only to set their place in the record, after the adjustments. Their
    // values go in unchanged.
    const { losses, capital_allowances, ...company } = facts(evidence);
    // Each adjustment gets the dates of the whole tax period, not the date of its journal. For a
    // period from 2025-04-01 to 2026-03-31, a cost posted in June still carries those two days.
    const days = { period_start: period.start, period_end: period.end };
    // Register rows have no column for a status, so each one is sent with this fixed value. It is
    // spread after the row and would win over a member of the same name.
    const status = 'reviewed_unsupported';
    return {
      period_id: period.id,
      foundation_revision: context.foundation_revision,
      ...company,
      adjustments: adjustments.read().map((row) => ({ ...row, ...days, evidence })),
      losses,
      capital_allowances,
      loss_register: lossRegister.read().map((row) => ({ ...row, status, ...reviewed })),
      allowance_register: allowanceRegister.read().map((row) => ({ ...row, status, ...reviewed })),
      ...reliefs.read(),
      ...reviewed,
    };
  });
}

/** What is reviewed of the company and its period. All of it rests on the same evidence. */
function companyFacts({ context, saved, tools }: PreparationEditor, parent: HTMLElement) {
  const grid = tools.grid(parent);
  // Most reviewed facts lie one level down in the draft, such as `saved.company.residence`. The
  // two account ids and the distributions lie at the top and are read from `saved` directly.
  const kept = (key: string) => fieldsOf(saved[key]);

  const dedicated = fieldsOf(context.dedicated_accounts);
  // Offers only the accounts that the context names for this role. With accounts a1 and a2 and
  // `ids` holding a1, the list has a1 alone; if `ids` isn't a list, it has none. The ids are
  // compared without conversion, so both sides must have the same type.
  const account = (label: string, key: string, ids: unknown) => {
    const choices = savedRows(context, 'accounts')
      .filter(({ id }) => isList(ids) && ids.includes(id))
      .map(({ id, code, name }) => [String(id), `${code} · ${name}`] as const);
    // The select is still drawn after this note, with just its blank choice, so the reader below
    // has a control to read in either case.
    if (choices.length === 0) tools.note(parent, `${label}: add one in Chart of Accounts first.`);
    return tools.select(grid, label, [['', 'Choose a dedicated account'], ...choices], saved[key], true);
  };
  const expense = account('Dedicated Corporation Tax expense account', 'tax_expense_account_id', dedicated.expense);
  const payable = account('Dedicated Corporation Tax payable account', 'ct_payable_account_id', dedicated.payable);
  const commenced = tools.field(
    grid,
    'Evidenced trade commencement date',
    'date',
    kept('period_evidence').trade_commenced_on,
    true,
  );
  const residence = tools.select(grid, 'Reviewed tax residence', RESIDENCES, kept('company').residence);
  const regime = tools.select(grid, 'Reviewed company regime', REGIMES, kept('company').regime);
  const { count, unchanged_throughout_period: isUnchanged } = kept('associated_companies');
  const associates = tools.field(grid, 'Other qualifying associated companies (distinct count)', 'text', count, true);
  associates.inputMode = 'numeric';
  // Only a real `true` ticks the box. A missing member, the text "true" or the number 1 leaves it
  // empty.
  const unchanged = tools.check(grid, 'Associates unchanged throughout any 2023 transition', isUnchanged === true);
  const distributions = exactPence(
    tools.field(
      grid,
      'Reviewed non-excluded exempt distributions (GBP pence)',
      'text',
      saved.exempt_distributions_minor,
      true,
    ),
  );
  const losses = tools.select(grid, 'Trading losses review', LOSSES, kept('losses').state);
  const allowances = tools.select(grid, 'Capital allowances review', ALLOWANCES, kept('capital_allowances').state);

  // The same evidence object is put into each of these members, not a copy, so changing it through
  // one of them would change it in the others.
  return (evidence: Fields) => ({
    tax_expense_account_id: expense.value,
    ct_payable_account_id: payable.value,
    company: { residence: residence.value, regime: regime.value, evidence },
    period_evidence: { trade_commenced_on: commenced.value, evidence },
    exempt_distributions_minor: typed(distributions),
    profits_evidence: evidence,
    associated_companies: {
      count: typed(associates),
      basis: 'distinct_companies_in_period',
      unchanged_throughout_period: unchanged.checked,
      evidence,
    },
    losses: { state: losses.value, evidence },
    capital_allowances: { state: allowances.value, evidence },
  });
}

/**
 * In these lists the first text is the value that goes into the draft and the second is only
 * shown. Rewording a label is harmless to saved drafts, but changing a value leaves them without
 * their choice.
 */
const RESIDENCES: Choices = [
  ['unknown', 'Not looked at yet'],
  ['UK', 'UK resident'],
];
const REGIMES: Choices = [
  ['unknown', 'Not looked at yet'],
  ['ordinary_trading', 'Ordinary trading Ltd'],
  ['special', 'Special/group/investment regime — unsupported'],
];
const LOSSES: Choices = [
  ['unknown', 'Not assessed'],
  ['nil', 'Reviewed nil — no loss relief claimed'],
  ['reviewed_external', 'Reviewed external loss application'],
];
const ALLOWANCES: Choices = [
  ['unknown', 'Not assessed'],
  ['nil', 'Reviewed nil — no allowances claimed'],
  ['reviewed_external', 'Reviewed external allowance application'],
];

/**
 * `lineFinder` looks up five of these columns by key: the category, the sign, the amount and both
 * journal ids. Renaming one here means renaming it there too. The statutory basis is the one
 * column it doesn't fill.
 */
const ADJUSTMENT: readonly Column[] = [
  {
    key: 'adjustment_code',
    label: 'Adjustment category',
    choices: [
      ['accounting_depreciation', 'Accounting depreciation add-back'],
      ['disallowable_expense', 'Reviewed disallowable expense'],
      ['exempt_income', 'Reviewed exempt income'],
      ['unsupported', 'Other adjustment — unsupported'],
    ],
  },
  {
    key: 'sign',
    label: 'Adjustment direction',
    choices: [
      ['add', 'Add back to profit'],
      ['deduct', 'Deduct from profit'],
    ],
  },
  { key: 'amount_minor', label: 'Amount (GBP pence)', type: 'pence' },
  { key: 'statutory_basis', label: 'Reviewed statutory basis' },
  { key: 'transaction_reference', label: 'Original journal UUID', type: 'id' },
  { key: 'source_line_id', label: 'Original journal line UUID', type: 'id' },
];

/**
 * `periodFinder` fills `origin_period_id` by this key. The three amounts are entered separately;
 * the closing one isn't worked out from the opening and used ones.
 */
const REGISTER: readonly Column[] = [
  { key: 'origin_period_id', label: 'Origin period UUID', type: 'id' },
  { key: 'opening_minor', label: 'Opening unused amount (GBP pence)', type: 'pence' },
  { key: 'used_minor', label: 'Previously used (GBP pence)', type: 'pence' },
  { key: 'closing_minor', label: 'Retained carry-forward (GBP pence)', type: 'pence' },
  { key: 'statutory_basis', label: 'Eligibility/statutory basis' },
  { key: 'transaction_reference', label: 'Original asset/loss reference' },
];
