/*
 * Draws the list of work centres with a button for a new one, and turns the server's rows into the
 * records that the list shows. An answer goes through readWorkCentres first; the records it gives
 * are what renderCentres expects, so nothing is fetched while drawing. The button opens a held
 * form whose request sends the rates as text, and whose answer is accepted only if it names the id
 * that was sent. The caller's changed is then handed on as the step after saving, which is how the
 * list can be brought up to date.
 */
import { isDecimal } from '../../../packages/shared/exact-text.ts';
import { actionButton, serveActions } from '../../components/actions.ts';
import type { Page } from '../../components/page.ts';
import { recordTable } from '../../components/record-table.ts';
import { badge } from '../../core/badge.ts';
import { inMarkup } from '../../core/phrases.ts';
import { WrongField } from '../../core/wrong-field.ts';
import { html, safeHtml } from '../../core.ts';
import { fieldsOf, isIdentityText, must, readFields, readRows, sameId } from '../../services/answers/answer-reading.ts';
import { validators } from '../../services/response-validators.ts';
import { heldRecord, newRequestId, openHeldForm } from '../../services/reviews/held-form.ts';

type WorkCentre = ReturnType<typeof readWorkCentre>;

/**
 * The first of each pair is at once the input's name, the key in the request body and the field a
 * WrongField points to, and readWorkCentre reads the same names from the server's rows. The second
 * is only the label.
 */
const RATES = [
  ['labor_rate', 'Labour rate per hour'],
  ['machine_rate', 'Machine rate per hour'],
  ['overhead_rate', 'Overhead rate per hour'],
] as const;

/** Where the steps of the work are done, and what an hour there costs. */
export function renderCentres(
  page: Page,
  host: HTMLElement,
  centres: readonly WorkCentre[],
  changed: () => unknown,
): void {
  host.innerHTML = html`<div class="card__head"><h2>${inMarkup('Work centres')}</h2>
    ${safeHtml(actionButton('new-centre', 'New work centre', { icon: 'plus', posts: '/work-centers' }))}</div>`;
  if (centres.length > 0) table.draw(host, { rows: centres });
  else host.insertAdjacentHTML('beforeend', html`<p class="muted">${inMarkup(NONE)}</p>`);
  serveActions(page, host, { 'new-centre': () => newCentre(page, changed) });
}

const NONE =
  'No work centre yet. A work centre is where a routing step runs, such as a cutting table or an assembly line.';

const table = recordTable<WorkCentre>('Work centres', [
  { title: 'Code', cell: ({ code }) => code, isCode: true },
  { title: 'Name', cell: ({ name }) => name },
  { title: 'Labour rate', cell: ({ labor }) => labor, isFigure: true },
  { title: 'Machine rate', cell: ({ machine }) => machine, isFigure: true },
  { title: 'Overhead rate', cell: ({ overhead }) => overhead, isFigure: true },
  { title: 'Status', cell: ({ isActive }) => (isActive ? badge('Active', 'ok') : badge('Retired')) },
]);

export const readWorkCentres = (answer: unknown): WorkCentre[] =>
  readRows(validators.array(answer, 'GET /work-centers'), readWorkCentre);

const text = must(isIdentityText, 'A work centre lacks its code or its name.');

function readWorkCentre(row: unknown) {
  // The rates and the active mark are taken out first, so that only id, code and name go through
  // the reader that insists on text. A missing rate becomes '' while 0 stays '0', because ??
  // replaces only null and undefined.
  const { labor_rate, machine_rate, overhead_rate, active, ...centre } = fieldsOf(row);
  return {
    ...readFields(centre, { id: text, code: text, name: text }),
    labor: String(labor_rate ?? ''),
    machine: String(machine_rate ?? ''),
    overhead: String(overhead_rate ?? ''),
    isActive: Boolean(active),
  };
}

function newCentre(page: Page, changed: () => unknown): void {
  const figure = (name: string, label: string) =>
    html`<label class="f">${inMarkup(label)}<input name="${name}" inputmode="decimal" autocomplete="off" dir="ltr" value="0"></label>`;
  openHeldForm(page.dialog(), heldRecord('work-centre'), {
    title: 'New work centre',
    fields: html`<div class="grid2">
        <label class="f">${inMarkup('Code')}<input name="code" required maxlength="40" autocomplete="off" dir="ltr" placeholder="ASM"></label>
        <label class="f">${inMarkup('Name')}<input name="name" required maxlength="120" autocomplete="off" dir="auto" placeholder="Assembly line"></label>
        ${safeHtml(RATES.map(([name, label]) => figure(name, label)).join(''))}
        ${safeHtml(figure('capacity_units', 'Capacity (units at once)'))}
      </div>`,
    texts: {
      send: 'Save work centre',
      retry: 'Retry same work centre',
      unconfirmed: 'The saved work centre was not confirmed. Retry this same one; do not enter it again.',
    },
    request(fields) {
      const typed = (name: string) => String(fields.get(name) ?? '').trim();
      const rates = RATES.map(([name]) => {
        // An emptied field counts as '0'. The text itself is checked and sent, so '12.50' isn't
        // changed by way of a number.
        const rate = typed(name) || '0';
        if (!isDecimal(rate)) throw new WrongField(name, 'Each rate is an amount of zero or more');
        return [name, rate];
      });
      // With 150 typed for labour, nothing for machine and 20.5 for overhead, the pairs add
      // labor_rate '150', machine_rate '0' and overhead_rate '20.5'.
      return {
        path: '/work-centers',
        body: {
          id: newRequestId(),
          code: typed('code'),
          name: typed('name'),
          capacity_units: typed('capacity_units') || '0',
          ...Object.fromEntries(rates),
        },
      };
    },
    accepts: (answer, { body }) => sameId(fieldsOf(answer).id, body.id),
    saved: () => ({ notice: 'Work centre saved', after: changed }),
  });
}
