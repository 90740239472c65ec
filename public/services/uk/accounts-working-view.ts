/*
 * Draws a retained accounts working from its untyped payload as tables and notes, appended to the
 * parent in the order they are to be read: controls, inventory, figures, disclosures, statements,
 * schedules, then evidence effects. Each part is narrowed with fieldsOf or rowsIn just before it
 * is drawn, so a list that did not come leaves its table or section without rows. Nothing is added
 * up or compared here: a figure is either printed as it came or handed to the amount helper. No
 * state is kept between the parts, so the order of calls decides only the order on the page.
 */
import { fieldsOf, isList, isText } from '../answers/answer-reading.ts';
import { inWords } from './fields.ts';
import type { Fields, PreparationTools, WorkingView } from './preparation-tools.ts';

/** The retained working of statutory accounts. Every figure is the server's. */
export const drawAccountsWorking: WorkingView = (parent, { payload }, tools) => {
  const { table, note } = tools;
  const { controls, inventory_history, figures, disclosures, presentation, schedules, recognition_evidence } = payload;
  table(
    parent,
    'Financial controls at the accounts date',
    rowsIn(fieldsOf(controls).checks).map(({ name, balanced, message }) => [
      String(name),
      `${stateOf(balanced)} · ${message}`,
    ]),
  );
  drawInventory(parent, inventory_history, tools);
  const { current, comparative } = fieldsOf(figures);
  drawFigures(parent, 'current', fieldsOf(current), tools);
  if (comparative) drawFigures(parent, 'comparative', fieldsOf(comparative), tools);
  else {
    // Reached when comparative is null, missing or otherwise falsy. An empty object is truthy and
    // would get a table of its own instead.
    note(
      parent,
      'Comparative figures: not applicable — explicitly reviewed first accounts. No nil column was invented.',
    );
  }

  // The notes go into the section this returns, not into the parent. A reason is added only where
  // there is one, so a line has two or three parts.
  const states = tools.section(parent, 'Retained disclosure states');
  for (const { topic, state, reason } of rowsIn(disclosures)) {
    note(states, [inWords(topic), inWords(state), ...(reason ? [String(reason)] : [])].join(' · '));
  }
  note(
    parent,
    'Statutory readiness remains unverified. Review the framework, legal exemptions, source disclosures and every recognition/measurement gap.',
  );

  // Statements are an object keyed by name, so the order of its keys is the order of the tables
  // and the key itself goes into the caption.
  const { statements } = fieldsOf(fieldsOf(presentation).members);
  for (const [name, statement] of Object.entries(fieldsOf(statements))) {
    drawStatement(parent, name, fieldsOf(statement), tools);
  }
  // Only these four lists are drawn, in this order. One that is absent adds nothing, and each row
  // of the others gets a section of its own.
  for (const key of ['fixed_assets', 'reserves', 'dividends', 'balances']) {
    for (const row of rowsIn(fieldsOf(schedules)[key])) drawSchedule(parent, key, row, tools);
  }
  for (const { measurement_kind, effects } of rowsIn(fieldsOf(recognition_evidence).verified)) {
    table(
      parent,
      `Effective ${inWords(measurement_kind)} original effects`,
      rowsIn(effects).map(({ journal_id, line_id, caption, debit_minus_credit_minor }) => [
        `${journal_id} · ${line_id} · ${inWords(caption)}`,
        tools.amount(debit_minus_credit_minor),
      ]),
    );
  }
};

/**
 * What is not a list counts as an empty one, so callers can loop without checking first.
 */
const rowsIn = (value: unknown): Fields[] => (isList(value) ? value.map(fieldsOf) : []);

/**
 * Only the literal true and false are verdicts. Null, a missing value or the text "true" reads
 * "Not verified", so an absent check is shown neither as a pass nor as a difference.
 */
function stateOf(balanced: unknown): string {
  if (balanced === true) return 'Verified';
  return balanced === false ? 'Difference' : 'Not verified';
}

function drawInventory(parent: HTMLElement, history: unknown, { table, note }: PreparationTools): void {
  if (!history) {
    note(
      parent,
      'Dated inventory evidence is unavailable in this retained revision. Prepare a current working before relying on it.',
    );
    return;
  }
  const { as_of, ledger_cost_value, movement_cost_value, difference, reconciliation_status, snapshot_revision } =
    fieldsOf(history);
  // Compares with null instead of testing for truth, because zero is a real result: a difference
  // of 0 reads "GBP 0", while null takes the other wording.
  const pounds = (value: unknown, otherwise: string) => (value === null ? otherwise : `GBP ${value}`);
  table(parent, `Dated inventory evidence · ${as_of}`, [
    ['Inventory ledger', `GBP ${ledger_cost_value}`],
    ['Original dated movement cost', pounds(movement_cost_value, 'Unavailable — currency evidence needs review')],
    ['Difference', pounds(difference, 'Not verified')],
    ['Reconciliation', inWords(reconciliation_status)],
  ]);
  note(parent, `Dated inventory evidence revision: ${snapshot_revision}`).classList.add('uk-code');
}

/**
 * The totals are shown as they come. Only the opening and closing equity, whose fields end in
 * _minor, go through amount.
 */
function drawFigures(parent: HTMLElement, name: string, figures: Fields, { table, amount }: PreparationTools): void {
  const { from, to } = figures;
  const result = fieldsOf(figures.profit_and_loss);
  const position = fieldsOf(figures.balance_sheet);
  const equity = fieldsOf(figures.equity_changes);
  table(parent, `${name} · GBP · ${from} to ${to}`, [
    ['Income', result.total_income],
    ['Expenses', result.total_expense],
    ['Profit', result.net_profit],
    ['Assets', position.total_assets],
    ['Liabilities', position.total_liabilities],
    ['Equity including retained profit', position.total_equity],
    ['Opening equity', amount(equity.opening_minor)],
    ['Closing equity', amount(equity.closing_minor)],
  ]);
}

function drawStatement(parent: HTMLElement, name: string, { lines }: Fields, tools: PreparationTools): void {
  // Null means no figure was given and gets words; a zero still goes through amount and appears as
  // a figure.
  const amountOr = (value: unknown, otherwise: string) => (value === null ? otherwise : tools.amount(value));
  tools.table(
    parent,
    `Ordered ${name} review · GBP pence`,
    rowsIn(lines).map(({ concept, current_minor, comparative_minor }) => [
      inWords(concept),
      `${amountOr(current_minor, 'Not looked at yet')} · comparative ${amountOr(comparative_minor, 'Not provided')}`,
    ]),
  );
}

function drawSchedule(
  parent: HTMLElement,
  key: string,
  row: Fields,
  { section, table, note, amount }: PreparationTools,
) {
  const { asset_class, name, reference, topic, reviewer, source_reference, evidence_sha256 } = row;
  // The first of these that is not empty names the section: a row without an asset_class but with
  // a name is headed by the name, and the topic is used last.
  const group = section(parent, `${inWords(key)} · ${asset_class || name || reference || inWords(topic)}`);
  // The four kinds of schedule have different fields, so amounts are found by suffix and must be
  // text. With cost_minor "12500", other_minor null and count "3", only cost_minor becomes a row.
  const amounts = Object.entries(row).filter(([field, value]) => field.endsWith('_minor') && isText(value));
  table(
    group,
    'Retained exact schedule',
    amounts.map(([field, value]) => [inWords(field), amount(value)]),
  );
  for (const { journal_id, line_id, component, debit_minus_credit_minor } of rowsIn(row.source_lines)) {
    const facts = [`Original journal ${journal_id}`, `line ${line_id}`, component, amount(debit_minus_credit_minor)];
    note(group, facts.join(' · ')).classList.add('uk-code');
  }
  note(group, `Reviewer ${reviewer} · ${source_reference} · evidence ${evidence_sha256}`).classList.add('uk-code');
}
