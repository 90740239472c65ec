/*
 * Builds the form in which a person records what a tax or withholding rule was checked against.
 * Everything turns on `shown`, the rule now on display: `show` fills the fields from its draft or
 * else from its recorded review, typing writes the fields back into the drafts, and a submit sends
 * the review of that same rule. The drafts and the last choice are handed in by the screen, so
 * they can outlive one form. After a successful save the draft goes first, and then the screen is
 * told.
 */
import { element } from '../../../core/element.ts';
import type { Platform } from '../../../platform/platform.ts';
import type { SOURCE_TYPES, TaxRuleReviewBody } from '../../answers/tax-settings-contract.ts';
import { percentOf } from '../shell-tax-state.ts';
import { choice, factsOf, labeller, sendOnSubmit, type TaxCard } from '../tax-settings-card.ts';
import type { RuleKind, RuleToReview } from './kinds.ts';

/** What is typed about a rule: kept while the person looks at another, and while the list is read again. */
interface Draft {
  readonly source_type: string;
  readonly source_reference: string;
  readonly source_url: string;
  readonly review_note: string;
}

/** By day and rule. */
export type Drafts = Map<string, Draft>;

export interface ReviewScreen {
  readonly kind: RuleKind;
  readonly card: TaxCard;
  readonly platform: Platform;
  readonly status: HTMLElement;
  /** The day for which the rules were read. */
  readonly day: string;
  /**
   * At least one rule is required by the type, so `rules[0]` can serve as the last resort for what
   * is shown.
   */
  readonly rules: readonly [RuleToReview, ...RuleToReview[]];
  readonly drafts: Drafts;
  /** The rule that was chosen last. */
  readonly chosen: string | undefined;
  /**
   * Also called once while the form is still being built, before `reviewForm` has returned it.
   */
  choose(id: string): void;
  /**
   * Gets true as a sending begins and false when it has failed. After a success only `saved` is
   * called, with no closing false.
   */
  busy(isBusy: boolean): void;
  saved(): void;
}

/**
 * The keys are the values that are sent. Because the type takes them from `SOURCE_TYPES`, a source
 * type added there without a label here fails the type check.
 */
const SOURCES: Readonly<Record<(typeof SOURCE_TYPES)[number], string>> = {
  authority: 'Tax authority reference supplied by the business',
  professional: 'Professional advice reference supplied by the business',
  internal: 'Internal review document',
};

/** The form that records what one of the rules was checked against. */
export function reviewForm(screen: ReviewScreen): HTMLFormElement {
  const { kind, card, platform, status, day, rules, drafts } = screen;
  const labelled = labeller(platform);
  const picker = element(
    'select',
    { required: '' },
    ...rules.map(({ id, label, rate_ppm, valid_from }) =>
      choice(id, [
        '{rule} · {rate}% · from {date}',
        { rule: label, rate: String(percentOf(rate_ppm)), date: valid_from },
      ]),
    ),
  );
  const terms = element('p', { class: 'muted' });
  const source = element(
    'select',
    { required: '' },
    ...Object.entries(SOURCES).map(([value, label]) => choice(value, label)),
  );
  const reference = element('input', { required: '', maxlength: '500' });
  // Browsers test `pattern` only on a field that isn't empty, so the address stays optional, but
  // one that is given must begin with https.
  const url = element('input', { type: 'url', maxlength: '1000', pattern: 'https://.*', placeholder: 'https://' });
  const note = element('textarea', { required: '', maxlength: '1000', rows: '3' });
  const confirmed = element('input', { type: 'checkbox', required: '' });
  // Only the controls stand in the fieldset, because sending disables it as a whole. The status
  // and the button stay outside, so that a retry can be pressed while the fields are still locked.
  const fields = element(
    'fieldset',
    {},
    labelled(kind.idField, kind.rule, picker),
    terms,
    labelled('source_type', 'Source type', source),
    labelled('source_reference', 'Source document / section', reference),
    labelled('source_url', 'Source HTTPS URL (optional)', url),
    labelled('review_note', kind.explanation, note),
    labelled('confirmed', kind.confirmation, confirmed),
  );
  const save = element('button', { class: 'btn btn--primary' }, 'Record rule review');
  const form = element('form', { class: 'tax-form' }, fields, status, element('div', { class: 'toolbar' }, save));

  // The day is part of the key, so text about rule r1 for 2025-07-01 is kept under "2025-07-01:r1"
  // and doesn't turn up when the same rule is reviewed for another day.
  const keyOf = ({ id }: RuleToReview) => `${day}:${id}`;
  const ruleOf = (id: string | undefined) => rules.find((rule) => rule.id === id);
  // The last choice wins if it is still in the list, then the first rule without a recorded
  // review, then the first of all. With A recorded, B not recorded and nothing chosen, B is shown.
  let shown = ruleOf(screen.chosen) ?? rules.find(({ review_state }) => review_state !== 'recorded') ?? rules[0];

  function show(rule: RuleToReview): void {
    shown = rule;
    picker.value = rule.id;
    screen.choose(rule.id);
    terms.replaceChildren(factsOf('span', ...rule.terms));
    // A draft comes before the recorded review, so unsent changes survive a new reading of the
    // list. With neither, the source falls back to `authority` and the texts to empty.
    const known = drafts.get(keyOf(rule)) ?? rule.review;
    source.value = known?.source_type ?? 'authority';
    reference.value = known?.source_reference ?? '';
    url.value = known?.source_url ?? '';
    note.value = known?.review_note ?? '';
    // The tick isn't part of a draft: it has to be given anew each time a rule is shown.
    confirmed.checked = false;
  }

  function keepDraft(): void {
    drafts.set(keyOf(shown), {
      source_type: source.value,
      source_reference: reference.value,
      source_url: url.value,
      review_note: note.value,
    });
  }

  // The list of rules tells that it changes before it tells what it changed to.
  form.addEventListener('input', ({ target }) => {
    // While the picker reports its input, `shown` is still the former rule. Keeping a draft then
    // would store text that nobody had typed, and that draft would later hide a newer recorded
    // review.
    if (target !== picker) keepDraft();
  });
  picker.addEventListener('change', () => show(ruleOf(picker.value) ?? shown));
  show(shown);

  sendOnSubmit({
    card,
    platform,
    form,
    fields,
    save,
    status,
    path: kind.path,
    texts: {
      offline: 'Reconnect before recording a rule review. Your explanation remains here; this is never queued offline.',
      saving: 'Recording the reviewed rule and source…',
      correct: 'Record corrected review',
      retry: 'Retry same review',
    },
    // The digest and the review id are those that came with the rule on display, null where it has
    // no review yet. They tell the server which state the person was looking at.
    read: (entered): TaxRuleReviewBody => ({
      [kind.idField]: shown.id,
      tax_date: day,
      snapshot_digest: shown.snapshot_digest,
      expected_review_id: shown.review?.id ?? null,
      source_type: source.value,
      source_reference: reference.value,
      source_url: entered('source_url') || null,
      review_note: note.value,
      confirmed: confirmed.checked,
    }),
    explain: (message, code) => [
      code === 'TAX_REVIEW_STALE'
        ? 'The rule, mapping, jurisdiction or review changed. Load the current rules and review again. Your explanation is kept below.'
        : message,
    ],
    busy: screen.busy,
    // The picker is locked during the sending, so `shown` is still the rule that was sent. Were
    // its draft left, it would cover the recorded review at the next showing.
    saved() {
      drafts.delete(keyOf(shown));
      screen.saved();
    },
  });
  return form;
}
