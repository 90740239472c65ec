/*
 * Draws the page of locations, transfers and stock by location, and opens the dialogs that belong
 * to it. The locations are read first, because the markup depends on how many there are; the two
 * lists then load side by side into the places that markup has made. A transfer that came as an
 * instruction is opened last, once both lists are there.
 */
import { actionButton, serveActions } from '../components/actions.ts';
import { filterBar, searchField, watchFilters } from '../components/filters.ts';
import { definePage, fromServer, type Page } from '../components/page.ts';
import { pageHead } from '../components/page-head.ts';
import { openRecordDialog } from '../components/record-dialog.ts';
import { part } from '../core/part.ts';
import { inMarkup } from '../core/phrases.ts';
import { html, safeHtml } from '../core.ts';
import { takeCommandDraft } from '../services/command-draft-handoff.ts';
import { drawLocations, type Location, readLocations } from './stock-transfers/location-table.ts';
import { openNewTransfer } from './stock-transfers/new-transfer.ts';
import { stockByLocation } from './stock-transfers/stock-by-location.ts';
import { transferList } from './stock-transfers/transfer-list.ts';

/** Where the goods lie, and how they go from one place to another. */
export const stockTransfersPage = definePage(async (page) => {
  const { root, params } = page;
  const instruction = await takeCommandDraft(['inventory.transfer'], params);
  const locations = readLocations(await page.get('/locations'));
  // With a single location the transfer button is left out and a hint to add a second one is
  // shown. A `q` in the address brings the "Show all" link.
  root.innerHTML = pageMarkup(locations.length > 1, params.has('q'));
  drawLocations(part(root, '[data-locations]'), locations);
  // The stock list reads the filters, and a changed filter loads the stock list, so each needs the
  // other. `filters` is wrapped in a function because it gets its value only on the next line;
  // calling it before then would throw.
  const stock = stockByLocation(page, part(root, '[data-stock]'), () => filters());
  const filters = watchFilters(part(root, 'form'), () => stock.load());
  const transfers = transferList(page, part(root, '[data-transfers]'), page.redraw);
  serveActions(page, root, {
    add: () => nameLocation(page),
    edit: (id) =>
      nameLocation(
        page,
        locations.find((one) => one.id === id),
      ),
    transfer: () => openNewTransfer(page, {}, page.redraw),
  });
  // Both lists are awaited before the instruction is looked at, so its dialog opens over a page
  // that is filled.
  await Promise.all([stock.load(), transfers.load()]);
  // The person may have gone elsewhere while the lists loaded; then no dialog is opened.
  if (!instruction || !page.active()) return;
  // A page that is drawn anew doesn't open it again.
  params.delete('command');
  // Afterwards the address is set to the plain page, where the buttons above only redraw.
  await openNewTransfer(page, { instruction }, () => location.assign('#/stock-transfers'));
  // The device book knows the places, and not what they hold.
}, fromServer);

/** Adds a location, or puts the names of one right. */
function nameLocation(page: Page, known?: Location): void {
  // Whether `known` is given decides the title, the button, the values in the fields, and whether
  // the location is put or posted.
  const dialog = page.dialog();
  const text = (typed: FormData, name: string) => String(typed.get(name) ?? '').trim();
  openRecordDialog(dialog, {
    isNew: !known,
    title: known ? 'Edit location' : 'Add location',
    fields: html`<label class="f">${inMarkup('Name')}<input name="name" required maxlength="120" dir="auto" placeholder="Location name, e.g. Godown" value="${known?.name ?? ''}"></label>
      <label class="f">${inMarkup('Code')}<input name="code" required maxlength="20" autocapitalize="characters" placeholder="Code, e.g. GDN" value="${known?.code ?? ''}"></label>`,
    submit: known ? 'Save' : 'Add location',
    // Spaces around both values are cut off before they are sent.
    bodyOf: (typed) => ({ name: text(typed, 'name'), code: text(typed, 'code') }),
    save: (body) =>
      known ? dialog.put(`/locations/${encodeURIComponent(known.id)}`, body) : dialog.post('/locations', body),
    saved: known ? 'Saved' : 'Location added',
    changed: page.redraw,
  });
}

/**
 * `hasSeveral` chooses between the transfer button and the hint about a second location, so the
 * two never appear together.
 */
function pageMarkup(hasSeveral: boolean, isOne: boolean): string {
  const transfer = actionButton('transfer', 'New transfer', { icon: 'truck', isMain: true, posts: '/stock-transfers' });
  const head = pageHead({
    title: 'Locations & Transfers',
    about: 'Move goods between shop and godown. The counter sells from the main location.',
    buttons: (hasSeveral ? transfer : '') + actionButton('add', 'Add location', { icon: 'plus', posts: '/locations' }),
  });
  const all = html`<p><a href="#/stock-transfers">${inMarkup('Show all')}</a></p>`;
  const single = html`<p class="muted">${inMarkup('Add a second location (a godown, a branch) to move stock between them.')}</p>`;
  // The page finds its sections by `data-locations`, `data-transfers` and `data-stock`, and its
  // filter by the `form` element, so these have to stay in step with the `part` calls above.
  // Pieces that are markup already go in through `safeHtml`.
  return html`${safeHtml(head)}
    <section class="card"><h2>${inMarkup('Locations')}</h2><div class="card__list" data-locations></div>${safeHtml(hasSeveral ? '' : single)}</section>
    <section class="card"><h2>${inMarkup('Transfers')}</h2>${safeHtml(isOne ? all : '')}<div data-transfers></div></section>
    <section class="card"><h2>${inMarkup('Stock by location')}</h2>
      ${safeHtml(filterBar(searchField('Search stock', 'Search by name or item code…')))}<div data-stock></div></section>`;
}
