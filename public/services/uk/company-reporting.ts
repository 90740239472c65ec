/*
 * Draws the form for a company's accounts periods and reporting framework, and turns what is typed
 * back into one plain record. Kept unsent data fills the fields first, and the stored profile does
 * so where there is none. The period rows are built before the three lists that choose among them,
 * because those lists offer the rows' ids and labels. Each part draws its fields at once and hands
 * back a reader, and the function given to `finish` calls the readers and joins their results. A
 * typed amount that can't be held exactly makes its reader throw, so no record comes out.
 */
import { getCurrency } from '../../../packages/shared/currency.ts';
import { decimalUnits } from '../../../packages/shared/exact-text.ts';
import { MoneyValue } from '../../../packages/shared/money.ts';
import { element } from '../../core/element.ts';
import {
  MOST_PERIODS,
  type UKReporting,
  type UKReportingPeriod,
  type UKSizeEvidence,
} from '../../shared/uk/company-data.ts';
import type { Fields } from '../answers/answer-reading.ts';
import { type CompanyView, readSource, textOrNull } from './company-form.ts';

/**
 * Partial on two levels, since the same type has to cover a stored profile and kept form data in
 * which fields, or whole groups of them, may be absent.
 */
type Known = Partial<Omit<UKReporting, 'eligibility' | 'uncertainties'>> & {
  readonly eligibility?: Partial<UKReporting['eligibility']>;
  readonly uncertainties?: Partial<UKReporting['uncertainties']>;
};

/** Which framework the accounts follow, for which periods, and what shows that the company may use it. */
export function reportingSection(view: CompanyView): void {
  const { frame, profile } = view;
  // Kept data wins as a whole: it isn't merged field by field with the profile, so a field missing
  // from it shows its default and not the stored value.
  const known = (view.kept('reporting')?.data ?? profile.reporting) as Known;
  const { form, finish } = view.form('reporting', 'Accounts periods and framework review');
  const grid = frame.grid(form);
  const framework = frame.select(
    grid,
    'Reporting framework',
    [
      ['not_assessed', 'Not assessed'],
      ['FRS_105', 'FRS 105 — eligibility review required'],
      ['FRS_102_1A', 'FRS 102 Section 1A — eligibility review required'],
      ['FRS_102_FULL', 'FRS 102 full'],
    ],
    known.framework ?? 'not_assessed',
  );
  const edition = frame.field(grid, 'Framework edition and amendments reviewed', 'text', known.framework_version);
  const address = frame.field(grid, 'Framework source URI', 'url', known.framework_source_uri);
  const reference = frame.field(
    grid,
    'Declared accounting reference date (MM-DD)',
    'text',
    known.accounting_reference_date,
  );
  reference.placeholder = 'MM-DD';
  frame.note(
    form,
    'UK-adopted IFRS is unsupported. No standard adjustments, VAT/CT return, annualisation or filing deadline is calculated. FRS Periodic Review 2024 applicability is reviewed for periods beginning on or after 1 January 2026.',
  );

  // The rows must stand before `choice` is called below, because a saved period id can only be
  // selected once its row is in the list.
  const periods = periodRows(view, form, known);
  const chosen = frame.grid(form);
  const current = periods.choice(chosen, 'Current accounts period', known.current_period_id);
  const comparative = periods.choice(chosen, 'Comparative accounts period', known.comparative_period_id);
  const preceding = periods.choice(
    chosen,
    'Preceding financial year for size review',
    known.preceding_financial_year_id,
  );
  // Draws the section now, below the period lists; the returned function is the one that reads it
  // later.
  const readEligibility = eligibility(view, form, known);

  // The values are read when this function is called, not when it is made, so it sees the latest
  // edits. The spread parts bring their own keys: `periods` and `size_evidence` from the rows,
  // `eligibility` and `uncertainties` from the review.
  finish(() => ({
    framework: framework.value,
    framework_version: textOrNull(edition),
    framework_source_uri: textOrNull(address),
    accounting_reference_date: textOrNull(reference),
    ...periods.read(),
    current_period_id: textOrNull(current),
    comparative_period_id: textOrNull(comparative),
    preceding_financial_year_id: textOrNull(preceding),
    ...readEligibility(),
  }));
}

/**
 * What the period list needs of a row. `label` is the live input rather than its text, so that the
 * lists can show a name while it is being typed.
 */
interface PeriodRow {
  readonly kind: UKReportingPeriod['kind'];
  readonly id: string;
  readonly label: HTMLInputElement;
  read(): { readonly period: UKReportingPeriod; readonly size: UKSizeEvidence | null };
}

/** The declared periods, with what can be chosen from them. */
function periodRows(view: CompanyView, form: HTMLFormElement, known: Known) {
  const { frame } = view;
  // Rows stand in the order they were added, which is also the order in which the periods are read
  // out.
  const rows: PeriodRow[] = [];
  const choices: HTMLSelectElement[] = [];
  const list = element('div', { class: 'uk-history' });
  // A click on an add or remove button fires no change event of its own, so one is sent from the
  // form for whoever listens there or further up.
  const changed = () => form.dispatchEvent(new Event('change', { bubbles: true }));

  // Rebuilds the options of one list from the rows and puts the selection back. Corporation Tax
  // periods are left out, so a current, comparative or preceding period can only be an accounts
  // period.
  function offer(select: HTMLSelectElement, value: string): void {
    const offered = rows
      .filter(({ kind }) => kind === 'accounts')
      .map(({ id, label }) => element('option', { value: id }, label.value.trim() || 'Unnamed accounts period'));
    select.replaceChildren(element('option', { value: '' }, 'Not selected'), ...offered);
    select.value = value;
    // A value without a matching option leaves a select with nothing selected, at index -1. That
    // happens when the chosen period was removed, and the list then falls back to "Not selected".
    if (select.selectedIndex < 0) select.value = '';
  }

  // `select.value` is read before `offer` replaces the options, which is how the choice survives a
  // rename of any period.
  const refresh = () => {
    for (const select of choices) offer(select, select.value);
  };

  // Serves stored periods and new ones alike: with `period` it restores a row, without it it makes
  // an empty one. The limit holds for both, and a refused row changes nothing but the message.
  function add(kind: UKReportingPeriod['kind'], period?: UKReportingPeriod): void {
    if (rows.length >= MOST_PERIODS) {
      frame.say('At most thirty declared periods are supported.');
      return;
    }
    // A new row has no `period`, so it is compared with undefined and finds no stored evidence.
    const size = known.size_evidence?.find(({ period_id }) => period_id === period?.id);
    const { group, row } = periodRow(view, list, { kind, period, size });
    row.label.addEventListener('input', refresh);
    group.append(
      frame.button('Remove this period', () => {
        // The position is looked up at the click, since earlier removals may have moved the row.
        rows.splice(rows.indexOf(row), 1);
        group.remove();
        refresh();
        changed();
      }),
    );
    rows.push(row);
    refresh();
    // Restoring a stored period is not an edit: it sends no change event and doesn't take the
    // focus.
    if (period) return;
    changed();
    row.label.focus();
  }

  const actions = element('div', { class: 'toolbar' });
  actions.append(
    frame.button('Add accounts period', () => add('accounts')),
    frame.button('Add CT period', () => add('corporation_tax')),
  );
  form.append(actions, list);
  // No list has registered in `choices` yet, so the refreshes during this loop have nothing to
  // redraw.
  for (const period of known.periods ?? []) add(period.kind, period);

  return {
    // Makes a list with the periods known so far, selects the saved one, and registers it so that
    // later additions, renames and removals reach it.
    choice(parent: Element, label: string, value: string | null | undefined): HTMLSelectElement {
      const select = frame.select(parent, label, []);
      offer(select, value ?? '');
      choices.push(select);
      return select;
    },
    read(): Pick<UKReporting, 'periods' | 'size_evidence'> {
      // Each row is read once and then split in two. A row without size evidence adds nothing to
      // `size_evidence`, so that list can be shorter than `periods`; `period_id` links the two,
      // not the position.
      const read = rows.map((row) => row.read());
      return {
        periods: read.map(({ period }) => period),
        size_evidence: read.flatMap(({ size }) => size ?? []),
      };
    },
  };
}

interface KnownPeriod {
  readonly kind: UKReportingPeriod['kind'];
  readonly period: UKReportingPeriod | undefined;
  readonly size: UKSizeEvidence | undefined;
}

/**
 * Draws one period and returns its section beside the row, because the caller adds the remove
 * button to that section and takes it away again.
 */
function periodRow(view: CompanyView, list: Element, { kind, period, size }: KnownPeriod) {
  const { frame } = view;
  const isAccounts = kind === 'accounts';
  // A new period gets its id here, before any saving, so that the lists and its size evidence can
  // refer to it straight away.
  const id = period?.id ?? frame.platform.random.uuid();
  const group = frame.section(list, isAccounts ? 'Accounts period' : 'Separately declared CT period');
  group.dataset.ukPeriod = id;
  const grid = frame.grid(group);
  const label = frame.field(grid, 'Period label', 'text', period?.label, true);
  const start = frame.field(grid, 'Period start', 'date', period?.start, true);
  const end = frame.field(grid, 'Period end', 'date', period?.end, true);
  // Only accounts periods carry size evidence. For a Corporation Tax period the reader is null,
  // and `read` below gives a null size.
  const readSize = isAccounts ? sizeEvidence(view, group, size, period?.end) : null;
  const row: PeriodRow = {
    kind,
    id,
    label,
    // The end date is taken from the field at reading time, so amounts are converted for the day
    // now entered and not for the one first loaded.
    read: () => ({
      period: { id, kind, label: label.value.trim(), start: start.value, end: end.value },
      size: readSize?.(id, end.value) ?? null,
    }),
  };
  return { group, row };
}

/** How large the company was. What nobody entered stays unknown. */
function sizeEvidence(view: CompanyView, parent: Element, size: UKSizeEvidence | undefined, end: string | undefined) {
  const { frame } = view;
  const group = frame.section(parent, 'Size evidence for this financial year');
  const grid = frame.grid(group);
  // Turns stored minor units into the decimal text that is typed. A missing amount gives an empty
  // field, while a recorded zero is the non-empty string '0' and is still shown.
  const stored = (minor: string | null | undefined) =>
    size && minor ? MoneyValue.ofMinor(minor, size.currency, end).toDecimalString() : '';
  const code = frame.field(grid, 'Size evidence currency', 'text', size?.currency ?? 'GBP');
  code.maxLength = 3;
  const turnover = frame.field(grid, 'Annual turnover (source currency)', 'text', stored(size?.turnover_minor));
  const total = frame.field(
    grid,
    'Balance sheet total (source currency)',
    'text',
    stored(size?.balance_sheet_total_minor),
  );
  const employees = frame.field(grid, 'Average employees (blank means unknown)', 'text', size?.average_employees);
  // This only suggests a keyboard. The two amounts are checked by `minorIn` on reading; the
  // employee count is passed on as text.
  for (const field of [turnover, total, employees]) field.inputMode = 'decimal';
  frame.note(
    group,
    'Do not copy P&L turnover without reviewing the source period, annualisation and scope. Blank evidence stays unknown; it is never replaced by zero.',
  );
  const source = readSource(view, group, 'Size evidence', size?.source, false);

  // Reads the evidence for the period id and end date it is handed, as both belong to the row and
  // not to this section.
  return (period_id: string, lastDay: string): UKSizeEvidence | null => {
    const known = source.read();
    const entered = [turnover, total, employees].some(({ value }) => value.trim());
    const { source_reference, evidence_sha256, reviewer, source_effective_date } = known;
    // The currency doesn't count as an entry, because it is filled with GBP from the start. If it
    // counted, each untouched period would yield an evidence record full of nulls.
    if (!entered && !source_reference && !evidence_sha256 && !reviewer && !source_effective_date) return null;
    const currency = code.value.trim().toUpperCase();
    return {
      period_id,
      currency,
      turnover_minor: minorIn(turnover.value, currency, lastDay),
      balance_sheet_total_minor: minorIn(total.value, currency, lastDay),
      average_employees: textOrNull(employees),
      source: known,
    };
  };
}

/**
 * Converts typed text to whole minor units as a string, with no rounding. With two decimal places,
 * 12.50 becomes '1250', while 12.345 ends in the error. Blank text gives null, which means unknown
 * and not zero.
 */
function minorIn(text: string, currency: string, day: string): string | null {
  const typed = text.trim();
  // The lookup comes before the blank check, so a currency it refuses stops the reading even when
  // no amount was typed.
  const { exponent } = getCurrency(currency, day);
  if (!typed) return null;
  const minor = decimalUnits(typed, exponent);
  if (minor === undefined) {
    throw new Error(
      `Use an exact ${currency} amount with at most ${exponent} decimal places. No rounding was applied.`,
    );
  }
  return String(minor);
}

/**
 * Option values are strings, so the three answers are spelled out here and turned back by
 * `answerOf`.
 */
const ANSWERS = [
  ['', 'Unknown'],
  ['true', 'Yes — declared'],
  ['false', 'No — declared'],
] as const;

/**
 * Unknown stays null and apart from a declared no: '' gives null, 'true' gives true and 'false'
 * gives false.
 */
const answerOf = ({ value }: HTMLSelectElement) => (value === '' ? null : value === 'true');

function eligibility({ frame }: CompanyView, form: Element, known: Known): () => Fields {
  const { eligibility: review = {}, uncertainties: doubts = {} } = known;
  const group = frame.section(form, 'Eligibility evidence and uncertainty');
  const grid = frame.grid(group);
  const status = frame.select(
    grid,
    'Declared eligibility review',
    [
      ['not_assessed', 'Not assessed'],
      ['candidate', 'Candidate — not approved'],
      ['review_required', 'Review required'],
      ['reviewed_eligible', 'Reviewer recorded eligible — not certified'],
      ['reviewed_ineligible', 'Reviewer recorded ineligible'],
    ],
    review.status ?? 'not_assessed',
  );
  const reviewer = frame.field(grid, 'Eligibility reviewer', 'text', review.reviewer);
  const reasons = frame.field(group, 'Eligibility reasons', 'textarea', review.reasons);
  reasons.maxLength = 2000;
  const more = frame.grid(group);
  const reference = frame.field(more, 'Eligibility source reference', 'text', review.source_reference);
  const digest = frame.field(more, 'Eligibility evidence SHA-256', 'text', review.evidence_sha256);
  digest.maxLength = 64;
  const firstYear = frame.select(more, 'First financial year', ANSWERS, doubts.first_year);
  const excluded = frame.select(more, 'Excluded company category identified', ANSWERS, doubts.excluded_category);
  const scope = frame.select(
    more,
    'Company or group scope',
    [
      ['unknown', 'Unknown'],
      ['standalone', 'Standalone — declared'],
      ['group', 'Group — additional review required'],
    ],
    doubts.group_status ?? 'unknown',
  );
  const audit = frame.check(group, 'Audit exemption needs review', doubts.audit_exemption_uncertain);
  const annualised = frame.check(
    group,
    'Turnover annualisation needs review',
    doubts.turnover_annualisation_review_required,
  );
  // Both groups are written whole, with null for unknown answers. The digest is lowercased so that
  // the same hash has one spelling, and a blank one becomes null.
  return () => ({
    eligibility: {
      status: status.value,
      reviewer: textOrNull(reviewer),
      reasons: textOrNull(reasons),
      source_reference: textOrNull(reference),
      evidence_sha256: digest.value.trim().toLowerCase() || null,
    },
    uncertainties: {
      first_year: answerOf(firstYear),
      group_status: scope.value,
      excluded_category: answerOf(excluded),
      audit_exemption_uncertain: audit.checked,
      turnover_annualisation_review_required: annualised.checked,
    },
  });
}
