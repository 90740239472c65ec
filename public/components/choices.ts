import { say } from '../core/phrases.ts';
import { html, safeHtml } from '../core.ts';
import { LONG_LIST, narrowingField } from '../services/dialogs/narrow-choices.ts';
import { pagedList } from '../services/response-validators.ts';
import { type Fields, isIdentityText, must, recordOf } from '../services/values/answer-reading.ts';
import type { Place } from './page.ts';

/** A record that a form can choose, with all that the server says of it. */
export type Choice = Fields & { readonly id: string; readonly name: string };

/** Stock locations have a field of their own, `locationField`: goods never move at a place that has gone. */
const PATHS = {
  accounts: '/accounts',
  customers: '/customers',
  suppliers: '/suppliers',
  banks: '/bank-accounts',
  products: '/products?pageSize=1000&status=active',
} as const;

const LACKING = 'A record to choose from lacks its name';
const identity = must(isIdentityText, LACKING);
const readChoice = recordOf({ id: identity, name: identity }, LACKING);

type Lists = Map<string, Promise<readonly Choice[]>>;

const listsOf = new WeakMap<Place, Lists>();

/**
 * The records of a kind, read once for a page or dialog however many of its fields choose among them:
 *
 *   const accounts = await choicesOf(page, 'accounts');
 *   html`<label class="f"><span>Expense account</span>${safeHtml(
 *     choiceField('account_id', 'Choose an account', accounts.filter(isExpense), {
 *       saved: { id: line.account_id, name: line.account_name },
 *     }),
 *   )}</label>`
 */
export function choicesOf(page: Place, kind: keyof typeof PATHS): Promise<readonly Choice[]> {
  const lists: Lists = listsOf.get(page) ?? new Map();
  listsOf.set(page, lists);
  const known = lists.get(kind);
  if (known) return known;
  const path = PATHS[kind];
  const list = page.get(path).then((answer) => pagedList(answer, `GET ${path}`, readChoice).rows);
  lists.set(kind, list);
  // Who tries again asks again.
  list.catch(() => lists.delete(kind));
  return list;
}

export interface ChoiceOptions {
  /** What the record holds now. It stays chosen, and marked, also when nobody may choose it any more. */
  readonly saved?: { readonly id: string | null | undefined; readonly name?: string | null | undefined };
  /** How a choice is written, where its name doesn't tell it from others. */
  readonly textOf?: (choice: Choice) => string;
  readonly isRequired?: boolean;
}

/** Markup of a field that chooses one of the records, or none at first. A long list is searched by name or code. */
export function choiceField(
  name: string,
  none: string,
  choices: readonly Choice[],
  { saved, textOf = (choice) => choice.name, isRequired = false }: ChoiceOptions = {},
): string {
  const offered = choices.filter(isOffered);
  const option = (id: string, text: string, codes = '') => {
    const chosen = safeHtml(id === saved?.id ? 'selected' : '');
    return html`<option value="${id}" data-codes="${codes}" ${chosen}>${text}</option>`;
  };
  const options = offered.map((choice) => option(choice.id, textOf(choice), codesOf(choice)));
  if (saved?.id && !offered.some(({ id }) => id === saved.id)) {
    const gone = choices.find(({ id }) => id === saved.id);
    const text = gone ? textOf(gone) : (saved.name ?? '—');
    options.unshift(option(saved.id, say(['{name} (no longer offered)', { name: text }])));
  }
  drawn += 1;
  const id = `choice-${drawn}`;
  const search = options.length > LONG_LIST ? narrowingField(id) : '';
  const required = safeHtml(isRequired ? 'required' : '');
  return html`${safeHtml(search)}<select id="${id}" name="${name}" ${required}>
    <option value="" data-i18n="${none}">${say(none)}</option>${safeHtml(options.join(''))}</select>`;
}

/** Labels and search fields find their list by its id. */
let drawn = 0;

const isOffered = ({ active, archived }: Choice) => active !== false && active !== 0 && !archived;

const codesOf = ({ code, sku, barcode, phone }: Choice) => [code, sku, barcode, phone].filter(Boolean).join(' ');
