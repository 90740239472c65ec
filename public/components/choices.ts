import { inMarkup, type Phrase, say } from '../core/phrases.ts';
import { html, safeHtml } from '../core.ts';
import { firstChoices, LONG_LIST, narrowingField } from '../services/dialogs/narrow-choices.ts';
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

const listsOf = new WeakMap<Reads, Lists>();

type Reads = Pick<Place, 'get'>;

/**
 * The records of a kind, read once for a page or dialog however many of its fields choose among them:
 *
 *   const accounts = await choicesOf(page, 'accounts');
 *   const fields = recordChoice('account_id', 'Expense account', accounts.filter(isExpense), {
 *     none: 'Choose an account',
 *     saved: { id: line.account_id, name: line.account_name },
 *   });
 */
export function choicesOf(page: Reads, kind: keyof typeof PATHS): Promise<readonly Choice[]> {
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

export interface OfferOptions {
  /** What the record holds now. It stays there, marked, also when nobody may choose it any more. */
  readonly saved?: { readonly id: string | null | undefined; readonly name?: string | null | undefined };
  /** How a choice is written, where its name doesn't tell it from others. */
  readonly textOf?: (choice: Choice) => string;
}

/** What a list offers, each with the text for it. Editors of lines take it as it is. */
export function offered(
  choices: readonly Choice[],
  { saved, textOf = ({ name }) => name }: OfferOptions = {},
): (readonly [id: string, text: string])[] {
  const open = choices.filter(({ active, archived }) => active !== false && active !== 0 && !archived);
  const texts = open.map((choice) => [choice.id, textOf(choice)] as const);
  if (!saved?.id || open.some(({ id }) => id === saved.id)) return texts;
  const gone = choices.find(({ id }) => id === saved.id);
  const name = gone ? textOf(gone) : (saved.name ?? '—');
  return [[saved.id, say(['{name} (no longer offered)', { name }])], ...texts];
}

export interface RecordChoiceOptions extends OfferOptions {
  /** What stands there as long as nothing is chosen. */
  readonly none: string;
  readonly isRequired?: boolean;
}

/** Markup of a field, with its label, that chooses one of the records. A long list is searched by name or code. */
export function recordChoice(
  name: string,
  label: Phrase,
  choices: readonly Choice[],
  { none, isRequired = false, ...options }: RecordChoiceOptions,
): string {
  const codes = new Map(choices.map((choice) => [choice.id, codesOf(choice)]));
  const all = offered(choices, options).map(([id, text]) => [id, text, codes.get(id)] as const);
  const list = firstChoices(all, options.saved?.id ?? '').map(([id, text, code]) => {
    const chosen = safeHtml(id === options.saved?.id ? 'selected' : '');
    return html`<option value="${id}" data-codes="${code}" dir="auto" data-no-i18n ${chosen}>${text}</option>`;
  });
  drawn += 1;
  const id = `choice-${drawn}`;
  const search = all.length > LONG_LIST ? narrowingField(id, `${say(label)}: ${say('Search…')}`, all) : '';
  const required = safeHtml(isRequired ? 'required' : '');
  return html`<div class="f"><label for="${id}">${inMarkup(label)}</label>
    ${safeHtml(search)}
    <select id="${id}" name="${name}" ${required}>
      <option value="" data-i18n="${none}">${say(none)}</option>${safeHtml(list.join(''))}
    </select>
  </div>`;
}

/** Label and search field find the list by its id. */
let drawn = 0;

const codesOf = ({ code, sku, barcode, phone }: Choice) => [code, sku, barcode, phone].filter(Boolean).join(' ');
