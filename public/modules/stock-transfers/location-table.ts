/*
 * Turns the answer about locations into checked rows and draws them as a table with a total below.
 * `readLocations` comes first, since the drawing relies on the shape it gives each row. What a
 * place is worth stays undefined when the server doesn't tell it, and isn't taken for zero, so the
 * total can tell the two apart.
 */
import { sum } from '../../../packages/shared/decimal.ts';
import { isSignedDigits } from '../../../packages/shared/exact-text.ts';
import { rowAction, rowActions } from '../../components/actions.ts';
import { recordTable } from '../../components/record-table.ts';
import { badge } from '../../core/badge.ts';
import { inMarkup, ownText } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { fieldsOf, isIdentityText, must, readFields } from '../../services/answers/answer-reading.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import { movementQuantity } from '../../services/inventory-values.ts';
import { validators } from '../../services/response-validators.ts';
import { pageMoney } from '../../shared/money.ts';

/** A place with what lies there. */
export type Location = ReturnType<typeof readRow>;

export const readLocations = (answer: unknown): Location[] =>
  validators.array(answer, 'GET /locations').map((row) => readRow(row));

export function drawLocations(host: HTMLElement, locations: readonly Location[]): void {
  // `table` is declared further down, which works because this runs only when a page is drawn,
  // after the module has loaded.
  table.draw(host, { rows: locations });
  const total = fmt.money(totalOf(locations));
  host.insertAdjacentHTML(
    'beforeend',
    html`<p class="totals__row"><b>${inMarkup('All locations')}</b> <b class="num" data-no-i18n>${total}</b></p>`,
  );
}

/** Nothing where the currency or a place's worth isn't known: a wrong figure would be worse. */
function totalOf(locations: readonly Location[]): string | undefined {
  const currency = summaryCurrency();
  // An unknown worth adds nothing to the list, while a worth of zero does. With three places and
  // one unknown, two are known out of three, so the lengths differ and no total is given.
  const known = locations.flatMap(({ minor }) => minor ?? []);
  return currency && known.length === locations.length ? pageMoney().format(sum(known), currency) : undefined;
}

const table = recordTable<Location>('Locations', [
  {
    title: 'Location',
    cell: ({ name, isMain }) => safeHtml(html`<b>${ownText(name)}</b> ${isMain ? badge('Main', 'info') : ''}`),
  },
  { title: 'Code', cell: ({ code }) => code, isCode: true },
  { title: 'Units', cell: ({ units }) => units, isFigure: true },
  { title: 'Value', cell: ({ value }) => (value === undefined ? '—' : fmt.money(value)), isFigure: true },
  { title: 'Actions', cell: () => rowActions(rowAction('edit', 'Edit', { posts: '/locations' })) },
]);

/**
 * Used for both the id and the name of a row.
 */
const text = must(isIdentityText, 'Stock location identity is unavailable');

function readRow(row: unknown) {
  const location = fieldsOf(row);
  const { id, name } = readFields(location, { id: text, name: text });
  const { units, value, value_minor: worth } = location;
  // Null and undefined both mean that the worth isn't known.
  const minor = worth == null ? undefined : String(worth);
  // Tested before `BigInt` below, which would throw an error of its own on text that isn't a whole
  // number. Whole numbers of that type stay exact however large the sum grows.
  if (minor !== undefined && !isSignedDigits(minor)) throw new Error('The value of the stock is unavailable');
  return {
    id,
    name,
    code: String(location.code ?? ''),
    isMain: Boolean(location.is_default),
    units: units == null ? '—' : movementQuantity(units),
    value: value == null ? undefined : String(value),
    minor: minor === undefined ? undefined : BigInt(minor),
  };
}
