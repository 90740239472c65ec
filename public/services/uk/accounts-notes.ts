/*
 * Draws a form section for each disclosure topic and, when asked, turns its controls back into
 * plain data. Drawing a part returns a closure over its controls, so facts and disclosures give
 * what the form holds when they are called, not what was drawn. Topics that hang on the same
 * predicate share one answer, kept in step through a map of their selects. The details of a topic
 * come from a table keyed by topic, and a topic without an entry gets a narrative with amounts.
 */
import { DISCLOSURE_STATES, type Disclosure, type DisclosureData } from '../../shared/uk/accounts-data.ts';
import { fieldsOf } from '../answers/answer-reading.ts';
import { digitsField, savedRows, savedText, showIf, typed } from './accounts-fields.ts';
import { inWords } from './fields.ts';
import type { Column, Fields, PreparationTools } from './preparation-tools.ts';

/** A topic that the dated catalogue asks to be disclosed. */
export interface NoteTopic {
  readonly topic: string;
  readonly standard_paragraph: string;
  readonly legal_reference: string;
  /** The condition on which it hangs. One without any is always disclosed. */
  readonly predicate?: string | undefined;
}

const STATE_CHOICES = [
  ['unknown', 'Not provided'],
  ['not_applicable', 'Not applicable — reviewed reason'],
  ['nil', 'Reviewed nil — conditional topics only'],
  ['populated', 'Structured disclosure provided'],
] as const;

/**
 * The values are strings because a select holds only text. Reading turns 'true' and 'false' into
 * booleans and anything else into null.
 */
const FACT_CHOICES = [
  ['unknown', 'Not assessed'],
  ['true', 'Applies'],
  ['false', 'Does not apply — evidence required'],
] as const;

export interface Notes {
  facts(): Record<string, boolean | null>;
  disclosures(): Disclosure[];
}

/** What the notes of the accounts tell of each topic, beginning with the last draft. */
export function accountsNotes(
  tools: PreparationTools,
  parent: HTMLElement,
  topics: readonly NoteTopic[],
  saved: Fields,
): Notes {
  const savedFacts = fieldsOf(saved.facts);
  // If a topic was saved twice, the later note wins. A saved note whose topic is not among the
  // topics given is not drawn, so it is not read back either.
  const savedNotes = new Map(savedRows(saved, 'disclosures').map((note) => [note.topic, note]));
  const applicability = new Map<string, HTMLSelectElement[]>();

  function drawFact(group: HTMLElement, topic: string, predicate: string): void {
    // Only a missing or null fact becomes 'unknown'. A saved false survives the ?? and selects
    // 'false'.
    const { [predicate]: fact } = savedFacts;
    const control = tools.select(group, `Applicability: ${topic}`, FACT_CHOICES, String(fact ?? 'unknown'));
    const same = applicability.get(predicate) ?? [];
    // The listener looks the list up again at each change, so it also reaches selects drawn after
    // it. With two topics on one predicate, the first select is alone in the list when drawn, yet
    // a later change to it sets both.
    applicability.set(predicate, [...same, control]);
    // One condition has one answer, wherever it is given.
    control.addEventListener('change', () => {
      // Setting a value from a script fires no change event, so the listeners don't set each other
      // off.
      for (const other of applicability.get(predicate) ?? []) other.value = control.value;
    });
  }

  const readers = topics.map(({ topic, standard_paragraph, legal_reference, predicate }) => {
    const group = tools.section(parent, inWords(topic));
    tools.note(group, `${standard_paragraph} · ${legal_reference}`);
    // A topic without a predicate gets no applicability select and adds no key to the facts.
    if (predicate) drawFact(group, inWords(topic), predicate);
    return disclosure(tools, group, topic, savedNotes.get(topic) ?? {});
  });

  return {
    facts: () =>
      Object.fromEntries(
        [...applicability].map(([predicate, [control]]) => {
          const value = control?.value;
          return [predicate, value === 'true' || value === 'false' ? value === 'true' : null];
        }),
      ),
    disclosures: () => readers.map((read) => read()),
  };
}

/**
 * Draws everything at once and hides what the state doesn't call for, so text typed in the details
 * outlasts a switch of state and back.
 */
function disclosure(tools: PreparationTools, group: HTMLElement, topic: string, saved: Fields): () => Disclosure {
  const name = inWords(topic);
  const state = tools.select(group, `Evidence state: ${name}`, STATE_CHOICES, saved.state);
  const reason = tools.field(group, `Reason: ${name}`, 'textarea', saved.reason);
  const details = tools.section(group, `Disclosure details: ${name}`);
  // The table stands at the end of the module, which works because it is looked up only when a
  // topic is drawn, after the module has loaded.
  const readDetails = (DETAILS.get(topic) ?? narrative)(tools, details, fieldsOf(saved.data), name);
  const proof = tools.proof(group, `Disclosure review: ${name}`, saved);
  const show = () => {
    showIf(state.value === 'populated', details);
    showIf(state.value !== 'unknown', proof.el);
  };
  state.addEventListener('change', show);
  // Drawing fires no change event, so the saved state has to be applied once by hand.
  show();
  return () => {
    // Narrows the select's text to a known state; a value outside the list counts as 'unknown'.
    const chosen = DISCLOSURE_STATES.find((one) => one === state.value) ?? 'unknown';
    // Hidden parts are not read. Details count only for 'populated', so leftovers from an earlier
    // choice are dropped, and for 'unknown' the spread of false adds no review fields. A blank
    // reason becomes null.
    return {
      topic,
      state: chosen,
      data: chosen === 'populated' ? readDetails() : null,
      reason: reason.value.trim() || null,
      ...(chosen !== 'unknown' && proof.read()),
    };
  };
}

/**
 * Draws the details of one topic from its saved data and returns their reader, which runs only
 * while the state is 'populated'.
 */
type Details = (tools: PreparationTools, group: HTMLElement, saved: Fields, name: string) => () => DisclosureData;

const averageEmployees: Details = (tools, group, saved) => {
  const label = 'Average employees (exact decimal)';
  const employees = tools.field(group, label, 'text', saved.average_employees, true);
  // Only suggests a keyboard to the device. The figure stays text and is not checked here.
  employees.inputMode = 'decimal';
  return () => ({ average_employees: typed(employees) });
};

/**
 * Blank text is read as an empty string here, not as null.
 */
const offBalance: Details = (tools, group, saved) => {
  const nature = tools.field(group, 'Arrangement nature', 'textarea', saved.nature, true);
  const purpose = tools.field(group, 'Business purpose', 'textarea', saved.business_purpose, true);
  return () => ({ nature: nature.value.trim(), business_purpose: purpose.value.trim() });
};

const commitments: Details = (tools, group, saved) => {
  const grid = tools.grid(group);
  const pence = (label: string, value: unknown) => {
    const control = digitsField(tools, grid, `${label} (GBP pence)`, value);
    // Marks the control for the browser's own form validation; the reader below doesn't test for a
    // missing figure.
    control.required = true;
    return control;
  };
  const total = pence('Total commitments/contingencies', saved.total_minor);
  const pension = pence('Pension amount', saved.pension_minor);
  const ofGroup = pence('Group amount', saved.group_minor);
  const participating = pence('Participating-interest amount', saved.participating_interests_minor);
  const security = tools.field(group, 'Security and guarantees', 'text', saved.security);
  return () => ({
    total_minor: typed(total),
    pension_minor: typed(pension),
    group_minor: typed(ofGroup),
    participating_interests_minor: typed(participating),
    security: typed(security),
  });
};

/**
 * The keys name both the columns and the properties of the data read. Keeping them literal lets
 * listed give each row its exact type.
 */
const ADVANCE = [
  { key: 'director_reference', label: 'Director reference' },
  { key: 'amount_minor', label: 'Advance (GBP pence)' },
  { key: 'interest_rate', label: 'Interest rate (exact decimal)' },
  { key: 'conditions', label: 'Conditions' },
  { key: 'repaid_minor', label: 'Repaid (GBP pence)' },
  { key: 'written_off_minor', label: 'Written off (GBP pence)' },
  { key: 'waived_minor', label: 'Waived (GBP pence)' },
] as const satisfies readonly Column[];

const GUARANTEE = [
  { key: 'director_reference', label: 'Director reference' },
  { key: 'terms', label: 'Terms' },
  { key: 'maximum_liability_minor', label: 'Maximum liability (GBP pence)' },
  { key: 'paid_minor', label: 'Paid (GBP pence)' },
  { key: 'liability_incurred_minor', label: 'Liability incurred (GBP pence)' },
] as const satisfies readonly Column[];

const AMOUNT = [
  { key: 'caption', label: 'Caption' },
  { key: 'amount_minor', label: 'Signed amount (GBP pence)' },
] as const satisfies readonly Column[];

/** Rows with exactly these columns. */
function listed<const Columns extends readonly Column[]>(
  tools: PreparationTools,
  group: HTMLElement,
  label: string,
  columns: Columns,
  saved: unknown,
) {
  const rows = tools.schedule(group, label, columns, { saved });
  type Key = Columns[number]['key'];
  // Each row is built anew from the columns, so other properties of a row don't get into the data.
  // The cast is needed because Object.fromEntries forgets which keys it was given.
  return () =>
    rows
      .read()
      .map((row) => Object.fromEntries(columns.map(({ key }) => [key, savedText(row, key)])) as Record<Key, string>);
}

const directors: Details = (tools, group, saved) => {
  const advances = listed(tools, group, 'director advance', ADVANCE, saved.advances);
  const guarantees = listed(tools, group, 'director guarantee', GUARANTEE, saved.guarantees);
  return () => ({ advances: advances(), guarantees: guarantees() });
};

/**
 * Serves the topics that have no entry in DETAILS, hence the topic's name in its label.
 */
const narrative: Details = (tools, group, saved, name) => {
  const text = tools.field(group, `Narrative: ${name}`, 'textarea', saved.narrative);
  const amounts = listed(tools, group, 'disclosed amount', AMOUNT, saved.amounts);
  return () => ({ narrative: text.value.trim(), amounts: amounts() });
};

/**
 * Has to stay below the functions it lists: they are constants, and building the map before them
 * would throw as the module loads.
 */
const DETAILS: ReadonlyMap<string, Details> = new Map([
  ['average_employees', averageEmployees],
  ['off_balance_arrangements', offBalance],
  ['commitments_contingencies', commitments],
  ['director_advances_guarantees', directors],
]);
