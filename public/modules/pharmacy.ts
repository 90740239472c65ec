/*
 * Builds two pages from one function: the medicine lots as received, and the same kind of list for
 * expiry. Each page loads its rows through a register, and the lots page also reads whether the
 * business is set up to handle medicines. The latest list is kept in `shown`, from which opening a
 * lot and the record editors take their data. Filters, register and buttons lean on each other, so
 * the first load comes last, when all of them are in place.
 */
import { actionButton, rowAction, serveActions } from '../components/actions.ts';
import { filterBar, searchField, watchFilters } from '../components/filters.ts';
import { definePage, fromServer } from '../components/page.ts';
import { pageHead } from '../components/page-head.ts';
import { type Permits, readPermissions } from '../components/permissions.ts';
import { recordCards } from '../components/record-cards.ts';
import { factList } from '../components/record-view.ts';
import { type Listed, openRegister, type Register, unavailable } from '../components/register.ts';
import { badge } from '../core/badge.ts';
import { dateMarkup } from '../core/date-markup.ts';
import { keepingFocus } from '../core/keep-focus.ts';
import { part } from '../core/part.ts';
import { inMarkup, tell } from '../core/phrases.ts';
import { fmt, html, isOffline, safeHtml } from '../core.ts';
import type { PageFunction } from '../shared/page.ts';
import { receiptEditor } from './pharmacy/lot-receipt.ts';
import { type Lot, type Pharmacy, readLots, readPharmacy, stateOf } from './pharmacy/lot-rows.ts';
import { openLot } from './pharmacy/open-lot.ts';
import { countryEditor, dispenserEditor, medicineEditor, SCOPE } from './pharmacy/record-forms.ts';
import { taxSettingsLink } from './pos/page.ts';

/** Medicines by lot, from their receipt to their last piece. */
export const pharmacyPage = lotsPage('/batches', 'Pharmacy lots');

/** What expires first stands first. */
export const pharmacyExpiryPage = lotsPage('/expiry', 'Medicine expiry');

interface LotList extends Listed<Lot> {
  /** The server's business day, by which a lot has expired. */
  readonly today: string;
  /**
   * Undefined on the expiry page, which never asks for it and so shows no controls.
   */
  readonly pharmacy: Pharmacy | undefined;
}

const PAGE_SIZE = 20;
const EVIDENCE =
  'Country and licence records are operator evidence. Qualified country-specific pharmaceutical and statutory acceptance remains required.';

/**
 * The path decides more than the address: only `/batches` offers receiving and reads the pharmacy
 * record.
 */
function lotsPage(path: '/batches' | '/expiry', title: string): PageFunction {
  return definePage(async (page) => {
    const { root } = page;
    const permits = await readPermissions(page);
    // Nothing here can wait for the connection.
    const may: Permits = (...names) => !isOffline() && permits(...names);
    // The head is drawn once, so whether the receive button appears is settled now. Buttons in the
    // rows and controls ask `may` again each time they are drawn.
    root.innerHTML = html`${safeHtml(
      pageHead({
        title,
        about: 'Lots, expiry dates, manufacturer batches and full stock history.',
        buttons:
          (path === '/batches' && may('purchase.create')
            ? actionButton('receive', 'Receive lot', { icon: 'plus', isMain: true })
            : '') + actionButton('refresh', 'Refresh', { icon: 'refresh' }),
      }),
    )}
      ${safeHtml(filterBar(searchField('Search medicines and batches', 'Medicine or batch number…')))}
      <section class="card" data-controls="first" hidden></section>
      <section data-list></section>
      <section class="card" data-controls="last" hidden></section>
      <p class="muted" role="status" data-day hidden></p>
      <p class="muted">${inMarkup(SCOPE)} ${inMarkup(EVIDENCE)}</p>`;
    let shown: LotList | undefined;

    const lots: Register = openRegister<LotList>(page, part(root, '[data-list]'), {
      async read(number) {
        // `filters` is assigned further down, so the register must not read before that line has
        // run.
        const { q = '' } = filters();
        // Page 3 starts at offset 40. An empty search adds nothing to the address.
        const asked = `?limit=${PAGE_SIZE}&offset=${(number - 1) * PAGE_SIZE}${q && `&q=${encodeURIComponent(q)}`}`;
        // Both requests carry the same page and search text, so one pager moves through lots and
        // medicines together.
        const [list, state] = await Promise.all([
          page.get(path + asked),
          path === '/batches' ? page.get(`/pharmacy${asked}`) : undefined,
        ]);
        const pharmacy = state === undefined ? undefined : readPharmacy(state);
        const { today, rows } = readLots(list);
        // No total is used: a full page in either list is taken to mean that more may follow.
        // Exactly 20 lots therefore offer a next page that can turn out empty.
        const isFull = [rows, pharmacy?.medicines ?? []].some(({ length }) => length >= PAGE_SIZE);
        return { today, rows, pharmacy, hasMore: isFull };
      },
      draw: (host, { rows, today }) =>
        recordCards<Lot>((lot) => ({
          title: lot.name,
          lines: [
            [lot.batch_no, lot.warehouse_name],
            [lot.quantity, stateOf(lot, today), dateMarkup(lot.expires_on)],
          ],
          buttons: may('batch.manage')
            ? rowAction('open', 'Open lot trace', {
                hint: ['Open lot trace: {name}', { name: `${lot.name} · ${lot.batch_no}` }],
              })
            : '',
        })).draw(host, { rows }),
      empty: () => ({ icon: 'box', title: 'No received medicine lots on this page.' }),
      failure: unavailable('box', 'Pharmacy records are unavailable.'),
      // Also called without a list. Returning early keeps `shown` and the controls as they were.
      about(list) {
        // It stays while somebody types.
        if (!list) return;
        shown = list;
        const day = part(root, '[data-day]');
        const { pharmacy } = list;
        // What is missing comes before the lots, which can't be received without it.
        const where = pharmacy && isComplete(pharmacy) ? 'last' : 'first';
        // Of the two places one is filled and the other emptied, so the same buttons never stand
        // on the page twice. Without a pharmacy record both stay hidden.
        keepingFocus(root, () => {
          for (const controls of root.querySelectorAll<HTMLElement>('[data-controls]')) {
            const isHere = pharmacy !== undefined && controls.dataset.controls === where;
            controls.hidden = !isHere;
            controls.innerHTML = isHere ? controlsMarkup(pharmacy, may) : '';
          }
        });
        day.hidden = false;
        // Shows the server's day, the one by which the rows were judged, and not the clock of the
        // device.
        tell(
          day,
          ['Actual business day: {date}.', { date: fmt.date(list.today) }],
          'Expiry and professional eligibility are checked again when stock is posted.',
        );
      },
      actions: { open: (lot) => shown && openLot({ page, lot, today: shown.today, may, saved: lots.reload }) },
    });
    const filters = watchFilters(part(root, 'form'), lots.load);
    // Looks at `shown` when clicked, not when set up, so an editor gets the latest record. Before
    // a list with a pharmacy record has loaded, the click does nothing.
    const edit = (open: typeof countryEditor) => () => shown?.pharmacy && open(page, shown.pharmacy, lots.reload);
    serveActions(page, root, {
      refresh: lots.reload,
      country: edit(countryEditor),
      dispenser: edit(dispenserEditor),
      medicine: edit(medicineEditor),
      receive: () => receiptEditor(page, lots.reload),
    });
    // Comes last because reading needs `filters`, and drawing the rows needs the list element made
    // above.
    await lots.load();
  }, fromServer);
}

/**
 * Decides only where the controls stand, before or after the lots. It blocks no action.
 */
const isComplete = ({ country, validUntil, reviewState, medicines }: Pharmacy) =>
  Boolean(country && validUntil && reviewState && reviewState !== 'revoked' && medicines.length > 0);

/** Whether the business may sell medicines, which ones it has, and what is missing for it. */
function controlsMarkup({ country, validUntil, reviewState, medicines }: Pharmacy, may: Permits): string {
  const missing = badge('Missing', 'warn');
  // Revoked is tested first, since it is a non-empty state as well and would otherwise get the
  // badge of a recorded review.
  const state =
    reviewState === 'revoked'
      ? badge('Revoked', 'danger')
      : reviewState
        ? badge('Operator review recorded', 'ok')
        : missing;
  // Without the permission the facts are still shown; only the buttons are left out.
  const buttons = may('settings.manage')
    ? actionButton('country', 'Record country review') +
      actionButton('dispenser', 'Record professional review') +
      actionButton('medicine', 'Register medicine')
    : '';
  const taxLink = taxSettingsLink('Review registration, location and dated tax rules');
  // The tax country has a line only while it is missing, with the link to set it. With no
  // medicines the joined names are an empty text, which gives way to the badge.
  const facts = factList([
    ...(country ? [] : [['Effective tax country:', safeHtml(html`${missing} ${safeHtml(taxLink)}`)] as const]),
    ['Country review:', validUntil ? dateMarkup(validUntil) : missing],
    ['Your professional review:', state],
    ['Medicines:', medicines.map(({ name }) => name).join('; ') || missing],
  ]);
  return html`${safeHtml(facts)}<div class="card__actions">${safeHtml(buttons)}</div>`;
}
