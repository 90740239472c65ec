/*
 * Writes the section of notes, each with its numbered heading, its paragraphs, a body that depends
 * on its state, and its issues. A generated note may carry a schedule, whose table takes its
 * columns from the fields of the first line and is turned when there are too many of them. One
 * number pattern decides both how a value is written and whether its cell gets the class for
 * numbers, so the two can't disagree.
 */
import { html, safeHtml, type TrustedMarkup } from '../../core/markup.ts';
import { inMarkup, sayFilled } from '../../core/phrases.ts';
import type { ScheduleLine, StatementNote } from './statement-package.ts';
import { grouped } from './statement-tables.ts';

/** The headings of schedules by the fields of their lines. */
const COLUMN_WORDS: Readonly<Record<string, string>> = {
  category: 'Category',
  amount: 'This period',
  comparative_amount: 'Comparative',
  item: 'Item',
  cost_formula: 'Cost formula',
  products: 'Products',
  class: 'Class',
  depreciation: 'Depreciation method and life',
  cost_opening: 'Cost at start',
  additions: 'Additions',
  disposals_cost: 'Disposals at cost',
  cost_closing: 'Cost at end',
  depreciation_opening: 'Depreciation at start',
  depreciation_charge: 'Charge for the period',
  depreciation_on_disposals: 'Depreciation on disposals',
  depreciation_closing: 'Depreciation at end',
  carrying_opening: 'Carrying amount at start',
  carrying_closing: 'Carrying amount at end',
  account: 'Account',
  provision: 'Provision',
  opening: 'At start',
  transferred_to: 'Transferred to',
  transferred_from: 'Transferred from',
  closing: 'At end',
  party: 'Party',
  relationship: 'Relationship',
  debits: 'Debits',
  credits: 'Credits',
  closing_balance: 'Balance at end',
  comparative_debits: 'Comparative debits',
  comparative_credits: 'Comparative credits',
};

/** What heads a column of a schedule. */
export const columnWords = (key: string): string => COLUMN_WORDS[key] ?? key.replaceAll('_', ' ');

/** Wider schedules are turned on their side, so that they fit on an upright sheet. */
const MOST_COLUMNS = 6;
/**
 * Matches a whole plain decimal, also negative or in parentheses: '1234.50', '-7' and '(300.00)'
 * pass. A text with separators, such as '1,234', doesn't, and is treated as words.
 */
const NUMBER = /^\(?-?\d+(?:\.\d+)?\)?$/;

export function notesSection(notes: readonly StatementNote[]): string {
  return html`<section class="statement-document__notes">
    <h2>${inMarkup('Notes to the financial statements')}</h2>
    ${safeHtml(notes.map(noteMarkup).join(''))}
  </section>`;
}

/** What heads a note, here and wherever something is said of it. */
export const noteTitle = ({ title }: StatementNote, at: number): TrustedMarkup =>
  safeHtml(html`<span data-no-i18n>${at + 1}.</span> ${inMarkup(title)}`);

/**
 * Issues are listed below the body whatever the state, so a note that is already written can still
 * show some.
 */
function noteMarkup(note: StatementNote, at: number): string {
  const { key, paragraphs, issues = [] } = note;
  return html`<section class="statement-document__note" data-note-key="${key}">
    <h3>${noteTitle(note, at)}</h3>
    <p class="statement-document__paragraphs">${inMarkup('Paragraphs')} ${inMarkup(paragraphs)}</p>
    ${safeHtml(bodyOf(note))}
    ${safeHtml(issues.map((issue) => html`<p class="statement-document__missing">${inMarkup(issue)}</p>`).join(''))}
  </section>`;
}

/**
 * A generated note shows its text, its schedule and then what a person added, each only if
 * present. A state that isn't named here falls through to 'Not yet written.'
 */
function bodyOf({ state, content, entry }: StatementNote): string {
  if (state === 'generated') {
    const text = content?.text ? html`<p>${inMarkup(content.text)}</p>` : '';
    return text + (content?.lines?.length ? scheduleTable(content.lines) : '') + written(entry?.body);
  }
  if (state === 'entered') return written(entry?.body);
  if (state === 'not_applicable') {
    return html`<p>${inMarkup('Not applicable to this business:')}</p>${safeHtml(written(entry?.reason))}`;
  }
  return html`<p class="statement-document__missing">${inMarkup('Not yet written.')}</p>`;
}

/**
 * The browser picks the direction from the text itself, because a person may write in another
 * script than the page's. Empty text leaves no paragraph behind.
 */
const written = (text: string | null | undefined): string =>
  text ? html`<p class="statement-document__written" dir="auto" data-no-i18n>${text}</p>` : '';

/**
 * The first line's fields set the layout for all: a field that a later line lacks shows as '—',
 * and one that only a later line has isn't shown. With ten fields and three lines the table is
 * turned into nine rows under four headings.
 */
function scheduleTable(lines: readonly ScheduleLine[]): string {
  const keys = Object.keys(lines[0] ?? {});
  const [first = '', ...others] = keys;
  // In a turned table each line is a column, and its last field decides whether the heading above
  // it gets the class for numbers.
  const last = others.at(-1) ?? first;
  const isTurned = keys.length > MOST_COLUMNS;
  const head = isTurned
    ? [
        heading(first),
        ...lines.map(
          (line) => html`<th class="${lookOf(line[last])}" data-no-i18n>${cellText(line[first], first)}</th>`,
        ),
      ]
    : keys.map((key) => heading(key, lines[0]?.[key]));
  // The first field is left out of the turned rows because its values already head the columns.
  const rows = isTurned
    ? others.map((key) => [heading(key), ...lines.map((line) => cell(line[key], key))])
    : lines.map((line) => keys.map((key) => cell(line[key], key)));
  return html`<table class="statement-document__table statement-document__schedule">
    <thead><tr>${safeHtml(head.join(''))}</tr></thead>
    <tbody>${safeHtml(rows.map((row) => `<tr>${row.join('')}</tr>`).join(''))}</tbody>
  </table>`;
}

/** It stands above its figures. */
const heading = (key: string, value?: unknown) => html`<th class="${lookOf(value)}">${inMarkup(columnWords(key))}</th>`;

const cell = (value: unknown, key: string) =>
  html`<td class="${lookOf(value)}" data-no-i18n>${cellText(value, key)}</td>`;

/** Amounts with their thousands apart, and words of ours in the person's language. People's names stay as they are. */
export function cellText(value: unknown, key: string): string {
  // Only null and undefined become a dash; a zero stays '0'.
  const text = String(value ?? '—');
  // Only numbers with a decimal point are grouped, so '1234.50' gets its thousands apart while a
  // whole number such as '1234' stays as it is.
  if (NUMBER.test(text)) return text.includes('.') ? grouped(text) : text;
  return key === 'party' ? text : sayFilled(text);
}

/**
 * A heading without a value is tested as the text 'undefined', which is no number, so it gets no
 * class.
 */
const lookOf = (value: unknown) => (NUMBER.test(String(value)) ? 'statement-document__number' : '');
