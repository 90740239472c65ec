/**
 * How an entry form is written:
 *
 *  1. It is a section of the shell (see `public/modules/offline-app/context.ts`), in a file of its own or with its kin:
 *       export function installAssetForms(shell: Shell) {
 *         shell.FORMS_STATE.asset = fieldForm(shell, { t: 'Add Fixed Asset', s: '…', fields, save });
 *         return {};
 *       }
 *  2. `fields(record)` names its fields in their order, with the kinds below. They are drawn, labelled, read and refused here.
 *  3. `save(values, record)` gets what was read, as exact amounts, quantities, parties, items. False keeps the form open:
 *     tell why first, with `refuseField(shell, 'sku', '…')`. True closes it, saves the book and looks after the cash.
 *     Thrown errors are shown.
 *  4. `live(record)` binds figures that follow the typing. The control of the field `cost` is `#form-cost`.
 *  5. A form that no list of fields describes gives `body(record)` and `init(record)` itself: see `EntryForm`.
 *  6. `edits: true` for forms that also change a record: only they get one. `shell.openForm('asset')` opens it.
 *
 * Those that there are stand in `public/modules/offline-app/`: what moves money in `money/` (`party-payments.ts` receives it from
 * customers and pays suppliers), all others in `forms/`.
 */

import { lateList } from '../../../packages/shared/late-list.ts';
import { html, safeHtml, type TrustedMarkup } from '../../core/markup.ts';
import { personsPlace } from '../../core/persons-place.ts';
import { inMarkup, type Phrase, say } from '../../core/phrases.ts';
import { phoneText } from '../../shared/search-text.ts';
import type { AccountHead, Party, ShellBook, StockItem } from '../../shared/shell-records.ts';
import { showProblem } from '../dialogs/empty-fields.ts';
import { firstChoices, isOffered, LONG_LIST, narrowingField } from '../dialogs/narrow-choices.ts';
import { accountChoice } from '../ledger/account-name.ts';

/** False: refused, and the person knows why. True: saved. */
export type SaveAnswer = boolean | Promise<boolean>;
export type SaveForm = () => SaveAnswer;

/** An entry of the table `FORMS`. */
export interface EntryForm<Entry extends object = object> {
  /** Title and subtitle; `te` and `se` are those for a record that is edited. */
  t: string;
  s: string;
  te?: string;
  se?: string;
  /** Text of the Save button. */
  saveLabel?: string;
  edits?: boolean;
  /** Its markup. */
  body(record?: Entry): string;
  /** Binds the controls, once they stand on the page, and gives the save function. */
  init(record?: Entry): SaveForm;
}

export type FormKind =
  | ('inv' | 'bill' | 'rcpt' | 'pay' | 'jv' | 'dtargets' | 'dlarge' | 'payout' | 'payin' | 'xfer' | 'grn' | 'gdn')
  | ('account' | 'accountEdit' | 'return' | 'customer' | 'supplier' | 'item' | 'itemcost' | 'asset' | 'employee')
  | 'aientry';

export type FormTable = Partial<Record<FormKind, EntryForm>>;

/** What fields need of the shell. Give them the shell. */
export interface FormGround {
  $<Found extends HTMLElement = HTMLElement>(selector: string): Found | null;
  readonly D: ShellBook;
  toast(phrase: Phrase): void;
  isoToday(): string;
  partyLabel(list: readonly Party[], party: Party): string;
  liveItems(): StockItem[];
  readMoneyField(id: string, label: string, rules?: MoneyRules): ExactAmount | null;
  readQtyField(id: string, label: string, rules?: { positive?: boolean }): ExactQuantity | null;
}

export interface MoneyRules {
  /** An empty field is refused instead of read as 0. */
  required?: boolean;
  positive?: boolean;
  allowNegative?: boolean;
}
export interface ExactAmount {
  minor: bigint;
  /** Plain decimal text, as records keep it. */
  major: string;
}
export interface ExactQuantity {
  /** In ten-thousandths. */
  scaled: bigint;
  n: number;
  text: string;
}

/** One field of a form, and how it is read. */
export interface Field<Value> {
  draw(id: string, ground: FormGround): string;
  /** `REFUSED` after the person was told what is wrong. */
  read(id: string, ground: FormGround): Value | typeof REFUSED;
}
export const REFUSED = Symbol('refused');

type FieldList = Readonly<Record<string, Field<unknown>>>;
type ValuesOf<Fields extends FieldList> = {
  [Name in keyof Fields]: Fields[Name] extends Field<infer Value> ? Value : never;
};

export interface FieldFormRecord<Fields extends FieldList, Entry extends object>
  extends Omit<EntryForm<Entry>, 'body' | 'init'> {
  fields(record?: Entry): Fields;
  live?(record?: Entry): void;
  save(values: ValuesOf<Fields>, record?: Entry): SaveAnswer;
}

export function fieldForm<Fields extends FieldList, Entry extends object = object>(
  ground: FormGround,
  { fields, live, save, ...texts }: FieldFormRecord<Fields, Entry>,
): EntryForm<Entry> {
  let drawn: FieldList = {};
  return {
    ...texts,
    body(record) {
      drawn = fields(record);
      return Object.entries(drawn)
        .map(([name, field]) => field.draw(fieldId(name), ground))
        .join('');
    },
    init(record) {
      live?.(record);
      return () => {
        if (record) renewUntouched(ground, fields(record));
        const values = readFields(ground, drawn as Fields);
        return values !== null && save(values, record);
      };
    },
  };
}

/** What the person left alone is saved as the record has it now: another device may have changed it since the form opened. */
function renewUntouched(ground: FormGround, fields: FieldList): void {
  const now = document.createElement('template');
  now.innerHTML = Object.entries(fields)
    .map(([name, field]) => field.draw(fieldId(name), ground))
    .join('');
  for (const current of now.content.querySelectorAll<Control>('input[id], select[id], textarea[id]')) {
    const shown = ground.$<Control>(`#${current.id}`);
    if (shown && shown.value === firstValue(shown)) redraw(shown, firstValue(current));
  }
}

type Control = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

/** What a control was drawn with. */
const firstValue = (control: Control): string =>
  'options' in control
    ? ((control.querySelector<HTMLOptionElement>('option[selected]') ?? control.options[0])?.value ?? '')
    : control.defaultValue;

/** Whether it says something else than when it was drawn. */
export const isTouched = (control: Control): boolean =>
  control.type === 'checkbox' || control.type === 'radio'
    ? (control as HTMLInputElement).checked !== (control as HTMLInputElement).defaultChecked
    : control.value !== firstValue(control);

/** As if it had been drawn with this value: whoever types the old one after a refused save means it. */
function redraw(control: Control, value: string): void {
  // The list may not offer this value any more, after something else was chosen in the form.
  if ('options' in control && !isOffered(control, value)) return;
  control.value = value;
  if (!('options' in control)) control.defaultValue = value;
  else for (const option of control.options) option.defaultSelected = option.value === value;
}

/** Every field in its turn, up to the first that is refused; null then. */
export function readFields<Fields extends FieldList>(ground: FormGround, fields: Fields): ValuesOf<Fields> | null {
  const values: Record<string, unknown> = {};
  for (const [name, field] of Object.entries(fields)) {
    values[name] = field.read(fieldId(name), ground);
    if (values[name] === REFUSED) return null;
  }
  return values as ValuesOf<Fields>;
}

export const fieldId = (name: string): string => `form-${name}`;

/** Says what is wrong with a field and leads there, after a wait only from the `place`. Gives the answer of a save function. */
export function refuseField(
  ground: Pick<FormGround, '$' | 'toast'>,
  name: string,
  problem: Phrase,
  place = personsPlace(),
): false {
  const control = ground.$(`#${fieldId(name)}`);
  ground.toast(problem);
  if (control) showProblem(control, say(problem));
  place.leadTo(control);
  return false;
}

/** Refuses the field with that id: the answer of its `read`. */
export function refused(id: string, ground: Pick<FormGround, '$' | 'toast'>, problem: Phrase): typeof REFUSED {
  refuseField(ground, id.slice(fieldId('').length), problem);
  return REFUSED;
}

// The kinds of fields. `needs` is the sentence that refuses an empty one.

interface TextOptions {
  value?: string | undefined;
  /** Stands in the empty field: "e.g. Petty Cash". */
  example?: string;
  needs?: string;
  max?: number;
  /** More than one line. */
  rows?: number;
  type?: 'text' | 'tel' | 'search';
  /** It only shows the text. */
  fixed?: boolean;
}

/** Read without the blanks around it. */
export const textField = (label: string, options: TextOptions = {}): Field<string> => ({
  draw(id) {
    const { value = '', example = '', max = 200, rows, type = 'text', fixed } = options;
    const hint = example && html` placeholder="${example}" data-i18n-placeholder="${example}"`;
    const shared = safeHtml(html`id="${id}" maxlength="${max}"${safeHtml(hint)}${safeHtml(fixed ? ' readonly' : '')}`);
    if (rows) return labelled(id, label, html`<textarea ${shared} rows="${rows}" dir="auto">${value}</textarea>`);
    return labelled(id, label, html`<input ${shared} type="${type}" dir="auto" autocomplete="off" value="${value}">`);
  },
  read: (id, ground) => needed(id, ground, options.needs),
});

interface AmountOptions extends MoneyRules {
  /** Decimal text, as records hold it. */
  value?: string | number | undefined;
  example?: string;
  /** Its name in refusals, where the label says more than that. */
  called?: string;
  /** It only shows the figure. */
  disabled?: boolean;
}

/** In the currency of the business. */
export const moneyField = (label: string, options: AmountOptions = {}): Field<ExactAmount> => ({
  draw: (id) => labelled(id, label, figure(id, options)),
  read: (id, ground) => ground.readMoneyField(id, options.called ?? label, options) ?? REFUSED,
});

/** With up to four decimals. `positive: false` takes 0, and an empty field for 0. */
export const quantityField = (label: string, options: AmountOptions = {}): Field<ExactQuantity> => ({
  draw: (id) => labelled(id, label, figure(id, options)),
  read(id, ground) {
    const { positive = true, called = label } = options;
    if (!positive && typedIn(id, ground) === '') return { scaled: 0n, n: 0, text: '0' };
    return ground.readQtyField(id, called, { positive }) ?? REFUSED;
  },
});

/** A day as YYYY-MM-DD; the business's own today unless told otherwise. */
export const dateField = (
  label = 'Date',
  { value, needs }: { value?: string; needs?: string } = {},
): Field<string> => ({
  draw: (id, ground) => labelled(id, label, html`<input type="date" id="${id}" value="${value ?? ground.isoToday()}">`),
  read: (id, ground) => needed(id, ground, needs),
});

/** By its codes a choice is found too: see `SearchedChoice`. */
export type Choice = readonly [value: string, text: string, codes?: string | undefined];
interface ChoiceOptions {
  value?: string | undefined;
  needs?: string;
  disabled?: boolean;
  /** The texts are names out of the book, which nobody translates. */
  names?: boolean;
}

export const choiceField = (label: string, choices: readonly Choice[], options: ChoiceOptions = {}): Field<string> => ({
  draw(id) {
    const off = safeHtml(options.disabled ? ' disabled' : '');
    const markup = safeHtml(optionsMarkup(choices, options));
    return labelled(id, label, html`<select id="${id}"${off}>${markup}</select>`);
  },
  read: (id, ground) => needed(id, ground, options.needs),
});

/** A few choices that all stand in sight. */
export const chipsField = (label: string, choices: readonly Choice[], chosen = choices[0]?.[0]): Field<string> => ({
  draw(id) {
    const chips = choices.map(([value, text]) => {
      const on = safeHtml(value === chosen ? ' checked' : '');
      return html`<input type="radio" id="${id}-${value}" name="${id}" value="${value}"${on}>
        <label for="${id}-${value}">${inMarkup(text)}</label>`;
    });
    return html`<div class="fld" id="${id}" role="radiogroup" aria-labelledby="${id}-name">
      <b class="fld-name" id="${id}-name">${inMarkup(label)}</b><div class="seg">${safeHtml(chips.join(''))}</div>
    </div>`;
  },
  read: (id, { $ }) => $<HTMLInputElement>(`input[name="${id}"]:checked`)?.value ?? '',
});

/** One of the customers or suppliers that aren't archived. */
export const partyField = (
  label: string,
  list: 'customers' | 'suppliers',
  { value = '', needs = list === 'customers' ? 'Pick a customer' : 'Pick a supplier' } = {},
): Field<Party> =>
  recordField({
    needs,
    value,
    label,
    first: list === 'customers' ? 'Select customer…' : 'Select supplier…',
    records: ({ D }) => D[list].filter(({ arch }) => !arch),
    words: (party, { D, partyLabel }) => [partyLabel(D[list], party), phoneText(party.p)],
  });

/** `text` is how an item is offered. */
export const itemField = (
  label = 'Item',
  { value = '', needs = 'Pick an item', text = ({ n, c }: StockItem) => `${n} (${c})` } = {},
): Field<StockItem> =>
  recordField({
    needs,
    value,
    label,
    first: 'Select item…',
    records: (ground) => ground.liveItems(),
    words: (item) => [text(item), item.bc],
  });

/** One of these accounts. */
export const accountField = <Head extends Pick<AccountHead, 'c' | 'n'>>(
  label: Phrase,
  heads: readonly Head[],
  { value = '', needs = 'Choose an account' } = {},
): Field<Head> =>
  recordField({
    needs,
    value,
    label,
    first: 'Choose an account…',
    records: () => heads,
    words: (head) => [accountChoice(titled(head), heads.map(titled))],
  });

const titled = ({ c, n }: Pick<AccountHead, 'c' | 'n'>) => ({ code: c, name: n });

interface RecordOptions<Entry> {
  readonly label: Phrase;
  readonly first: string;
  readonly value: string;
  readonly needs: string;
  records(ground: FormGround): readonly Entry[];
  /** Its name, and by which codes it is found too. */
  words(record: Entry, ground: FormGround): readonly [text: string, codes?: string | undefined];
}

/** The person means the record that he saw, also when a download has given its code to another one since. */
function recordField<Entry extends { c: string; uid?: string }>(options: RecordOptions<Entry>): Field<Entry> {
  const { label, first, value, needs, records, words } = options;
  let offered: ReadonlyMap<string, Entry> = new Map();
  return {
    draw(id, ground) {
      offered = new Map(records(ground).map((record) => [record.c, record]));
      const entries = [...offered];
      // Nobody waits for the names of thousands who aren't searched yet.
      const choices = lateList(entries.length, (at): Choice => {
        const [code, record] = entries[at] as [string, Entry];
        return [code, ...words(record, ground)];
      });
      return picker(id, label, first, choices, value);
    },
    read(id, ground) {
      const code = needed(id, ground, needs);
      if (code === REFUSED) return REFUSED;
      const live = records(ground);
      const seen = offered.get(code);
      const isMeant = (each: Entry) => (seen ? each === seen || (each.uid && each.uid === seen.uid) : each.c === code);
      const record = live.find(isMeant);
      if (record) return record;
      return refused(id, ground, 'What you chose is no longer there. Choose again.');
    },
  };
}

/** A remark between the fields. */
export const noteField = (text: Phrase): Field<undefined> => ({
  draw: () => html`<p class="hint">${inMarkup(text)}</p>`,
  read: () => undefined,
});

/** Whatever else stands between the fields: a preview, a button, details that unfold. Build it with `html`. */
export const markupField = (markup: string): Field<undefined> => ({ draw: () => markup, read: () => undefined });

// Markup for forms that draw themselves.

/** A control below its words. */
export const labelled = (id: string, label: Phrase, control: string): string =>
  html`<div class="fld"><label for="${id}">${inMarkup(label)}</label>${safeHtml(control)}</div>`;

/** Options of a `<select>`. */
export const optionsMarkup = (choices: readonly Choice[], { value, names }: ChoiceOptions = {}): string =>
  choices
    .map(([option, text]) => {
      const on = safeHtml(option === value ? ' selected' : '');
      const key: TrustedMarkup = safeHtml(names || !text ? '' : html` data-i18n="${text}"`);
      // A name keeps its own direction on a screen that reads from right to left: "2000 — Accounts Payable" would turn
      // round. Marks in the text would do it too, but who types the name's first letters wouldn't find it any more.
      const way = safeHtml(names ? ' dir="auto"' : '');
      return html`<option value="${option}"${on}${way}${key}>${names ? text : say(text)}</option>`;
    })
    .join('');

/** A choice among names out of the book, after a first entry that stands for none. */
export function picker(id: string, label: Phrase, first: string, choices: readonly Choice[], value = ''): string {
  const names = optionsMarkup(firstChoices(choices, value), { value, names: true });
  const search = choices.length > LONG_LIST ? narrowingField(id, `${say(label)}: ${say('Search…')}`, choices) : '';
  const list = html`<select id="${id}">${safeHtml(optionsMarkup([['', first]]) + names)}</select>`;
  return labelled(id, label, search + list);
}

function figure(id: string, { value = '', example = '0', disabled }: AmountOptions): string {
  const off = safeHtml(disabled ? ' disabled' : '');
  return html`<input id="${id}" inputmode="decimal" autocomplete="off" dir="ltr" placeholder="${example}" value="${value}"${off}>`;
}

/** What stands in the control with that id, without the blanks around it. */
export const typedIn = (id: string, { $ }: Pick<FormGround, '$'>): string =>
  $<HTMLInputElement | HTMLSelectElement>(`#${id}`)?.value.trim() ?? '';

function needed(id: string, ground: FormGround, needs: string | undefined): string | typeof REFUSED {
  const text = typedIn(id, ground);
  return !text && needs ? refused(id, ground, needs) : text;
}
