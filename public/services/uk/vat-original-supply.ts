/*
 * Lets an adjustment name the earlier supply it corrects, one line of it and a replacement rule.
 * Choosing a journal only clears what was loaded; the button, or `offer` for the kept journal,
 * reads its reviewed evidence and fills the lines. `loaded` holds the last good answer, and the
 * counter `reading` makes older answers count for nothing. The caller sets what is visible through
 * `need`, supplies the journals through `offer`, and collects the result through `read` with the
 * same policy need.
 */
import { busy } from '../../core/busy-button.ts';
import { element } from '../../core/element.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { type Fields, fieldsOf, isText } from '../answers/answer-reading.ts';
import type { SearchedChoice } from '../dialogs/narrow-choices.ts';
import type { UKChoices } from './fields.ts';
import { inWords, placeOf } from './fields.ts';
import { offerChoices } from './offer-choices.ts';
import { offerRecords, readJournals } from './offer-records.ts';
import { nameOf, type OriginalSupply, readOriginalSupply } from './vat-answers.ts';
import type { OriginalNeeded } from './vat-journal-policies.ts';
import { REPLACEMENT_RULES, reviewedRules } from './vat-rules.ts';
import type { VatView } from './vat-view.ts';

export interface OriginalOptions {
  /** The journal whose evidence refers to the supply, and its day. */
  readonly journalId: string;
  /**
   * Handed to the rule picker as the day that the replacement rules are for.
   */
  readonly day: string;
  /** What was kept the last time. */
  readonly saved: Fields;
  /** False once another view has begun. */
  isShown(): boolean;
}

/**
 * Also put back when another journal is chosen, so that lines of the former supply can't stay
 * selected.
 */
const NOT_LOADED: UKChoices = [['', 'Load the original reviewed source']];

/** Where an adjustment names the supply that it corrects, and the rule whose control account takes its place. */
export function originalSupply(
  view: VatView,
  form: HTMLFormElement,
  { journalId, day, saved, isShown }: OriginalOptions,
) {
  // The keys are those that `read` returns, so the kept values can be sent back unchanged.
  // Anything that isn't text becomes an empty string and is later left out.
  const kept = {
    original_entry_id: textOf(saved.original_entry_id),
    original_evidence_id: textOf(saved.original_evidence_id),
    original_line_key: textOf(saved.original_line_key),
  };
  const keptRule = textOf(saved.replacement_rate_review_id);
  // Set only by the latest successful read; undefined while a read is running, after a failure and
  // after a change of journal.
  let loaded: OriginalSupply | undefined;
  // If a read takes turn 1 and the journal is then changed, the counter goes to 2 and the answer
  // to turn 1 is dropped.
  let reading = 0;

  const el = view.section(form, 'Original supply and reviewed controls');
  // The kept journal is listed from the start, before any journals have arrived, so that the
  // select can hold its id.
  const original = view.select(
    el,
    'Original supply journal',
    [
      ['', 'Choose the original supply journal'],
      ...choiceIf(kept.original_entry_id, `Retained original ${kept.original_entry_id}`),
    ],
    kept.original_entry_id,
    false,
  );
  const line = view.select(el, 'Original reviewed source line', NOT_LOADED, '', false);
  const rule = view.select(
    el,
    'Replacement reviewed rule',
    [['', 'Load and choose a reviewed replacement rule'], ...choiceIf(keptRule, 'Retained reviewed replacement rule')],
    keptRule,
    false,
  );
  const loadSupply = view.button('Load original VAT source', () => load());
  const { button: loadRules } = reviewedRules(view, REPLACEMENT_RULES, {
    day: () => day,
    selects: () => [rule],
    isShown,
  });
  const details = element('div', {});
  el.append(element('div', { class: 'toolbar' }, loadSupply, loadRules), details);

  async function load(): Promise<void> {
    const turn = ++reading;
    const id = original.value;
    if (!id) return;
    // Both parts are needed: the counter catches a newer read or another choice, and `isShown`
    // catches a view that has been left.
    const isLatest = () => turn === reading && isShown();
    loaded = undefined;
    const release = busy(loadSupply);
    details.replaceChildren('Loading the original reviewed supply…');
    try {
      const supply = readOriginalSupply(await view.get(`/compliance/uk-vat/sources/${encodeURIComponent(id)}`), id);
      if (!isLatest()) return;
      loaded = supply;
      const lines = supply.lines.map(
        ({ line_key: key, treatment, tax_minor: tax }, at) =>
          [String(key), `Line ${at + 1} · ${inWords(treatment)} · VAT ${view.amount(tax)}`] as const,
      );
      // The kept line is selected again only for the kept journal, as its key means nothing in
      // another supply.
      offerChoices(
        line,
        [['', 'Choose the original reviewed source line'], ...lines],
        id === kept.original_entry_id ? kept.original_line_key : '',
      );
      showLine();
      view.say('Original supply loaded. Its classification, amounts and control remain read-only.');
    } catch (error) {
      if (!isLatest()) return;
      loaded = undefined;
      details.replaceChildren(`Original supply unavailable. ${reasonOf(error)}`);
      view.say('Original supply evidence is unresolved. Your journal draft is retained.');
    } finally {
      // Runs for outdated reads too, so every read ends the busy state that it started.
      release();
      if (isShown()) view.lock();
    }
  }

  // Raising the counter is what stops a read still under way from filling in the lines of the
  // journal chosen before.
  function forget(): void {
    reading++;
    loaded = undefined;
    offerChoices(line, NOT_LOADED);
    details.replaceChildren();
  }

  function showLine(): void {
    const chosen = loaded?.lines.find(({ line_key: key }) => key === line.value);
    details.replaceChildren();
    // The details have been emptied by now, so with no line chosen nothing of the former line
    // stays visible.
    if (!loaded || !chosen) return;
    const { receivable_account_id: receivable, payable_account_id: payable } = fieldsOf(
      fieldsOf(chosen.rate_review).snapshot,
    );
    view.note(
      details,
      `${inWords(chosen.treatment)} · original net ${view.amount(chosen.net_minor)} · Original VAT ${view.amount(chosen.tax_minor)}`,
    );
    // Input tax sits in the receivable account of the line's reviewed rule, any other side in the
    // payable one. Without an account the words 'standard account' go through the name lookup,
    // which returns an id it has no name for.
    const control = (chosen.side === 'input' ? receivable : payable) ?? 'standard account';
    view.note(details, `Original VAT control ${nameOf(loaded, control)}`);
    view.note(details, `Original evidence ${loaded.evidenceId}`);
  }

  original.addEventListener('change', forget);
  line.addEventListener('change', showLine);

  /** What names the supply. Until the kept one has been read again, it stays named as it was. */
  function named(): Fields {
    // The loaded answer counts only while its journal is still the selected one.
    if (loaded && loaded.entryId === original.value) {
      return {
        original_entry_id: loaded.entryId,
        original_evidence_id: loaded.evidenceId,
        ...(line.value && { original_line_key: line.value }),
      };
    }
    // A kept journal that couldn't be read again still returns its old ids, so saving doesn't
    // erase them. Another journal that hasn't been loaded returns nothing.
    return original.value && original.value === kept.original_entry_id ? filled(kept) : {};
  }

  return {
    /** Shows what the policy asks for. What is hidden takes no part in the form. */
    need(needed: OriginalNeeded): void {
      el.hidden = el.disabled = needed === 'none';
      // These three serve only a single line, so an adjustment of a whole document hides them.
      for (const control of [placeOf(line), placeOf(rule), loadRules]) {
        if (control) control.hidden = needed === 'document';
      }
    },

    /** Offers the journals, and reads the kept supply again. */
    async offer(journals: readonly Fields[]): Promise<void> {
      const own = [...original.options].map(({ value, text }) => [value, text] as const).filter(([value]) => value);
      // Leaves out the journal itself, which can't be its own original, and those already listed.
      // With journal 5 and a kept original 3, the rows 3, 4 and 5 add only 4.
      const offered = new Set([journalId, ...own.map(([value]) => value)]);
      const choicesOf = (rows: readonly Fields[]) =>
        rows
          .filter(({ id }) => !offered.has(String(id)))
          .map(
            ({ id, reference, date, memo }): SearchedChoice => [
              String(id),
              `${reference || id} · ${date}`,
              textOf(memo),
            ],
          );
      // A debt is older than most of what is listed.
      offerRecords(original, 'Original supply journal', [...own, ...choicesOf(journals)], async (typed) =>
        choicesOf(await readJournals(view, typed)),
      );
      // The selection is checked again because it may have changed while the journals were
      // loading.
      if (original.value && original.value === kept.original_entry_id) await load();
    },

    // Drafts may be incomplete; the errors below are for reviewed evidence only.
    read(needed: OriginalNeeded, isReviewed: boolean): Fields {
      if (needed === 'none') return {};
      // Takes the line key apart, so a whole-document adjustment never sends one.
      const { original_line_key: key, ...document } = named();
      if (needed === 'document') {
        if (isReviewed && !document.original_evidence_id) {
          throw new Error('Load the original reviewed sale or invoice before recording bad debt relief.');
        }
        return document;
      }
      if (isReviewed && !(key && rule.value)) {
        throw new Error(
          'Review the original source line and replacement control rule before recording reviewed evidence.',
        );
      }
      // The supply is named only together with a line, while the rule is sent whenever it is
      // chosen, even in a draft without a line.
      return {
        ...(key ? { ...document, original_line_key: key } : {}),
        ...(rule.value && { replacement_rate_review_id: rule.value }),
      };
    },
  };
}

const textOf = (value: unknown) => (isText(value) ? value : '');
const choiceIf = (value: string, text: string): UKChoices => (value ? [[value, text]] : []);
/**
 * Drops empty strings, so that an unknown id is absent and not sent as ''.
 */
const filled = (fields: Readonly<Record<string, string>>): Fields =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value));
