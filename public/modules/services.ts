/*
 * Shows the services a business sells as a searchable list, or one job or booking where the
 * address names it. In the list, the search form and the register work together: the form triggers
 * a load, and the load reads the search text back from the form. Creating, editing and offline
 * changes end in a reload of the same register. The single record is read once on opening and
 * again at the press of a button, with a status line telling how it went.
 */
import { actionButton, rowAction, rowActions, serveActions } from '../components/actions.ts';
import { filterBar, searchField, watchFilters } from '../components/filters.ts';
import { leaveRecord } from '../components/leave-record.ts';
import { showOfflineChanges } from '../components/offline-changes.ts';
import { definePage, type Page } from '../components/page.ts';
import { pageHead } from '../components/page-head.ts';
import { type Column, recordTable } from '../components/record-table.ts';
import { openRegister, type Register, unavailable } from '../components/register.ts';
import { badge } from '../core/badge.ts';
import { part } from '../core/part.ts';
import { inMarkup, ownText, say, tell } from '../core/phrases.ts';
import { fmt, html, isOffline, safeHtml } from '../core.ts';
import { isDocumentId } from '../services/document-identity.ts';
import { summaryCurrency } from '../services/financial-summary.ts';
import { asksForTax } from '../services/taxes/asks-for-tax.ts';
import { reasonOf } from '../shared/reason-of.ts';
import { openServiceEditor } from './services/service-editor.ts';
import { showServiceRecord } from './services/service-record.ts';
import { PRICING, readServices, type ServiceRow } from './services/service-row.ts';

/** Work that the business sells beside its goods. The address may name one job or booking, which is shown then. */
export const servicesPage = definePage((page) =>
  page.params.has('job') || page.params.has('booking') ? recordPage(page) : cataloguePage(page),
);

/**
 * Draws the frame first, because the register and the filters look up their elements in it. The
 * first load comes last, when both exist.
 */
async function cataloguePage(page: Page): Promise<void> {
  const { root } = page;
  const head = pageHead({
    title: 'Services',
    about: 'Reusable non-stock work for invoices, jobs, and purchasing.',
    buttons: actionButton('new', 'New Service', { icon: 'plus', isMain: true, posts: '/services' }),
  });
  const toolbar = filterBar(searchField('Search services', 'Name or code'));
  root.innerHTML = html`${safeHtml(head)}<div data-offline></div>
    ${safeHtml(isOffline() ? html`<p class="note" role="status">${inMarkup(ON_DEVICE)}</p>` : '')}
    ${safeHtml(toolbar)}<section class="card" data-list></section>`;

  const services: Register = openRegister(page, part(root, '[data-list]'), {
    // Asks the server for the search and doesn't filter here. The text is encoded, so a search for
    // `a&b` goes out as `a%26b` and stays one parameter.
    async read() {
      const { q } = filters();
      return { rows: readServices(await page.get(q ? `/services?q=${encodeURIComponent(q)}` : '/services')) };
    },
    draw: globalThis.ZarlenBusinessAccess?.may('POST', '/services') === false ? readOnly.draw : table.draw,
    // An empty list after a search means that nothing matched; without one it means that there are
    // no services yet.
    empty: () =>
      filters().q
        ? { icon: 'search', title: 'No service found', hint: 'Try another name or code.' }
        : {
            icon: 'box',
            title: 'No services yet',
            hint: 'Create a reusable service such as installation, delivery, or consulting.',
          },
    failure: unavailable('box', 'Services unavailable'),
    actions: { edit: (service) => openServiceEditor(page, service, services.reload) },
  });
  // The register's `read` and `empty` use `filters`, which doesn't exist until this line has run.
  // Loading the register any earlier would throw.
  const filters = watchFilters(part(root, 'form'), services.load);
  // Passing null in place of a service opens the editor for a new one.
  serveActions(page, root, { new: () => openServiceEditor(page, null, services.reload) });
  showOfflineChanges(page, { service: 'new', 'service change': null }, services.reload);
  await services.load();
}

const ON_DEVICE =
  'Books on this device: the services this phone has synchronized. New services and changes made here are kept on this device and uploaded when the connection returns.';

/**
 * Quoted work shows a word and no amount. Hourly work takes `hourly_rate` and any other model
 * takes `price`, so a service that has both shows the one its model uses.
 */
function rateOf({ pricing_model: model, price, hourly_rate: hourly }: ServiceRow) {
  if (model === 'quote') return inMarkup('Quote');
  return fmt.money((model === 'hourly' ? hourly : price) ?? '', summaryCurrency() ?? '');
}

/**
 * Shared by the two tables below, so a column added here appears with and without the right to
 * edit.
 */
const COLUMNS: readonly Column<ServiceRow>[] = [
  {
    title: 'Service',
    cell: ({ name, description }) =>
      safeHtml(
        html`<b>${ownText(name)}</b>${safeHtml(description && html`<div class="muted">${ownText(description)}</div>`)}`,
      ),
  },
  { title: 'Code', cell: ({ code }) => code || '—', isCode: true },
  {
    title: 'Pricing',
    // A model that `PRICING` doesn't list is shown by its own value.
    cell: ({ pricing_model }) => inMarkup(PRICING.find(([model]) => model === pricing_model)?.[1] ?? pricing_model),
    isExtra: true,
  },
  { title: 'Rate', cell: rateOf, isFigure: true },
  { title: 'Tax', cell: taxOf },
];
/** A business that charges no tax is told of none. */
function taxOf({ taxable }: ServiceRow) {
  // Exempt is shown whether or not the business charges tax; a taxable service gets a dash where
  // it doesn't.
  if (!taxable) return badge('Exempt');
  return asksForTax() ? badge('Taxable', 'info') : '—';
}

/**
 * Used where access to create services is refused outright. It is the same table without the
 * Actions column.
 */
const readOnly = recordTable('Services', COLUMNS);
const table = recordTable('Services', [
  ...COLUMNS,
  {
    title: 'Actions',
    cell: ({ name }) => {
      // Carries the service's name, as in `Edit: Installation`, so that the buttons of different
      // rows can be told apart.
      const hint = `${say('Edit')}: ${name}`;
      return rowActions(rowAction('edit', 'Edit', { icon: 'edit', hint, posts: '/services/:id' }));
    },
  },
]);

/** One saved job or booking, which opens over the page. */
async function recordPage(page: Page): Promise<void> {
  const { root, params } = page;
  const booking = params.has('booking');
  // Takes the value of the first parameter as the id and gathers the rest. With `job=A&booking=B`
  // one is left over, and the next line refuses the address before anything is drawn. The defaults
  // cover an address without parameters.
  const [[, id = ''] = [], ...others] = [...params];
  if (others.length > 0 || !isDocumentId(id)) throw new Error('Select one actual service job or booking UUID.');
  const head = pageHead({
    title: booking ? 'Service booking' : 'Service job',
    about: 'Read the selected server record. Any change requires its own review and confirmation.',
    buttons: actionButton('search', 'Back to search') + actionButton('read', 'Read actual record', { icon: 'refresh' }),
  });
  root.innerHTML = html`${safeHtml(head)}<section class="card"><p role="status" data-status></p></section>`;
  const status = part(root, '[data-status]');

  // Serves both the first reading and the button. The role is set back to status each time,
  // because an earlier failure leaves it as alert.
  const read = async () => {
    status.setAttribute('role', 'status');
    tell(status, 'Reading selected record…');
    try {
      await showServiceRecord(page, id, booking);
      // The person may have left the page during the wait, so the message is written only while
      // the page is active. The failure path checks the same.
      if (page.active()) tell(status, 'Actual server record loaded. Reopen to refresh before another action.');
    } catch (error) {
      if (!page.active()) return;
      status.setAttribute('role', 'alert');
      tell(status, ['Selected record unavailable: {reason}', { reason: say(reasonOf(error)) }]);
    }
  };
  serveActions(page, root, {
    read,
    search: () => leaveRecord('#/services'),
  });
  await read();
}
