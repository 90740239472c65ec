/*
 * Draws the form for a draft of statutory accounts and loads what its notes depend on. The
 * choices, caption mappings and proof are drawn once, while the notes, recognition reviews and
 * evidence are drawn anew from a dated catalogue and the journal sources whenever the comparator
 * or early adoption changes. A counter lets only the latest load reach the page, and a flag
 * remembers typing that a redraw would lose. During a load the form is told to wait; `draw` then
 * hands it a reader that gathers the parts into one AccountsDraft.
 */
import { element } from '../../core/element.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import type { AccountsDraft, JournalSources, RecognitionReview } from '../../shared/uk/accounts-data.ts';
import { fieldsOf } from '../answers/answer-reading.ts';
import { captionMappings } from './accounts-captions.ts';
import { mountUKAccountsEvidence } from './accounts-evidence.ts';
import { savedRows, savedText, savedTexts, showIf } from './accounts-fields.ts';
import { accountsNotes, type NoteTopic } from './accounts-notes.ts';
import {
  type EvidenceTools,
  mountUKRecognitionEvidence,
  type RecognitionBooks,
  type RecognitionGap,
} from './accounts-recognition.ts';
import type { SourceAccount } from './accounts-sources.ts';
import { inWords } from './fields.ts';
import type { DeclaredPeriod, Fields, PreparationEditor } from './preparation-tools.ts';

/**
 * The draft of a company's statutory accounts: its notes, its captions and the evidence behind them, saved as one. It creates
 * and changes no money.
 */
export async function editAccounts(editor: PreparationEditor): Promise<void> {
  const { context, period, saved, outstanding, tools, get, openForm } = editor;
  const form = openForm('Save accounts preparation draft');
  const { fields } = form;
  // A field that lacks something is shown before the browser speaks of it.
  fields.addEventListener('invalid', ({ target }) => open(target), { capture: true });

  const reporting = fieldsOf(context.reporting);
  const framework = savedText(reporting, 'framework');
  // A period can't be compared with itself, and periods of another kind are not offered.
  const earlier = savedRows(reporting, 'periods')
    .filter(({ id, kind }) => kind === 'accounts' && id !== period.id)
    .map(periodOf);
  const choices = tools.grid(fields);
  // The presence of the key in the draft counts, not its value: "no comparator" is saved as null,
  // and that answer must not be replaced by the one in the reporting settings. A choice is
  // required unless `first_year` is recorded as true.
  const comparative = tools.select(
    choices,
    'Comparative accounts period',
    [
      ['', 'No comparator — reviewed first accounts only'],
      ...earlier.map(({ id, label, start, end }) => [id, `${label} · ${start} to ${end}`] as const),
    ],
    'comparative_period_id' in saved ? saved.comparative_period_id : reporting.comparative_period_id,
    fieldsOf(reporting.uncertainties).first_year !== true,
  );
  // A select holds text, so the flag goes in as 'true' or 'false' and is compared with 'true' when
  // it is read. A draft without the flag starts with 'false'.
  const adoption = tools.select(
    choices,
    'Early adoption of the 2026 amendments',
    [
      ['false', 'No early adoption'],
      ['true', 'Explicitly reviewed early adoption'],
    ],
    String(saved.early_adoption === true),
  );
  tools.note(
    fields,
    `Framework: ${inWords(framework)}. Configure or correct the legal framework, size evidence and periods in UK Company. A note does not perform a financial adjustment.`,
  );
  // Emptied and filled again with each load. The mappings and the proof stand outside it and so
  // keep what was typed.
  const notes = element('div', { class: 'uk-fields' });
  fields.append(notes);
  const accounts = savedRows(context, 'accounts').map(accountOf);
  const mappings = captionMappings(tools, fields, accounts, fieldsOf(context.captions), saved, outstanding);
  const proof = tools.proof(fields, 'Accounts preparation', saved);

  // The number of the newest load, by which older replies are told apart.
  let latest = 0;
  /** Something in the notes was filled in, which drawing them anew would drop. */
  let isTyped = false;
  // One listener on the container is enough: `input` bubbles up from the fields, and the container
  // outlives each redraw.
  notes.addEventListener('input', () => {
    isTyped = true;
  });

  async function renderNotes(): Promise<void> {
    latest += 1;
    const turn = latest;
    // If a choice changes while load 1 is under way, `latest` becomes 2, so the reply to turn 1 no
    // longer matches and is dropped. A reply is also dropped once the editor is no longer active
    // or the form has left the page.
    const isShown = () => turn === latest && tools.active() && form.el.isConnected;
    isTyped = false;
    // Comes before the notes are emptied, since the reader of the last drawing still holds the
    // fields that are about to go.
    form.wait('Wait for the dated catalogue and original sources to finish loading.');
    notes.textContent = 'Loading the dated disclosure catalogue…';
    // The sources depend on the period alone; the catalogue depends on early adoption too.
    const of = { period_id: period.id };
    const dated = new URLSearchParams({ ...of, early_adoption: adoption.value });
    try {
      // Both are needed for a drawing, so the failure of either one leads to the message below.
      const [catalogue, sources] = await Promise.all([
        get(`/compliance/uk-accounts/catalogue?${dated}`),
        get(`/compliance/uk-accounts/sources?${new URLSearchParams(of)}`),
      ]);
      if (isShown()) draw(fieldsOf(catalogue), fieldsOf(sources));
    } catch (error) {
      // An outdated load fails silently, or its message would overwrite the notes of a newer one.
      if (!isShown()) return;
      form.wait('Load an applicable verified catalogue before saving.');
      notes.textContent = `Disclosure catalogue or original sources unavailable. ${reasonOf(error)}`;
    }
  }

  function draw(catalogue: Fields, sources: Partial<JournalSources>): void {
    // It comes to the page whole: whatever watches that looks once, not at each of its thousand fields.
    const area = element('div', {});
    const topics = savedRows(catalogue, 'catalogue').map(topicOf);
    // `getMappings` is the reader itself, not its result, so the evidence sees the mappings as
    // they stand when it asks.
    const helpers: EvidenceTools = { ...tools, getMappings: mappings, getCatalogue: () => topics };
    const disclosed = accountsNotes(tools, area, topics, saved);
    const gaps = savedRows(fieldsOf(catalogue.recognition), 'gaps').map(gapOf);
    const recognised = recognitionReviews({ sources, accounts, helpers }, area, gaps, saved);
    // The comparator is in neither request, but the evidence is drawn according to it. That is why
    // changing it draws the notes again.
    const comparativePeriod = earlier.find(({ id }) => id === comparative.value);
    const evidence = mountUKAccountsEvidence(area, {
      saved,
      sources,
      period,
      helpers,
      context: { accounts },
      ...(comparativePeriod && { comparativePeriod }),
    });
    // Moves the nodes out of `area` and takes away the loading text in the same step. The
    // listeners on the fields move with them.
    notes.replaceChildren(...area.childNodes);
    // Runs when the form asks for the draft, not now, so it gets what the fields hold at that
    // time.
    form.readBy(
      (): AccountsDraft => ({
        period_id: period.id,
        comparative_period_id: comparative.value || null,
        foundation_revision: Number(context.foundation_revision),
        framework,
        early_adoption: adoption.value === 'true',
        facts: disclosed.facts(),
        mappings: mappings(),
        disclosures: disclosed.disclosures(),
        recognition_reviews: recognised(),
        ...evidence.read(),
        ...proof.read(),
      }),
    );
  }

  for (const control of [comparative, adoption]) {
    // The last accepted value of this control, to go back to if somebody decides to keep what they
    // typed.
    let { value: shown } = control;
    control.addEventListener('change', async () => {
      if (isTyped && !(await tools.askToLeave())) {
        // Setting the value from code fires no change event, so the question isn't asked twice.
        control.value = shown;
        return;
      }
      shown = control.value;
      // Asked again here because the editor may have been left while the question stood open.
      if (tools.active()) await renderNotes();
    });
  }
  await renderNotes();
}

/** One review for each gap that the catalogue finds; those that nobody has assessed are left out. */
function recognitionReviews(
  books: RecognitionBooks,
  parent: HTMLElement,
  gaps: readonly RecognitionGap[],
  saved: Fields,
): () => RecognitionReview[] {
  const { helpers } = books;
  const area = helpers.section(parent, 'Recognition and measurement review');
  helpers.note(
    area,
    'These reviews cannot create or change money. Use an existing controlled journal for any adjustment, then link its original UUID.',
  );
  const reviews = savedRows(saved, 'recognition_reviews');
  // The gaps lead, not the draft: a saved review whose topic is no longer a gap isn't drawn and so
  // isn't saved again.
  const readers = gaps.map((gap) =>
    recognitionReview(books, area, gap, reviews.find(({ topic }) => topic === gap.topic) ?? {}),
  );
  // An unassessed gap reads as undefined and becomes an empty list, which `flatMap` drops: three
  // gaps with one unassessed give two reviews.
  return () => readers.flatMap((read) => read() ?? []);
}

const ASSESSMENTS = [
  ['unknown', 'Not assessed'],
  ['reviewed_no_adjustment', 'Reviewed: no adjustment needed'],
  ['adjusted', 'Adjusted through an existing journal'],
] as const;

/**
 * Draws the review of one gap and gives its reader. The reader returns undefined while the gap is
 * unassessed, and adds the evidence of the journal only for an adjustment.
 */
function recognitionReview(
  books: RecognitionBooks,
  parent: HTMLElement,
  gap: RecognitionGap,
  kept: Fields,
): () => RecognitionReview | undefined {
  const { helpers } = books;
  const { topic } = gap;
  const name = inWords(topic);
  const group = helpers.section(parent, name);
  const assessment = helpers.select(group, `Assessment: ${name}`, ASSESSMENTS, kept.status);
  const reason = helpers.field(group, `Assessment reason: ${name}`, 'textarea', kept.reason);
  helpers.note(group, gap.standard_paragraph);
  const adjustment = element('fieldset', { class: 'uk-fields' });
  group.append(adjustment);
  /** Drawn with the first adjustment: its list of journals is long. */
  let evidence: ReturnType<typeof mountUKRecognitionEvidence> | undefined;
  const proof = helpers.proof(group, `Recognition review: ${name}`, kept);
  const show = () => {
    const isAdjusted = assessment.value === 'adjusted';
    // Mounted once at most. Switching to another assessment and back only hides and shows it, so
    // what was filled in remains.
    if (isAdjusted) evidence ??= mountUKRecognitionEvidence(adjustment, { ...books, gap, saved: kept });
    showIf(isAdjusted, adjustment);
    showIf(assessment.value !== 'unknown', proof.el);
  };
  assessment.addEventListener('change', show);
  // Needed for a saved review: one that was 'adjusted' gets its evidence drawn straight away.
  show();
  return () => {
    if (assessment.value === 'unknown') return undefined;
    const review = { topic, reason: reason.value.trim(), ...proof.read() };
    // Evidence left over from an earlier choice of 'adjusted' is not read unless that choice still
    // stands.
    if (assessment.value !== 'adjusted' || !evidence) return { ...review, status: 'reviewed_no_adjustment' };
    return { ...review, status: 'adjusted', ...evidence.read() };
  };
}

/**
 * Opens the nearest `details` around the field, since the browser can't focus a control inside a
 * closed one. `invalid` doesn't bubble, which is why the listener on the form captures it.
 */
function open(target: EventTarget | null): void {
  const entry = target instanceof Element && target.closest('details');
  if (entry) entry.open = true;
}

/**
 * Like the three readers below, it never fails on a bad record: a value that is missing or no text
 * becomes ''.
 */
const accountOf = (account: Fields): SourceAccount => ({
  id: savedText(account, 'id'),
  code: savedText(account, 'code'),
  name: savedText(account, 'name'),
  type: savedText(account, 'type'),
});

const periodOf = (period: Fields): DeclaredPeriod => ({
  id: savedText(period, 'id'),
  label: savedText(period, 'label'),
  start: savedText(period, 'start'),
  end: savedText(period, 'end'),
});

/**
 * An empty predicate becomes undefined, so that "none" has one form only.
 */
const topicOf = (topic: Fields): NoteTopic => ({
  topic: savedText(topic, 'topic'),
  standard_paragraph: savedText(topic, 'standard_paragraph'),
  legal_reference: savedText(topic, 'legal_reference'),
  predicate: savedText(topic, 'predicate') || undefined,
});

/**
 * Measurements that aren't text are dropped, and anything but a list gives an empty one.
 */
const gapOf = (gap: Fields): RecognitionGap => ({
  topic: savedText(gap, 'topic'),
  standard_paragraph: savedText(gap, 'standard_paragraph'),
  supported_measurements: savedTexts(gap, 'supported_measurements'),
});
