/*
 * Draws the relief applications of a tax draft and returns a function that reads them all as
 * records. `application` draws what both kinds share and leaves the rest to `allowance` or `loss`.
 * At each level the controls are drawn at once and a closure is returned that reads them later, so
 * a record holds what stands in the form at that moment. Amounts are entered and passed on; none
 * is derived from another.
 */
import { element } from '../../core/element.ts';
import type { AllowanceApplication, LossApplication, ReliefApplication } from '../../shared/uk/ct-data.ts';
import { refuse } from '../answers/answer-reading.ts';
import { LONG_LIST } from '../dialogs/narrow-choices.ts';
import { chooseLate } from './accounts-choices.ts';
import { penceField } from './accounts-evidence-parts.ts';
import { keptChoice, rowList, savedRows, typed } from './accounts-fields.ts';
import { type CTEvidenceOptions, periodField, reviewField, taxPeriods, type Unchecked } from './ct-evidence-fields.ts';
import type { Fields, PreparationTools } from './preparation-tools.ts';

/** Reliefs that were assessed outside, and how much of each this period uses. */
export function reliefApplications(
  parent: HTMLElement,
  { saved, context, helpers }: CTEvidenceOptions,
): () => Unchecked<ReliefApplication>[] {
  const group = helpers.section(parent, 'Structured relief applications');
  helpers.note(
    group,
    'Enter externally assessed ordinary-company relief with its original source and independent eligibility evidence. No allowance rate is calculated. Pool changes, group relief and complex loss regimes require external advice. Empty applications do not establish reviewed nil relief.',
  );
  const rows = rowList<Unchecked<ReliefApplication>>(helpers, group, {
    most: 100,
    full: () => {},
    isNumbered: false,
    remove: () => 'Remove relief application',
  });
  // A new application has no saved values, so `kept` is an empty record and its members read as
  // undefined.
  const add = (kind: Kind, kept: Fields = {}) => {
    // The buttons can outlive the business they were drawn for; a click then adds nothing.
    if (!helpers.active()) return;
    rows.add(TITLES[kind], (row) => application({ row, kind, kept, context, helpers }));
  };
  // Saved applications come first, in their saved order. `kindOf` runs before the row is added, so
  // an unknown kind is refused without leaving a half-drawn row.
  for (const kept of savedRows(saved, 'relief_applications')) add(kindOf(kept), kept);
  group.append(
    helpers.button('Add capital allowance application', () => add('capital_allowance')),
    helpers.button('Add brought-forward loss application', () => add('loss_brought_forward')),
  );
  // Handed over as a bare function, so `read` mustn't rely on `this`.
  return rows.read;
}

type Kind = ReliefApplication['kind'];

/**
 * Typed by `Kind`, so a new kind of relief doesn't compile until it has a title.
 */
const TITLES: Readonly<Record<Kind, string>> = {
  capital_allowance: 'Capital allowance application',
  loss_brought_forward: 'Brought-forward loss application',
};

const kindOf = ({ kind }: Fields): Kind =>
  kind === 'capital_allowance' || kind === 'loss_brought_forward'
    ? kind
    : refuse('The retained relief type is unavailable.');

/**
 * All that the parts of one row need, passed around whole so that `allowance`, `loss` and `pence`
 * can each take out what they use.
 */
interface Application {
  readonly row: HTMLFieldSetElement;
  readonly kind: Kind;
  readonly kept: Fields;
  readonly context: Fields;
  readonly helpers: PreparationTools;
}

function application(about: Application): () => Unchecked<ReliefApplication> {
  const { row, kind, kept, context, helpers } = about;
  // Fixed when the row is drawn, not when it is read. Reading a new application twice gives the
  // same id, and a saved one keeps the id it had.
  const id = String(kept.id ?? helpers.platform.random.uuid());
  // These two become the attributes `data-uk-ct-relief-id` and `data-uk-ct-relief-kind` on the
  // fieldset.
  row.dataset.ukCtReliefId = id;
  row.dataset.ukCtReliefKind = kind;
  helpers.note(row, `Retained application ID: ${id}`);
  const amounts = helpers.grid(row);
  const from = periodField(helpers, amounts, 'Original relief period', taxPeriods(context), kept.origin_period_id);
  const origin = pence(about, amounts, 'Original relief amount', 'origin_amount_minor');
  const external = pence(about, amounts, 'Previous use outside this register', 'external_previous_use_minor');
  const previous = pence(about, amounts, 'Previous use in other retained CT periods', 'previously_used_minor');
  const applied = pence(about, amounts, 'Applied this period', 'applied_minor');
  // Typed like the others and not calculated. With 100000 of original relief, 20000 and 10000 used
  // before and 30000 applied now, the form doesn't fill in 40000 by itself.
  const remaining = pence(about, amounts, 'Remaining original relief', 'remaining_minor');
  const eligibility = helpers.field(row, 'Eligibility assessment', 'textarea', kept.eligibility_basis, true);
  const basis = helpers.field(row, 'Statutory basis', 'textarea', kept.statutory_basis, true);
  // The kind is settled once for each row. Changing it means removing the application and adding
  // one of the other kind.
  const source = kind === 'capital_allowance' ? allowance(about) : loss(about);
  const review = reviewField(helpers, row, kept.review_state);
  const proof = helpers.proof(row, 'Relief application', kept);
  // Names must stay distinct among the shared members, the kind's own and the proof, because a
  // later spread replaces an earlier member of the same name.
  return () => ({
    id,
    kind,
    origin_period_id: from.value,
    origin_amount_minor: origin(),
    external_previous_use_minor: external(),
    previously_used_minor: previous(),
    applied_minor: applied(),
    remaining_minor: remaining(),
    eligibility_basis: eligibility.value.trim(),
    statutory_basis: basis.value.trim(),
    ...source(),
    review_state: review.value,
    ...proof.read(),
  });
}

/** What a kind of relief has beyond the others. */
type Own<Relief> = Unchecked<Omit<Relief, keyof AllowanceApplication & keyof LossApplication>>;

function allowance(about: Application): () => Own<AllowanceApplication> {
  const { row, kept, context, helpers } = about;
  const fields = helpers.grid(row);
  const journals = savedRows(context, 'source_entries');
  const journal = sourceField(helpers, fields, 'Original asset journal UUID', journals, kept.source_entry_id);
  // Holds the place of the line control, so that a redrawn one appears where the old one stood and
  // not after the fields that follow.
  const place = element('div', {});
  fields.append(place);
  // Lists the lines of the journal now chosen; an id that matches no journal is treated as a
  // record without lines. `saved` is given on the first drawing only, since an old line id
  // wouldn't belong to another journal.
  const drawLine = (saved?: unknown) => {
    place.replaceChildren();
    const lines = savedRows(journals.find(({ id }) => id === journal.value) ?? {}, 'lines');
    return sourceField(helpers, place, 'Original asset journal line UUID', lines, saved);
  };
  // Reassigned whenever the journal changes. The reader below looks at this variable when it runs
  // and so gets the control on screen, not one that was replaced.
  let line = drawLine(kept.source_line_id);
  // Without journals to choose from, both ids are typed. Redrawing would then bring no choices and
  // would only wipe a line id that was already entered.
  if (journals.length > 0) {
    journal.addEventListener('change', () => {
      line = drawLine();
    });
  }
  const asset = helpers.field(fields, 'Asset reference', 'text', kept.asset_reference, true);
  const pool = helpers.field(fields, 'Pool reference', 'text', kept.pool_reference, true);
  const method = keptChoice(helpers, fields, 'Allowance assessment method', METHODS, kept.method);
  const opening = pence(about, fields, 'Opening tax written-down value', 'opening_twdv_minor');
  const closing = pence(about, fields, 'Closing tax written-down value', 'closing_twdv_minor');
  // The ids are trimmed because they may have been typed or pasted into a text field.
  return () => ({
    source_entry_id: journal.value.trim(),
    source_line_id: line.value.trim(),
    asset_reference: typed(asset),
    pool_reference: typed(pool),
    method: method.value,
    opening_twdv_minor: opening(),
    closing_twdv_minor: closing(),
  });
}

function loss(about: Application): () => Own<LossApplication> {
  const { row, kept, context, helpers } = about;
  const fields = helpers.grid(row);
  const events = savedRows(context, 'source_events');
  // A loss points to a single event, so there is no second control that depends on this one, as
  // the line does on the journal in `allowance`.
  const event = sourceField(helpers, fields, 'Original loss computation event UUID', events, kept.origin_event_id);
  const trade = helpers.field(fields, 'Trade reference', 'text', kept.trade_reference, true);
  const vintage = keptChoice(helpers, fields, 'Loss vintage', VINTAGES, kept.loss_vintage);
  // Option values are text, while the record holds booleans. The returned reader converts them:
  // "true" gives true and "false" gives false.
  const decision = (label: string, key: string) => {
    const control = keptChoice(helpers, fields, label, DECISIONS, kept[key]);
    return () => control.value === 'true';
  };
  const isSameTrade = decision('Same trade continues', 'same_trade_continues');
  const isOwnerNew = decision('Ownership change', 'ownership_change');
  const isOfGroup = decision('Group relief', 'group_relief');
  const qualifying = pence(about, fields, 'Reviewed qualifying profit', 'qualifying_profit_minor');
  const limit = pence(about, fields, 'Reviewed loss restriction limit', 'restriction_limit_minor');
  return () => ({
    origin_event_id: event.value.trim(),
    trade_reference: typed(trade),
    loss_vintage: vintage.value,
    qualifying_profit_minor: qualifying(),
    restriction_limit_minor: limit(),
    same_trade_continues: isSameTrade(),
    ownership_change: isOwnerNew(),
    group_relief: isOfGroup(),
  });
}

/**
 * `penceField` expects tools with a `fail` function. It is given `refuse`, so a bad amount is
 * reported like the other refusals here. What comes back is called on reading to get the amount.
 */
const pence = ({ helpers, kept }: Application, parent: HTMLElement, label: string, key: string) =>
  penceField({ helpers, tools: { fail: refuse } }, parent, label, kept[key]);

/** A posted record by its id: chosen where the server names some, typed where it names none. */
function sourceField(
  helpers: PreparationTools,
  parent: HTMLElement,
  label: string,
  sources: readonly Fields[],
  saved: unknown,
): HTMLInputElement | HTMLSelectElement {
  // Either kind of control has a `value`, which is all that the callers use, so they needn't know
  // which one they got.
  if (sources.length === 0) return helpers.field(parent, label, 'text', saved, true);
  // Shows the first text that isn't empty. With an empty label and the reference "INV-7" the
  // choice reads "INV-7"; with neither it shows the id.
  const choices = sources.map(
    ({ id, label: text, reference }) => [String(id), String(text || reference || id)] as const,
  );
  if (choices.length <= LONG_LIST) return keptChoice(helpers, parent, label, choices, saved);
  // A long list starts with the saved choice alone, or with none if the saved id isn't among the
  // sources. Ids were turned into text above, so the saved one must be text to match.
  const control = keptChoice(
    helpers,
    parent,
    label,
    choices.filter(([id]) => id === saved),
    saved,
  );
  // The full list goes in as a function, along with its length, so the control itself isn't filled
  // with it here.
  chooseLate(control, label, choices.length, () => choices);
  return control;
}

const METHODS = [['externally_assessed', 'Externally assessed amount']] as const;
const VINTAGES = [['post_2017_04_01', 'Post 1 April 2017 — externally assessed']] as const;
/**
 * The values are the words and not booleans because an option can only hold text; `decision` turns
 * them back.
 */
const DECISIONS = [
  ['true', 'Yes — reviewed'],
  ['false', 'No — reviewed'],
] as const;
