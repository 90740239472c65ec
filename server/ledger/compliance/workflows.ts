/*
 * Describes the compliance cases as data and checks what is entered for them. An entry of
 * WORKFLOWS gives a kind of case its stages, its fields and what must be known at a stage; the
 * pages get the same entries as forms, without `needs` and `fixed`. A caller finds the entry by
 * its kind, asks `nextStates` where the case may go, and passes the data with the stage to
 * `readCaseData`. That function doesn't check whether the stage may follow the one before, so the
 * two belong together.
 */
import { day, flag, instant, list, Misfit, oneOf, record, text, whole } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import type { Reader } from '../../http/route.ts';

/** What the pages draw a form of. A kind of matter that the business keeps is one entry here. */
export interface Workflow {
  readonly kind: string;
  readonly label: string;
  /**
   * Must be one of `states`, or `nextStates` finds nothing to follow and the case can't move on.
   */
  readonly initial_state: string;
  /** A stage that no other follows closes the case. */
  readonly states: readonly { readonly state: string; readonly next: readonly string[] }[];
  readonly fields: readonly Field[];
  /** What must be known once a stage is reached. The fields that are `required` must be from the first one on. */
  readonly needs?: Readonly<Record<string, readonly string[]>>;
  /** What a case is about: another person is another case. */
  readonly fixed?: readonly string[];
}

/**
 * `max` is read for text, `options` for a select and `topics` for notes; the readers of the other
 * types ignore them.
 */
interface Field {
  readonly key: string;
  readonly label: string;
  /**
   * The types are the keys of READERS, so a field can't be declared with a type that nothing
   * reads.
   */
  readonly type: keyof typeof READERS;
  readonly required: boolean;
  readonly max?: number;
  readonly options?: readonly string[];
  readonly topics?: readonly string[];
}

export type CaseData = Readonly<Record<string, unknown>>;

/**
 * A field is optional unless `more` says otherwise, because `more` is spread last. WORKFLOWS calls
 * this and the helpers below while the module loads, so they must stand above it.
 */
const field = (key: string, label: string, type: Field['type'], more: Partial<Field> = {}): Field => ({
  key,
  label,
  type,
  required: false,
  ...more,
});
const REQUIRED = { required: true } as const;
/**
 * The limit of 200 gives way to a `max` in `more`, as with the 1000 of a note.
 */
const reference = (key: string, label: string, more: Partial<Field> = {}) =>
  field(key, label, 'text', { max: 200, ...more });

/**
 * The first name in each tuple is the stage and the rest are what may follow: ['assessed',
 * 'reported', 'closed'] becomes { state: 'assessed', next: ['reported', 'closed'] }, and
 * ['closed'] gets an empty `next`.
 */
const steps = (...states: readonly [state: string, ...next: string[]][]) =>
  states.map(([state, ...next]) => ({ state, next }));

/** Ticked where a return was filed as it had been prepared, and something was entered for its days meanwhile. */
export const COUNTS_LATER = 'What was entered since it was prepared counts in the next return';

/**
 * The kinds, states and keys are also names in stored cases. The retention plan, for one, looks in
 * SQL for 'retention_policy', 'withdrawn', `retain_months` and `effective_from`, so a key renamed
 * here must be renamed there too.
 */
export const WORKFLOWS: readonly Workflow[] = [
  {
    kind: 'privacy_request',
    label: 'Privacy request',
    initial_state: 'received',
    states: steps(
      ['received', 'identity_verified', 'on_hold', 'refused'],
      ['identity_verified', 'fulfilled', 'on_hold', 'refused'],
      ['on_hold', 'identity_verified', 'refused'],
      ['fulfilled'],
      ['refused'],
    ),
    fields: [
      field('request_type', 'What is asked for', 'select', {
        ...REQUIRED,
        options: ['access_contact', 'erase_contact'],
      }),
      field('party_id', 'Customer or supplier', 'subject', REQUIRED),
      field('received_on', 'Received on', 'date', REQUIRED),
      field('due_on', 'Response due on', 'date'),
      reference('identity_reference', 'How the identity was checked'),
      field('legal_hold', 'A legal hold applies', 'checkbox'),
      field('export_digest', 'Export digest', 'digest'),
      reference('delivery_reference', 'How the answer was delivered'),
      reference('note', 'Note', { max: 1000 }),
    ],
    needs: { identity_verified: ['identity_reference'], fulfilled: ['identity_reference'], refused: ['note'] },
    fixed: ['request_type', 'party_id'],
  },
  {
    kind: 'privacy_incident',
    label: 'Privacy incident',
    initial_state: 'discovered',
    states: steps(['discovered', 'assessed'], ['assessed', 'reported', 'closed'], ['reported', 'closed'], ['closed']),
    fields: [
      reference('summary', 'What happened', { ...REQUIRED, max: 1000 }),
      field('discovered_at', 'Discovered at', 'datetime', REQUIRED),
      field('assessment_due_at', 'Assessment due at', 'datetime'),
      field('people_affected', 'People affected', 'integer'),
      reference('assessment', 'Assessment', { max: 1000 }),
      reference('report_reference', 'Reference of the report'),
      field('evidence_digest', 'Evidence digest', 'digest'),
    ],
    needs: { assessed: ['assessment'], reported: ['report_reference'] },
  },
  {
    kind: 'retention_policy',
    label: 'Contact retention policy',
    initial_state: 'in_force',
    states: steps(['in_force', 'revised', 'withdrawn'], ['revised', 'revised', 'withdrawn'], ['withdrawn']),
    fields: [
      field('retain_months', 'Months to keep contacts after the last activity', 'integer', REQUIRED),
      field('effective_from', 'Effective from', 'date', REQUIRED),
      field('effective_to', 'Effective to', 'date'),
      reference('source_reference', 'Where the policy is written', REQUIRED),
    ],
  },
  {
    kind: 'accounting_review',
    label: 'Statement review',
    initial_state: 'prepared',
    states: steps(['prepared', 'reviewed', 'withdrawn'], ['reviewed'], ['withdrawn']),
    fields: [
      field('from', 'Current period start', 'date', REQUIRED),
      field('to', 'Current period end', 'date', REQUIRED),
      field('compare_from', 'Earlier period start', 'date'),
      field('compare_to', 'Earlier period end', 'date'),
      field('report_digest', 'Report digest', 'digest', REQUIRED),
      field('disclosures', 'Disclosures', 'notes', {
        topics: ['accounting_policies', 'going_concern', 'related_parties', 'contingencies', 'later_events'],
      }),
      reference('reviewer', 'Reviewer'),
      field('evidence_digest', 'Evidence digest', 'digest'),
    ],
    needs: { reviewed: ['reviewer'] },
  },
  {
    kind: 'filing_evidence',
    label: 'Filing evidence',
    initial_state: 'prepared',
    // Whoever recorded a filing by mistake takes the record back. What was filed with the tax office stays filed there.
    states: steps(
      ['prepared', 'filed', 'withdrawn'],
      ['filed', 'acknowledged', 'withdrawn'],
      ['acknowledged', 'withdrawn'],
      ['withdrawn'],
    ),
    fields: [
      field('country_code', 'Country code', 'text', { ...REQUIRED, max: 2 }),
      field('period_start', 'Period start', 'date', REQUIRED),
      field('period_end', 'Period end', 'date', REQUIRED),
      field('working_digest', 'Working paper digest', 'digest', REQUIRED),
      field('filed_on', 'Filed on', 'date'),
      reference('filing_reference', 'Reference of the filing'),
      field('receipt_digest', 'Receipt digest', 'digest'),
      field('counts_later', COUNTS_LATER, 'checkbox'),
    ],
    needs: { filed: ['filed_on', 'filing_reference'], acknowledged: ['filed_on', 'filing_reference'] },
  },
];

/** The forms as the pages draw them. */
export const tellForms = () => ({
  forms: WORKFLOWS.map(({ needs: _needs, fixed: _fixed, ...form }) => form),
});

/**
 * Refuses an unknown kind instead of returning nothing, so callers can use the result unchecked.
 */
export const findWorkflow = (kind: string): Workflow =>
  WORKFLOWS.find((workflow) => workflow.kind === kind) ??
  refuse(422, 'INVALID_FIELD', 'There is no such workflow.', { field: 'kind' });

/**
 * An unknown stage gives the same empty list as a closed one: nothing may follow it.
 */
export const nextStates = ({ states }: Workflow, state: string): readonly string[] =>
  states.find((one) => one.state === state)?.next ?? [];

const MOST_MONTHS = 1200;

/** A statement's digest is half as long as a file's. */
const digest: Reader<string> = (value) => {
  // Pasted digests may carry spaces around them; the trimmed text is what is checked and kept.
  const given = text(64)(value).trim();
  // Exactly 32 or 64 lowercase hex digits pass. 48 digits or capital letters don't.
  if (!/^(?:[0-9a-f]{32}){1,2}$/.test(given)) throw new Misfit('must be the digest of a file');
  return given;
};

const subject: Reader<string> = (value) => {
  // Only the form of the id is checked here, not whether such a party exists.
  const id = text(64)(value).trim();
  if (!id) throw new Misfit('must be chosen from the list');
  return id;
};

/**
 * Each entry makes a reader from the field's own settings. They are made when `readCaseData` runs,
 * which is why this table may stand below WORKFLOWS.
 */
const READERS = {
  text: ({ max = 200 }: Field) => text(max),
  date: () => day,
  datetime: () => instant,
  // The months have a tighter limit than other whole numbers, since the retention plan counts back
  // from a day by them.
  integer: ({ key }: Field) => whole({ max: key === 'retain_months' ? MOST_MONTHS : 1_000_000_000 }),
  checkbox: () => flag,
  select: ({ options = [] }: Field) => oneOf(...options),
  digest: () => digest,
  subject: () => subject,
  // The list can hold no more notes than there are topics, five for a statement review. A field
  // without topics takes no note at all.
  notes: ({ topics = [] }: Field) =>
    list(record({ topic: oneOf(...topics), note: text(2000, { min: 1 }) }), { max: topics.length }),
} satisfies Record<string, (field: Field) => Reader<unknown>>;

/**
 * False and 0 are not empty: an unticked box or a count of nobody is an answer and is kept.
 */
const isEmpty = (value: unknown) =>
  value === undefined || value === null || (typeof value === 'string' && value.trim() === '');

/** What was recorded, exactly: a key that the workflow doesn't know is refused, since the answer couldn't prove it. */
export function readCaseData({ fields, needs = {} }: Workflow, state: string, given: CaseData): CaseData {
  // Goes before the reading of the fields, because the loop below goes through the known fields
  // only and would drop an unknown key without a word.
  const unknown = Object.keys(given).find((key) => !fields.some((one) => one.key === key));
  if (unknown !== undefined) throw new Misfit('is not part of this workflow', [unknown]);
  // Only the needs of this very stage count, nothing is carried over from earlier ones. That is
  // why 'acknowledged' repeats what 'filed' needs.
  const needed = needs[state] ?? [];
  return Object.fromEntries(
    fields.flatMap((one) => {
      // Only what was given itself counts, not something inherited from the prototype.
      const value = Object.hasOwn(given, one.key) ? given[one.key] : undefined;
      // Emptiness is settled before the reader runs, so an optional field left blank isn't refused
      // for its format.
      if (isEmpty(value)) {
        if (one.required || needed.includes(one.key)) {
          // The refusal names the field by its label for the person and by its key for the page.
          refuse(422, 'INVALID_FIELD', ['Fill in "{field}" first.', { field: one.label }], { field: one.key });
        }
        // An empty optional field leaves no key behind, so the stored data has no blanks, and SQL
        // that reads such a key gets NULL.
        return [];
      }
      try {
        return [[one.key, READERS[one.type](one)(value)]];
      } catch (error) {
        // The label is put in front of the path, so a fault deep inside a list of notes still
        // tells which field it is in. Other errors pass through unchanged.
        throw error instanceof Misfit ? new Misfit(error.fault, [one.label, ...error.path]) : error;
      }
    }),
  );
}
