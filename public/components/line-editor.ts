import { setAttribute } from '../core/attributes.ts';
import { element } from '../core/element.ts';
import { icons } from '../core/icons.ts';
import { html, safeHtml } from '../core/markup.ts';
import { type Phrase, say, tell } from '../core/phrases.ts';
import { toast } from '../core/toast.ts';
import {
  type FindChoices,
  LONG_LIST,
  narrowingField,
  offerChoices,
  type SearchedChoice,
} from '../services/dialogs/narrow-choices.ts';
import { typedNumber } from '../services/exact-input.ts';
import { asksForTax } from '../services/taxes/asks-for-tax.ts';
import { reasonOf } from '../shared/reason-of.ts';

/**
 * The lines of an order, a bill or an entry, as somebody enters them: texts, which whoever reads the lines checks. Nothing is
 * drawn anew under the hands of the person. On a phone every line is a card. The form around hears of every change, also of a
 * line that comes or goes, as an `input`.
 *
 * ```ts
 * const lines = lineEditor<OrderLine>(host, {
 *   columns: [
 *     {
 *       label: 'Product Item',
 *       field: 'product_id',
 *       choices: ({ product_id: id, name }) => offered(products, { saved: { id, name } }),
 *     },
 *     { label: 'Ordered Qty', field: 'qty', check: ({ qty }) => saleQuantity(qty) },
 *     { label: 'Line Total', show: (line) => totalOf(line) },
 *   ],
 *   lines: held?.lines ?? [firstLine()],
 *   remove: 'Remove line',
 *   keepsOne: 'At least one item line is required',
 *   entered(line, field) {
 *     if (field === 'product_id') line.unit_price = priceOf(line);
 *   },
 * });
 * addButton.addEventListener('click', () => lines.add(firstLine()));
 * ```
 */
export interface LineEditor<Line> {
  all(): readonly Line[];
  /** Puts a line below the others, and the focus into it, unless somebody is busy elsewhere, as with a scanner. */
  add(line: Line, options?: { readonly keepsFocus?: boolean }): void;
  /** Call it after a change of anything else on which the figures of the lines depend, such as the date. */
  refresh(): void;
  /** Marks every field that is wrong, also those that nobody has touched, and fails with what is wrong with the first. */
  check(): void;
}

export interface Lines<Line> {
  columns: readonly LineColumn<Line>[];
  lines: readonly Line[];
  /** What a screen reader calls a line, with its `{number}`. */
  name?: string;
  /** On the button that takes a line away; without it the lines are given. */
  remove?: string;
  /** Said when somebody wants to take the last line away, which has to stay. */
  keepsOne?: string;
  /** While there are no more than these, none can be taken away. */
  least?: number;
  /** Other members of the line may follow the field that was just entered. */
  entered?(line: Line, field: FieldOf<Line>): void;
}

/** It is entered when it has a field, and only shown otherwise. */
export interface LineColumn<Line> {
  label: Phrase;
  field?: FieldOf<Line>;
  /** A name or another text. Without it and without choices, the column holds numbers. */
  isText?: boolean;
  /** A number that may be below zero: the number keys of some phones have no minus. */
  isSigned?: boolean;
  /** Hours and minutes. */
  isTime?: boolean;
  /** A day of the calendar. */
  isDay?: boolean;
  /** Stands in the field while it is empty. */
  hint?: string;
  /**
   * What can be chosen for the line, as `offered` gives it; nothing where it has no choice. A long list is searched. It may
   * depend on what was chosen in another column.
   */
  choices?: (line: Line) => readonly SearchedChoice[] | undefined;
  /** They are a few short words, and need no more room than a number. */
  isBrief?: boolean;
  /** A field about the line's tax. Where the business has nothing to do with tax, only lines that bear some show it. */
  isTax?: boolean;
  /** Lets the search go on where those end (see `findAmong`). */
  find?: FindChoices;
  /** Fails with the sentence that says what is wrong with the field. */
  check?: (line: Line) => unknown;
  /** A figure that can't be computed may fail. */
  show?: (line: Line) => string;
}

type FieldOf<Line> = { [Name in keyof Line]: Line[Name] extends string ? Name : never }[keyof Line] & string;

type Control = HTMLInputElement | HTMLSelectElement;

/** Stands for a figure that can't be computed. */
const UNKNOWN = '—';
/** So many columns stand side by side, under one row of labels. */
const SIDE_BY_SIDE = 7;

export function lineEditor<Line extends object>(
  host: HTMLElement,
  { columns: all, lines: first, name = 'Line {number}', remove, keepsOne, least = 0, entered }: Lines<Line>,
): LineEditor<Line> {
  const isTaxed = first.some((line) => all.some((column) => column.isTax && Number(enteredIn(line, column)) > 0));
  const columns = isTaxed || asksForTax() ? all : all.filter(({ isTax }) => !isTax);
  const lines = first.map((line) => ({ ...line }));
  /** What somebody has typed into a line since they chose something for it, or searched. */
  const typedSince = new WeakMap<Line, Map<FieldOf<Line>, string>>();
  host.className = columns.length > SIDE_BY_SIDE ? 'line-editor' : 'line-editor line-editor--table';

  function rowOf(line: Line): HTMLElement {
    const row = element('div', { role: 'group' }, ...columns.map((column) => cellOf(line, column)));
    if (remove) row.insertAdjacentHTML('beforeend', removeButton(remove));
    return row;
  }

  /** The figures, and what followed the last change. The field in which somebody types is left alone. */
  function show(): void {
    lines.forEach((line, at) => {
      const row = host.children[at];
      if (row) setAttribute(row, 'aria-label', say([name, { number: at + 1 }]));
      row?.querySelector('[data-remove]')?.toggleAttribute('disabled', lines.length <= least);
      columns.forEach((column, index) => {
        const cell = row?.children[index];
        const control = cell?.querySelector<Control>('[data-field]');
        const value = enteredIn(line, column);
        if (!control) write(cell?.querySelector('[data-shown]'), figureOf(line, column));
        else if (control.value !== value && control !== document.activeElement) control.value = value;
      });
    });
  }

  function enter(control: Control, line: Line): void {
    const column = columns.find(({ field }) => field === control.dataset.field);
    if (!column?.field) return;
    const isNumber = !column.choices && !column.isText;
    Object.assign(line, { [column.field]: isNumber ? typedNumber(control.value) : control.value });
    judge(control, line, column);
    entered?.(line, column.field);
    if (column.choices) typeAgain(line);
    if (column.choices) offerAnew(line, column);
    show();
  }

  /** Goods that are found only now bring their price, but what was typed meanwhile holds. */
  function typeAgain(line: Line): void {
    for (const [field, text] of typedSince.get(line) ?? []) {
      Object.assign(line, { [field]: text });
      entered?.(line, field);
    }
  }

  function judge(control: Control, line: Line, column: LineColumn<Line>): string {
    const problem = problemWith(line, column);
    control.setAttribute('aria-invalid', String(problem !== ''));
    tell(control.closest('.f')?.querySelector('small') ?? null, ...(problem ? [problem] : []));
    return problem;
  }

  /** What else is chosen in a line may depend on the choice that was just made. */
  function offerAnew(line: Line, chosen: LineColumn<Line>): void {
    const row = host.children[lines.indexOf(line)];
    columns.forEach((column, index) => {
      if (column.choices && column !== chosen) row?.children[index]?.replaceWith(cellOf(line, column));
    });
  }

  function take(at: number): void {
    if (keepsOne && lines.length === 1) {
      toast(keepsOne, 'warn');
      return;
    }
    lines.splice(at, 1);
    host.children[at]?.remove();
    show();
    tellForm();
    host.children[Math.min(at, lines.length - 1)]?.querySelector<HTMLElement>('[data-remove]')?.focus();
  }

  const tellForm = () => host.dispatchEvent(new Event('input', { bubbles: true }));

  const placeOf = (target: EventTarget | null) =>
    [...host.children].findIndex((row) => target instanceof Node && row.contains(target));

  host.addEventListener('input', ({ target, isTrusted }) => {
    const line = lines[placeOf(target)];
    if (!line) return;
    const control = target as Control;
    const isChoice = control.matches('select, [data-narrows]');
    if (isTrusted && isChoice) typedSince.delete(line);
    enter(control, line);
    const { field } = columns.find((column) => column.field && column.field === control.dataset.field) ?? {};
    if (isTrusted && !isChoice && field) {
      typedSince.set(line, new Map(typedSince.get(line)).set(field, String(line[field])));
    }
  });
  host.addEventListener('click', ({ target }) => {
    if (target instanceof Element && target.closest('[data-remove]')) take(placeOf(target));
  });
  host.replaceChildren(...lines.map(rowOf));
  show();

  return {
    all: () => lines,
    add(line, { keepsFocus = false } = {}) {
      lines.push({ ...line });
      host.append(rowOf(line));
      show();
      tellForm();
      if (keepsFocus || isTypingElsewhere()) return;
      host.lastElementChild?.querySelector<HTMLElement>('[data-narrows], [data-field]')?.focus();
    },
    refresh: show,
    check() {
      const problems = lines.flatMap((line, at) =>
        columns.map((column, index) => {
          const control = host.children[at]?.children[index]?.querySelector<Control>('[data-field]');
          return control ? judge(control, line, column) : '';
        }),
      );
      const first = problems.find((problem) => problem !== '');
      if (first) throw new Error(first);
    },
  };
}

/** Goods that were looked for may come once the person has gone on. */
const isTypingElsewhere = () => document.activeElement?.matches('input:not([data-narrows]), textarea') === true;

function cellOf<Line extends object>(line: Line, column: LineColumn<Line>): HTMLElement {
  const label = element('span', {});
  tell(label, column.label);
  const isName = column.isText || (column.choices !== undefined && !column.isBrief);
  const control = controlOf(line, column);
  if (control) {
    const remark = element('small', { role: 'alert' });
    const isBrief = column.isBrief || column.isDay;
    const kind = `f ${isName ? 'line-editor__name' : isBrief ? 'line-editor__brief' : ''}`.trim();
    if (!control.id) return element('label', { class: kind }, label, control, remark);
    // Two fields, of which each has its own name.
    const search = element('div', { class: 'line-editor__search' });
    search.innerHTML = narrowingField(control.id, `${say(column.label)}: ${say('Search…')}`);
    search.append(control);
    return element('div', { class: kind }, element('label', { for: control.id }, label), search, remark);
  }
  const kind: Readonly<Record<string, string>> = isName ? { dir: 'auto' } : { class: 'num' };
  const shown = element('span', { 'data-shown': '', 'data-no-i18n': '', ...kind });
  return element('div', { class: isName ? 'f line-editor__name' : 'f line-editor__figure' }, label, shown);
}

/** A field that is searched has an id. */
function controlOf<Line extends object>(line: Line, column: LineColumn<Line>): Control | undefined {
  const { field, isText, isSigned, isTime, isDay, hint, choices, find } = column;
  if (!field) return undefined;
  const keyboard: Readonly<Record<string, string>> = isText
    ? { dir: 'auto' }
    : isSigned
      ? { inputmode: 'text', class: 'num' }
      : { inputmode: 'decimal' };
  if (isTime || isDay) return element('input', { 'data-field': field, type: isDay ? 'date' : 'time', required: '' });
  if (!choices) {
    const told = hint && { placeholder: say(hint), 'data-i18n-placeholder': hint };
    return element('input', { 'data-field': field, autocomplete: 'off', ...keyboard, ...told });
  }
  const offered = choices(line);
  if (!offered) return undefined;
  const value = enteredIn(line, column);
  // The list must never show another choice than the line holds.
  const isThere = offered.some(([choice]) => choice === value);
  const options = [...(isThere ? [] : [[value, UNKNOWN] as const]), ...offered];
  if (options.length <= LONG_LIST) {
    return element(
      'select',
      { 'data-field': field },
      ...options.map(([choice, text]) => element('option', { value: choice, dir: 'auto', 'data-no-i18n': '' }, text)),
    );
  }
  drawn += 1;
  const select = element('select', { 'data-field': field, id: `line-choice-${drawn}` });
  // While somebody searches, nothing may be chosen, and then the form can't be sent.
  select.required = !options.some(([choice]) => choice === '');
  offerChoices(select, options, find);
  select.value = value;
  return select;
}

/** Label and search field find the list by its id. */
let drawn = 0;

/** Others watch what changes, and there may be hundreds of lines. */
function write(host: Element | null | undefined, text: string): void {
  if (host && host.textContent !== text) host.textContent = text;
}

const enteredIn = <Line extends object>(line: Line, { field }: LineColumn<Line>): string =>
  field ? String(line[field]) : '';

function figureOf<Line>(line: Line, { show }: LineColumn<Line>): string {
  try {
    return show?.(line) ?? '';
  } catch {
    return UNKNOWN;
  }
}

function problemWith<Line>(line: Line, { check }: LineColumn<Line>): string {
  try {
    check?.(line);
    return '';
  } catch (error) {
    return reasonOf(error);
  }
}

const removeButton = (label: string) =>
  html`<button type="button" class="icon-btn" data-remove aria-label="${say(label)}">${safeHtml(icons.x)}</button>`;
