/*
 * Lets a person pick a posted journal and record VAT evidence for it, in two views. The first
 * lists journals and passes its list on; the second reads one journal, checks it, and draws a form
 * whose choices depend on the kind, the policy and what the server supports for that journal. Each
 * change of kind or policy runs through the same two functions, which keep the allowed state, the
 * extra sections and the note in step. The original supplies are offered after the form is on
 * screen, so their failure leaves it intact.
 */
import { element } from '../../core/element.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { type Fields, fieldsOf, isFilledList, isPresent, isText } from '../answers/answer-reading.ts';
import type { SearchedChoice } from '../dialogs/narrow-choices.ts';
import type { UKChoices } from './fields.ts';
import { inWords } from './fields.ts';
import { offerChoices } from './offer-choices.ts';
import { offerRecords, readJournals } from './offer-records.ts';
import { readJournalContext, type UKVATJournalContext } from './vat-answers.ts';
import { capitalItem } from './vat-capital-item.ts';
import {
  ADJUSTMENTS,
  EXCLUSION_NOTE,
  OTHER_ADJUSTMENT,
  OWN_USE_NOTE,
  UNSUPPORTED_NOTE,
} from './vat-journal-policies.ts';
import { originalSupply } from './vat-original-supply.ts';
import type { VatView } from './vat-view.ts';

/** Chooses the posted journal that evidence is recorded for. */
export async function journalForm(view: VatView): Promise<void> {
  // Asked again after each wait, so a late answer can't write into a view that has been left.
  const isShown = view.begin();
  // Filled once the list arrives. The submit handler reads it at that moment and hands it on,
  // which spares the next view a second request for the same page.
  let journals: readonly Fields[] = [];
  const form = element('form', { 'data-no-draft': '' });
  const journal = view.select(form, 'Posted journal', [['', 'Loading posted journals…']]);
  journal.dataset.ukVatJournalSelect = '';
  // Stays disabled until the list has loaded, and also when loading fails.
  const review = element(
    'button',
    { type: 'submit', class: 'btn btn--primary', disabled: '' },
    'Review posted journal',
  );
  const notice = view.note(form, '');
  form.append(review);
  form.addEventListener('submit', (event) => {
    // Without this the browser would submit the form itself and leave the page.
    event.preventDefault();
    if (journal.value) view.showJournal(journal.value, journals);
  });
  view.show(form);
  try {
    journals = await readJournals(view);
    if (!isShown()) return;
    offerChoices(journal, [['', 'Choose a posted journal']]);
    // The first page is offered at once, and typed text asks the server again. Rows found that way
    // are not added to `journals`.
    offerRecords(journal, 'Posted journal', journals.map(choiceOf), async (typed) =>
      (await readJournals(view, typed)).map(choiceOf),
    );
    notice.textContent =
      journals.length > 0
        ? 'Only this page of posted journals is listed. Existing postings are read-only.'
        : 'No posted journals in this page.';
    review.disabled = false;
    view.lock();
  } catch (error) {
    if (isShown()) notice.textContent = `Posted journals unavailable. ${reasonOf(error)}`;
  }
}

/**
 * The text joins reference, date and memo. An empty reference falls back to the id, and an empty
 * memo is left out together with its separator.
 */
const choiceOf = ({ id, reference, date, memo }: Fields): SearchedChoice => [
  String(id),
  [reference || id, date, ...(memo ? [memo] : [])].join(' · '),
];

/** Reads one posted journal and draws the form of its evidence. */
export async function showJournal(view: VatView, id: string, known?: readonly Fields[]): Promise<void> {
  const isShown = view.begin();
  view.show('Loading the original posted journal and evidence…');
  // Encoding keeps an id with a slash in it to one path segment. The same path is used to read, to
  // save and to find unsaved work, so it must stay identical in all three.
  const path = `/compliance/uk-vat/journals/${encodeURIComponent(id)}`;
  try {
    const journal = readJournalContext(await view.get(path), id);
    if (!isShown()) return;
    const original = drawJournal(view, { journal, path, isShown });
    // Awaited inside this `try`, but it catches its own failures; otherwise the handler below
    // would replace a form that is already drawn.
    await offerSupplies(view, { original, known, isShown });
  } catch (error) {
    if (!isShown()) return;
    view.show(element('p', {}, `Journal evidence unavailable. ${reasonOf(error)}`), ...waysBack(view));
    view.say('Journal evidence unavailable. No values were substituted.');
  }
}

interface Drawn {
  readonly journal: UKVATJournalContext;
  readonly path: string;
  isShown(): boolean;
}

type OriginalSupplyArea = ReturnType<typeof originalSupply>;

function drawJournal(view: VatView, { journal, path, isShown }: Drawn): OriginalSupplyArea {
  const { entry, exclusion_policies: exclusions, adjustment_policies: adjustments } = journal;
  const { id, entry_date: day } = entry;
  // Unsaved work wins over what the server kept; the server's evidence is used only when there is
  // none.
  const saved = fieldsOf(view.unsaved(path)?.data ?? journal.saved);
  // Evidence can be reviewed only if the currency is verified and the journal neither has been
  // reversed nor is itself a reversal.
  const isClear = journal.currency_verified && !journal.reversed && !isPresent(entry.reversal_of);
  const { form, save } = view.form({
    kind: 'journal',
    path,
    revision: journal.revision,
    label: 'Save journal evidence',
    // The inner `read` is the function declared further down. It uses constants that are set after
    // this point, so it may run only once drawing is done.
    read: () => ({ data: read() }),
  });

  form.append(element('h3', {}, `Journal evidence ${id}`));
  view.note(
    form,
    'Review the existing balanced posting. This form records evidence and never posts a new journal or edits VAT box totals.',
  );
  const head = view.grid(form);
  const hasExclusion = exclusions.length > 0;
  const kind = view.select(
    head,
    'Journal evidence kind',
    [
      ['adjustment', 'VAT control adjustment'],
      ['exclusion', 'Proved non-supply exclusion'],
    ],
    hasExclusion ? saved.source_kind : 'adjustment',
  );
  disableChoice(kind, 'exclusion', !hasExclusion);
  // Starts empty; `offerPolicies` fills it at the end of drawing and whenever the kind changes.
  const policy = view.select(head, 'Journal evidence policy', []);
  const state = view.select(
    head,
    'Journal evidence state',
    [
      ['draft', 'Draft — unresolved evidence'],
      ['reviewed', 'Reviewed evidence — not statutory approval'],
    ],
    saved.status,
  );
  // For display only: `read` sends `day` from the journal as the tax point, not the value of this
  // field.
  view.field(head, 'Journal effective date', 'date', day).readOnly = true;

  form.append(journalTable(view, entry.lines));
  const note = view.note(form, '');
  if (!hasExclusion) {
    view.note(
      form,
      'No non-supply exclusion is proved for this journal. An asset purchase may be a VAT input even when no VAT control moved.',
    );
    if (adjustments.length === 0) view.note(form, OWN_USE_NOTE);
  }
  if (!isClear) {
    view.note(
      form,
      'This journal needs further currency or reversal review. You can retain a draft; reviewed evidence is unavailable.',
    );
  }

  const original = originalSupply(view, form, { journalId: id, day, saved, isShown });
  const reason = view.field(form, 'Journal evidence reason', 'textarea', saved.reason, true);
  reason.maxLength = 1000;
  const reviewer = view.field(form, 'Journal evidence reviewer', 'text', saved.reviewer, true);
  reviewer.maxLength = 200;
  const evidence = view.evidence(form, 'Journal', saved);
  const item = capitalItem(view, form, fieldsOf(saved.capital_goods));
  if (isFilledList(saved.exceptions)) {
    view.note(form, `Retained evidence needs review: ${saved.exceptions.map(inWords).join(', ')}`);
  }
  form.append(element('div', { class: 'toolbar' }, save, ...waysBack(view)));

  const isExclusion = () => kind.value === 'exclusion';
  // Undefined for an exclusion and for a key that the map doesn't know, such as the draft-only
  // choice.
  const adjustment = () => (isExclusion() ? undefined : ADJUSTMENTS.get(policy.value));
  // An adjustment needs both an entry in the map and the server's support for this journal. An
  // exclusion needs only the server's proof.
  const isSupported = () =>
    isExclusion() ? exclusions.includes(policy.value) : Boolean(adjustment()) && adjustments.includes(policy.value);
  /** An adjustment without a policy may still name its supply. */
  const originalNeeded = () => (isExclusion() ? 'none' : (adjustment()?.original ?? 'line'));

  // Rebuilds the policies for the chosen kind. On the first run nothing is chosen yet, so the
  // saved policy is selected; later the current choice is kept if the new list still has it.
  function offerPolicies(): void {
    // Has to be read before the options are replaced.
    const chosen = policy.value;
    const offered = isExclusion() ? exclusions : adjustments;
    const choices: (readonly [string, string])[] = offered.map((key) => [key, inWords(key)]);
    if (!isExclusion()) choices.push(draftOnly(saved, adjustments));
    const isOffered = (key: unknown) => choices.some(([value]) => value === key);
    offerChoices(policy, choices, isOffered(chosen) ? chosen : String(saved.policy ?? ''));
    applyPolicy();
  }

  // Brings the state, the extra sections and the note in line with the policy. It must run after
  // every change of policy, also when code makes the change, because setting a select's value
  // fires no change event.
  function applyPolicy(): void {
    const mayBeReviewed = isSupported() && isClear;
    disableChoice(state, 'reviewed', !mayBeReviewed);
    // Disabling an option doesn't deselect it, so a state that was already reviewed has to be
    // moved back to draft.
    if (!mayBeReviewed) state.value = 'draft';
    original.need(originalNeeded());
    // Disabled as well as hidden, so that fields nobody can see don't hold up the form.
    item.el.hidden = item.el.disabled = !isCapitalGoods();
    const supported = isSupported() ? adjustment()?.note : undefined;
    note.textContent = isExclusion() ? EXCLUSION_NOTE : (supported ?? UNSUPPORTED_NOTE);
  }

  const isCapitalGoods = () => !isExclusion() && policy.value === 'capital_goods_adjustment';

  function read(): Fields {
    // A saved policy that is no longer offered can leave the select without a value.
    if (!policy.value) throw new Error('Choose a supported policy or retain an unsupported adjustment draft.');
    if (isExclusion() && !exclusions.includes(policy.value)) {
      throw new Error('This journal has no proved exclusion policy.');
    }
    // Parts that don't apply add no keys, since spreading `false` or an empty object adds nothing.
    // The digest ties the evidence to the journal as it was read, and the last spread may throw if
    // reviewed evidence lacks its original.
    return {
      source_kind: kind.value,
      policy: policy.value,
      status: state.value,
      source_digest: journal.source_digest,
      tax_point: day,
      reason: reason.value.trim(),
      reviewer: reviewer.value.trim(),
      ...evidence(),
      ...(isCapitalGoods() && { capital_goods: item.read() }),
      ...original.read(originalNeeded(), state.value === 'reviewed'),
    };
  }

  kind.addEventListener('change', offerPolicies);
  policy.addEventListener('change', applyPolicy);
  // Must come after all the constants above, which the two functions use, and before the form is
  // shown, as the policy list is empty until then.
  offerPolicies();
  view.show(form);
  return original;
}

/** The form stands already: what fails here takes nothing from it. */
async function offerSupplies(
  view: VatView,
  {
    original,
    known,
    isShown,
  }: { original: OriginalSupplyArea; known: readonly Fields[] | undefined; isShown(): boolean },
): Promise<void> {
  try {
    // A list passed on by the chooser is reused, even an empty one; only a missing list is
    // requested.
    const journals = known ?? (await readJournals(view));
    if (isShown()) await original.offer(journals);
  } catch (error) {
    if (isShown()) {
      view.say('Original supply choices unavailable. Your journal draft is retained.', reasonOf(error));
    }
  }
}

/** What can be kept only as a draft: the kept policy, where the journal doesn't support it any more. */
function draftOnly({ source_kind: kind, policy }: Fields, offered: readonly string[]): UKChoices[number] {
  // With a saved 'flat_rate' and only 'reverse_charge' offered, the extra choice is 'flat_rate',
  // so opening the form doesn't lose it. If 'flat_rate' is offered, or an exclusion was saved, the
  // extra choice is the general one.
  const isKept = kind === 'adjustment' && isText(policy) && policy !== OTHER_ADJUSTMENT && !offered.includes(policy);
  return isKept ? [policy, `${inWords(policy)} — draft only`] : [OTHER_ADJUSTMENT, 'Other adjustment — draft only'];
}

function journalTable(view: VatView, lines: readonly Fields[]): HTMLElement {
  const head = ['Account', 'Debit', 'Credit'].map((title, at) =>
    element('th', { scope: 'col', ...(at > 0 && { class: 'num' }) }, title),
  );
  // The id stands in for the label only where the label is undefined.
  const rows = lines.map(({ account_id: id, account_label: account = id, debit_minor: debit, credit_minor: credit }) =>
    element(
      'tr',
      {},
      element('th', { scope: 'row' }, String(account)),
      element('td', { class: 'num' }, view.amount(debit)),
      element('td', { class: 'num' }, view.amount(credit)),
    ),
  );
  return element(
    'table',
    { class: 'uk-table' },
    element('caption', {}, 'Immutable original journal · GBP'),
    element('thead', {}, element('tr', {}, ...head)),
    element('tbody', {}, ...rows),
  );
}

/**
 * Makes new buttons on each call, since an element can stand in only one place in the page.
 */
const waysBack = (view: VatView) => [
  view.button('Choose another journal', () => view.choose('journal')),
  view.button('Back to VAT working', () => view.choose('working')),
];

function disableChoice(select: HTMLSelectElement, value: string, isDisabled: boolean): void {
  for (const option of select.options) if (option.value === value) option.disabled = isDisabled;
}
