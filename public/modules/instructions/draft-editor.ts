import { wordOptions } from '../../components/filters.ts';
import { momentOf } from '../../components/operations/instant.ts';
import { element } from '../../core/element.ts';
import { icons } from '../../core/icons.ts';
import { html, safeHtml } from '../../core/markup.ts';
import { personsPlace } from '../../core/persons-place.ts';
import { inMarkup, type Phrase, say } from '../../core/phrases.ts';
import { fiscalClock } from '../../services/fiscal-date.ts';
import { blankCommandLine, type Command } from '../../shared/instructions/command.ts';
import type { CommandReview } from '../../shared/instructions/review.ts';
import type { DraftEditor, ReviewDesk } from './review-desk.ts';

/**
 * The fields in which a person changes what was understood, as data:
 *
 *   const PAYMENT: DraftTerms = {
 *     terms: [
 *       ['Party name', 'party_name'],
 *       ['Number of bill {number}', 'payment.documents.*.document_reference'],
 *     ],
 *   };
 */
export interface DraftTerms {
  readonly terms: readonly Term[];
  /** Said after each change. */
  readonly changed?: Phrase;
  /** No field has a microphone of its own. */
  readonly isTyped?: boolean;
  /** Whatever the person writes answers the question that kept the draft back. */
  readonly answers?: true;
  /** Its day stays open where the sentence names none; elsewhere the proposed one becomes the command's own. */
  readonly keepsDay?: true;
  /** There is nothing to edit without this part of the command. */
  readonly needs?: keyof Command;
  /** Lines can be added and taken away. */
  readonly hasOwnLines?: true;
  /** Proposes what the sentence left open. */
  begin?(edited: Command, review: CommandReview): void;
}

/**
 * What a field is called and where it stands in the command, which also tells whether it takes a day, an amount or words.
 * With a `*` there is one for each line, called by its `{number}`.
 */
export type Term = readonly [label: string, path: PathOf<Command>, rules?: TermRules];

export interface TermRules {
  readonly when?: (command: Command) => boolean;
  /** What can be chosen, with its names. */
  readonly choices?: Readonly<Record<string, string>>;
  /** One of them always holds. */
  readonly isGiven?: true;
  readonly most?: number;
  /** It tells which record is meant, and is not to be changed. */
  readonly isFixed?: true;
  /** An emptied field is sent as an empty text, and not as something that was never said. */
  readonly keepsEmpty?: true;
  /** Where more depends on it than the one value. */
  readonly set?: (command: Command, value: string | null, given: Command) => void;
}

type PathOf<Part> = {
  [Name in keyof Part & string]-?: NonNullable<Part[Name]> extends string
    ? Name
    : NonNullable<Part[Name]> extends readonly (infer Row)[]
      ? `${Name}.${'*' | number}.${PathOf<Row>}`
      : `${Name}.${PathOf<NonNullable<Part[Name]>>}`;
}[keyof Part & string];

export function draftEditor(editor: DraftTerms): DraftEditor {
  const { terms, needs, changed = 'You changed something. Press Check to see whether it fits.' } = editor;
  return (host, desk) => {
    const { edited, review } = desk;
    if (needs && !edited[needs]) return;
    editor.begin?.(edited, review);
    const shown = terms.filter(([, , rules]) => rules?.when?.(edited) ?? true);
    if (!editor.keepsDay && shown.some(([, path]) => path === 'date')) edited.date = review.date;

    const form = element('div', { class: 'draft-terms' });
    form.innerHTML = markupOf(shown, edited, editor);
    form.addEventListener('input', ({ target }) => {
      if (!(target instanceof HTMLInputElement || target instanceof HTMLSelectElement)) return;
      const { term: place = '' } = target.dataset;
      const rules = shown.find(([, path]) => path === place.replace(/\.\d+\./, '.*.') || path === place)?.[2];
      const entered = target.value.trim();
      const value =
        (target.type === MOMENT && entered ? momentOf(entered) : entered) || (rules?.keepsEmpty ? '' : null);
      if (rules?.set) rules.set(edited, value, review.command);
      else write(edited, place, value);
      if (editor.answers) edited.question = null;
      desk.changed(changed);
    });
    if (editor.hasOwnLines) editLines(form, host, desk);
    host.append(form);
  };
}

const MOST_LINES = 100;

/** Each is prepared at once: the server has to say which records fit. */
function editLines(form: HTMLElement, host: HTMLElement, { edited, prepareEdited }: ReviewDesk): void {
  form.addEventListener('click', async ({ target }) => {
    const button = target instanceof Element && target.closest<HTMLElement>('[data-add-line], [data-remove-line]');
    if (!button) return;
    const { removeLine: at } = button.dataset;
    if (at !== undefined) {
      edited.lines.splice(Number(at), 1);
      // What was chosen for a line would count for the one that takes its place.
      for (const record of host.querySelectorAll<HTMLSelectElement>('[name^="entity:line:"]')) record.value = '';
      await prepareEdited('Removing the line…');
    } else if (edited.lines.length < MOST_LINES) {
      const place = personsPlace();
      edited.lines.push(blankCommandLine());
      await prepareEdited('Adding a line…');
      const names = host.querySelectorAll<HTMLElement>('[data-term$=".item_name"]');
      place.leadTo([...names].at(-1));
    }
  });
}

/** The terms of each line stand together. */
function markupOf(terms: readonly Term[], command: Command, { isTyped = false, hasOwnLines }: DraftTerms): string {
  const fieldOf = ([label, path, rules]: Term, at?: number) => {
    const place = at === undefined ? path : path.replace('*', String(at));
    const name: Phrase = at === undefined ? label : [label, { number: at + 1 }];
    return field(name, place, read(command, place), { ...rules, isTyped });
  };
  const listOf = ([, path]: Term) => /^(.*)\.\*/.exec(path)?.[1];
  return terms
    .map((term, place) => {
      const list = listOf(term);
      if (!list) return fieldOf(term);
      const own = terms.filter((other) => listOf(other) === list);
      if (own[0] !== terms[place]) return '';
      const rows = readRows(command, list);
      const isRemoved = hasOwnLines && rows.length > 1;
      const lines = rows.map((_, at) => {
        const fields = own.map((one) => fieldOf(one, at)).join('');
        const remove = isRemoved ? removeButton(at) : '';
        return own.length > 1 ? html`<div class="draft-terms__line">${safeHtml(fields + remove)}</div>` : fields;
      });
      return lines.join('') + (hasOwnLines && list === 'lines' ? ADD_LINE() : '');
    })
    .join('');
}

const ADD_LINE = () =>
  html`<button type="button" class="btn btn--secondary" data-add-line>${inMarkup('Add line')}</button>`;

const removeButton = (at: number) =>
  html`<button type="button" class="icon-btn" data-remove-line="${at}" aria-label="${say('Remove line')}">${safeHtml(icons.x)}</button>`;

type FieldRules = TermRules & Pick<DraftTerms, 'isTyped'>;

function field(label: Phrase, place: string, value: string, rules: FieldRules): string {
  const { choices, most = 2000, isTyped, isFixed, isGiven } = rules;
  if (isFixed) return html`<p>${inMarkup(label)} <bdi data-no-i18n>${value}</bdi></p>`;
  if (choices) {
    const offered = Object.entries({ ...(!(isGiven && value) && { '': 'Choose…' }), ...choices });
    return html`<label class="f">${inMarkup(label)}<select data-term="${place}">${wordOptions(offered, value)}</select></label>`;
  }
  const clock = place.endsWith('starts_at') ? clockOf(value) : undefined;
  if (clock !== undefined) {
    return html`<label class="f">${inMarkup(label)}<input type="${MOMENT}" data-term="${place}" value="${clock}"></label>`;
  }
  const kind = safeHtml(KINDS.find(([names]) => names.test(place))?.[1] ?? 'dir="auto"');
  const voice = safeHtml(isTyped ? 'data-no-voice' : '');
  return html`<label class="f">${inMarkup(label)}
    <input data-term="${place}" value="${value}" maxlength="${most}" autocomplete="off" ${kind} ${voice}></label>`;
}

const MOMENT = 'datetime-local';

/** A moment by the clock of the business; undefined where none was understood, so that it stays as it was said. */
function clockOf(value: string): string | undefined {
  const at = Date.parse(value);
  if (!value) return '';
  return Number.isNaN(at) ? undefined : fiscalClock(at);
}

/** By the last name of its place. */
const KINDS: readonly (readonly [names: RegExp, attributes: string])[] = [
  [/\b(?:date|from|to|as_of|planned_end|period_start|period_end)$/, 'type="date"'],
  [/\bmonth$/, 'type="month"'],
  [
    /\b(?:total|paid|amount|quantity|unit_price|discount|tax_percent|transfer_fee|minutes|rate|basis|installment|interest|residual|useful_life_months|occurrences|duration_minutes)$/,
    'inputmode="decimal" dir="ltr"',
  ],
];

// The command, by the names on the way to a value

type Branch = Record<string, unknown>;
const isBranch = (value: unknown): value is Branch => typeof value === 'object' && value !== null;

const partOf = (command: Command, names: readonly string[]): unknown =>
  names.reduce<unknown>((part, name) => (isBranch(part) ? part[name] : undefined), command);

const read = (command: Command, place: string): string => String(partOf(command, place.split('.')) ?? '');

function readRows(command: Command, list: string): readonly unknown[] {
  const rows = partOf(command, list.split('.'));
  return Array.isArray(rows) ? rows : [];
}

/** What the sentence said nothing of is there from now on. */
function write(command: Command, place: string, value: string | null): void {
  const names = place.split('.');
  const last = names.pop() ?? '';
  let part: unknown = command;
  for (const name of names) {
    if (Array.isArray(part)) while (part.length <= Number(name)) part.push(blankCommandLine());
    if (!isBranch(part)) return;
    part[name] ??= {};
    part = part[name];
  }
  if (isBranch(part)) part[last] = value;
}
