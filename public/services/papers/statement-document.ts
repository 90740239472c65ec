/*
 * Builds one element with a cover, the primary statements and their notes out of two server
 * answers, and returns it without attaching it to the page. The two answers must agree on digest
 * and period before anything is made. Whether the notes are ready then decides the watermark, the
 * wording of the footer, and the status and open points on the cover. A note's number is its place
 * in the list of notes, and the statements, the cover and the notes section all count from that
 * same list, so its order must not change between them.
 */
import { addStyle } from '../../core/add-style.ts';
import { html, safeHtml } from '../../core/markup.ts';
import { inMarkup, ownText } from '../../core/phrases.ts';
import look from '../../styles/statement-document.css';
import { costsWaitNote } from '../reports/costs-waiting.ts';
import { notesSection, noteTitle } from './statement-notes.ts';
import type { NotesChecklist, StatementNote, StatementsPackage } from './statement-package.ts';
import { type NoteNumbers, primaryStatements } from './statement-tables.ts';

export interface StatementDocument {
  readonly statements: StatementsPackage;
  readonly notes: NotesChecklist;
  /**
   * Without it the cover is headed 'Financial statements' and names no legal form.
   */
  readonly identity?: { readonly name: string; readonly legalForm?: string };
  /** An instant in UTC. */
  readonly printedAt?: string;
}

/**
 * Stands in the watermark and as the status on the cover; the footer has a shorter wording of its
 * own.
 */
const DRAFT = 'DRAFT — not ready for review';
const READY = 'Ready for the accountant’s review — not approved';
const APPROVAL =
  'Not statutorily approved. The Companies Act 2017 Fifth Schedule items are not covered by this document.';

/**
 * The financial statements and their notes as one paper, in the figures that the server computed. The element stands in no
 * page yet. Until all notes are ready, every sheet says that it is a draft.
 */
export function buildStatementDocument(
  page: Document,
  { statements, notes, identity, printedAt = new Date().toISOString() }: StatementDocument,
): HTMLElement {
  checkSources(statements, notes);
  // Only a literal true counts, so a missing or odd value leaves the paper a draft. coverOf
  // applies the same test, and the two must stay alike, or the cover would contradict the footer.
  const isReady = notes.ready_for_review === true;
  const article = page.createElement('article');
  article.className = 'statement-document';
  article.dataset.paper = 'a4';
  article.dataset.ready = String(isReady);
  const watermark = html`<div class="statement-document__watermark" aria-hidden="true">${inMarkup(DRAFT)}</div>`;
  const state = isReady ? 'Ready for review, not approved' : 'DRAFT';
  // Cuts the instant after its minutes: one that ends in 'T09:05:30.000Z' shows as '09:05' after
  // its day. No time zone is converted, so printedAt must already be in UTC for the label in the
  // footer to be true.
  const time = printedAt.slice(0, 16).replace('T', ' ');
  // The parts come as finished markup with their values already escaped, and safeHtml keeps them
  // from being escaped twice.
  article.innerHTML = html`${safeHtml(isReady ? '' : watermark)}
    <footer class="statement-document__footer">${inMarkup('Statements digest')}
      ${ownText(statements.review_digest)} · ${inMarkup('Printed')}
      ${ownText(`${time} UTC`)} · ${inMarkup(state)}${costsWaitNote()}</footer>
    ${safeHtml(coverOf(statements, notes, identity))}
    ${safeHtml(primaryStatements(statements, numbersOf(notes.notes)))}
    ${safeHtml(notesSection(notes.notes))}`;
  addStyle(look);
  return article;
}

/**
 * The digest is compared before the period, so books that changed between the two reads are
 * reported as such even when the periods differ too.
 */
function checkSources(statements: StatementsPackage | undefined, notes: NotesChecklist | undefined): void {
  if (!statements?.current || !notes?.notes) throw new Error('The statements or their notes are unavailable.');
  if (statements.review_digest !== notes.review_digest) {
    throw new Error('The books changed between reading the statements and their notes. Prepare the document again.');
  }
  const { from, to } = statements.current;
  // Notes without a period fail the first comparison, so `notes.period.to` is read only when there
  // is one.
  if (from !== notes.period?.from || to !== notes.period.to) {
    throw new Error('The statements and the notes are for different periods.');
  }
}

/** The first note that explains an account is the one to look up. */
function numbersOf(notes: readonly StatementNote[]): NoteNumbers {
  const numbered = notes.map((note, at) => ({ note, number: at + 1 }));
  const accounts = numbered.flatMap(({ note, number }) =>
    (note.content?.accounts ?? []).map((id) => [id, number] as const),
  );
  // A Map keeps the last value set for a key, hence the reversal. If notes 2 and 5 both list an
  // account, the pair with 5 goes in first and the one with 2 replaces it.
  return {
    ofAccount: new Map(accounts.reverse()),
    ofKey: new Map(numbered.map(({ note, number }) => [note.key, number])),
  };
}

function coverOf(
  { current, comparative, currency }: StatementsPackage,
  { ready_for_review, standard, notes, issues }: NotesChecklist,
  identity: StatementDocument['identity'],
): string {
  const isReady = ready_for_review === true;
  const { from, to } = current;
  // Without comparative figures the sentence says so outright, and has no {start} or {end} to
  // fill.
  const period = comparative
    ? inMarkup([
        'For the period from {from} to {to}, with comparative figures for {start} to {end}. Amounts in {currency}.',
        { from, to, start: comparative.from, end: comparative.to, currency },
      ])
    : inMarkup([
        'For the period from {from} to {to}, with comparative figures for no earlier period. Amounts in {currency}.',
        { from, to, currency },
      ]);
  // A business's name is kept out of translation, but the heading that stands in for it is
  // translated.
  const name = identity
    ? html`<h1 data-no-i18n>${identity.name}</h1>`
    : html`<h1>${inMarkup('Financial statements')}</h1>`;
  const form = identity?.legalForm ? html`<p data-no-i18n>${identity.legalForm}</p>` : '';
  const prepared = inMarkup([
    'Prepared under the {standard}, issued by the {issuer}.',
    { standard: standard.name, issuer: standard.issuer },
  ]);
  return html`<section class="statement-document__cover">
    ${safeHtml(name)}
    ${safeHtml(form)}
    <h2>${inMarkup('Financial statements and notes')}</h2>
    <p>${period}</p>
    <p>${prepared}</p>
    <p class="statement-document__status">${inMarkup(isReady ? READY : DRAFT)}</p>
    <p>${inMarkup(APPROVAL)}</p>
    <p>${inMarkup(standard.confirmation)}</p>
    ${safeHtml(isReady ? '' : openPoints(notes, issues))}
  </section>`;
}

/** What keeps the document a draft. */
function openPoints(notes: readonly StatementNote[], issues: readonly string[]): string {
  // Headings are made before the filter below, so each note keeps its number from the full list:
  // if only the third of five is missing, it is listed as 3, not 1.
  const titled = notes.map((note, at) => ({ ...note, heading: noteTitle(note, at) }));
  const missing = titled.filter(({ state }) => state === 'missing').map(({ heading }) => html`<li>${heading}</li>`);
  // Problems of the whole document come first, then those of single notes, each led by the heading
  // of its note.
  const problems = [
    ...issues.map((issue) => html`<li>${inMarkup(issue)}</li>`),
    ...titled.flatMap(({ heading, issues: own = [] }) =>
      own.map((issue) => html`<li>${heading}: ${inMarkup(issue)}</li>`),
    ),
  ];
  return listUnder('Notes still to be written', missing) + listUnder('Problems to resolve', problems);
}

/**
 * An empty list gives no heading either. The points must be finished markup, as they are joined
 * without escaping.
 */
const listUnder = (heading: string, points: readonly string[]): string =>
  points.length === 0 ? '' : html`<h3>${inMarkup(heading)}</h3><ul>${safeHtml(points.join(''))}</ul>`;
