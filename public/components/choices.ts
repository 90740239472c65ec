import { AccountCode } from '../../packages/accounting-core/chart.ts';
import type { WayToPay } from '../../packages/accounting-core/ways-to-pay.ts';
import { inMarkup, type Phrase, say } from '../core/phrases.ts';
import { fmt, html, safeHtml } from '../core.ts';
import { type Fields, isIdentityText, must, recordOf } from '../services/answers/answer-reading.ts';
import {
  type FindChoices,
  firstChoices,
  LONG_LIST,
  narrowingField,
  offerChoices,
  type SearchedChoice,
} from '../services/dialogs/narrow-choices.ts';
import { pagedList } from '../services/response-validators.ts';
import { phoneText } from '../shared/search-text.ts';
import { toldApart } from '../shared/told-apart.ts';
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
  services: '/services',
  /** Where money is paid from, or into. */
  sources: '/payment-sources',
} as const;

/** Of kinds that a business may have more of than are read at once, the others are found here. */
const FURTHER = { products: '/products?status=active&pageSize=50&q=' } as const;

const LACKING = 'A record to choose from lacks its name';
const identity = must(isIdentityText, LACKING);
const readChoice = recordOf({ id: identity, name: identity }, LACKING);

type Lists = Map<string, Promise<readonly Choice[]>>;

const listsOf = new WeakMap<Reads, Lists>();

type Reads = Pick<Place, 'get'>;

/**
 * The records of a kind, read once for a page or dialog however many of its fields choose among them; goods as they lie in one
 * `location`, if it is given:
 *
 *   const accounts = await choicesOf(page, 'accounts');
 *   const fields = recordChoice('account_id', 'Expense account', accounts.filter(isExpense), {
 *     none: 'Choose an account',
 *     saved: { id: line.account_id, name: line.account_name },
 *   });
 */
export function choicesOf(page: Reads, kind: keyof typeof PATHS, location?: string): Promise<readonly Choice[]> {
  const lists: Lists = listsOf.get(page) ?? new Map();
  listsOf.set(page, lists);
  const path = PATHS[kind] + at(location);
  const known = lists.get(path);
  if (known) return known;
  const list = page.get(path).then((answer) => pagedList(answer, `GET ${path}`, readChoice).rows);
  lists.set(path, list);
  // A failure isn't kept, so that the next try asks again.
  list.catch(() => lists.delete(path));
  return list;
}

/** The account that "Cash" or "Bank" means in a form that names no other. */
export function usualSource(accounts: readonly Choice[], method: WayToPay): Choice | undefined {
  const code = method === 'cash' ? AccountCode.Cash : AccountCode.Bank;
  const isKept = ({ is_usual, code: own }: Choice) =>
    is_usual === true && (own === AccountCode.Cash) === (method === 'cash');
  // A list that an earlier release has kept for offline use has no `is_usual`: then it is the account of the chart.
  return accounts.find(isKept) ?? accounts.find((account) => account.code === code);
}

/** Goods are offered with what lies in one place. */
const at = (location?: string) => (location ? `&location=${encodeURIComponent(location)}` : '');

/**
 * Lets a field find also the records that weren't read. They join the `known` ones, where whoever reads the choice looks for
 * them:
 *
 *   { label: 'Product', field: 'product_id', choices: () => offered(products), find: findAmong(dialog, 'products', products) }
 */
export const findAmong =
  (page: Reads, kind: keyof typeof FURTHER, known: Choice[], options?: OfferOptions & Placed): FindChoices =>
  async (typed) => {
    const path = FURTHER[kind];
    const asked = path + encodeURIComponent(typed) + at(options?.location);
    const found = pagedList(await page.get(asked), `GET ${path}`, readChoice).rows;
    known.push(...found.filter(({ id }) => !known.some((one) => one.id === id)));
    return offered(found, options);
  };

interface Placed {
  readonly location?: string | undefined;
}

/** Reads the goods that a draft names and that weren't read. */
export async function findNamed(page: Reads, items: readonly Fields[], known: Choice[], location = ''): Promise<void> {
  const find = findAmong(page, 'products', known, { location });
  for (const { product_id, name } of items) {
    if (name && !known.some(({ id }) => id === product_id)) await find(String(name));
  }
}

/** Stock is kept of it. */
export const isCounted = ({ track_stock: counts }: Choice): boolean => counts !== false && counts !== 0;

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
): SearchedChoice[] {
  const open = choices.filter(({ active, archived }) => active !== false && active !== 0 && !archived);
  const apart = toldApart(
    open,
    textOf,
    codesOf,
    ({ address }) => address,
    ({ email }) => email,
    owedBy,
  );
  const found = (choice: Choice) => codesOf({ ...choice, phone: phoneText(choice.phone) });
  const texts = open.map((choice, at) => [choice.id, apart[at] ?? '', found(choice)] as const);
  if (!saved?.id || open.some(({ id }) => id === saved.id)) return texts;
  const gone = choices.find(({ id }) => id === saved.id);
  const name = gone ? textOf(gone) : (saved.name ?? '—');
  return [[saved.id, say(['{name} (no longer offered)', { name }])], ...texts];
}

export interface RecordChoiceOptions extends OfferOptions {
  /** What stands there as long as nothing is chosen. */
  readonly none: string;
  readonly isRequired?: boolean;
  /**
   * The choices are only some of the records, and a search finds the others. So a saved choice that isn't among them isn't called
   * "no longer offered".
   */
  readonly isPart?: boolean;
}

/** Markup of a field, with its label, that chooses one of the records. A long list is searched by name or code. */
export function recordChoice(
  name: string,
  label: Phrase,
  choices: readonly Choice[],
  { none, isRequired = false, isPart = false, ...options }: RecordChoiceOptions,
): string {
  const all = offered(choices, options);
  const list = firstChoices(all, options.saved?.id ?? '').map(([id, text]) => {
    const chosen = safeHtml(id === options.saved?.id ? 'selected' : '');
    return html`<option value="${id}" dir="auto" data-no-i18n ${chosen}>${text}</option>`;
  });
  drawn += 1;
  const id = `choice-${drawn}`;
  const search = all.length > LONG_LIST ? narrowingField(id, `${say(label)}: ${say('Search…')}`, all) : '';
  const required = safeHtml(isRequired ? 'required' : '');
  return html`<div class="f"><label for="${id}">${inMarkup(label)}</label>
    ${safeHtml(search)}
    <select id="${id}" name="${name}" ${safeHtml(isPart ? '' : 'data-records')} ${required}>
      <option value="" data-i18n="${none}">${say(none)}</option>${safeHtml(list.join(''))}
    </select>
  </div>`;
}

/** Offers a record that was added from within the form, and chooses it unless the form has been sent meanwhile. */
export function chooseAdded(field: HTMLSelectElement, among: Choice[], added: Choice): void {
  among.push(added);
  offerChoices(field, offered(among));
  if (field.matches(':disabled')) return;
  field.value = added.id;
  for (const event of ['input', 'change']) field.dispatchEvent(new Event(event, { bubbles: true }));
}

/** Label and search field find the list by its id. */
let drawn = 0;

/** Customers and suppliers alone have a balance. */
const owedBy = ({ balance }: Choice) => balance !== undefined && fmt.money(String(balance));

const codesOf = ({ code, sku, barcode, phone }: Choice) => [code, sku, barcode, phone].filter(Boolean).join(' ');
