/*
 * Shows the register of fixed assets, or a single asset when the address carries an `id`, with
 * sums above the table. The page draws its frame first, then a register reads the rows, fills the
 * table and hands the list on for the figures. Row buttons and the add button mostly build a draft
 * that goes to a review dialog, which is given the register's reload; removal asks for
 * confirmation and calls the server itself. The table decides from an asset's state and amounts
 * which of these actions a row offers.
 */
import { actionButton, moreRowActions, rowAction, rowActions, serveActions } from '../components/actions.ts';
import { filterBar, filterChoice, watchFilters } from '../components/filters.ts';
import { laterFigure } from '../components/key-figures.ts';
import { definePage, fromServer } from '../components/page.ts';
import { pageHead } from '../components/page-head.ts';
import { recordTable } from '../components/record-table.ts';
import { type Listed, openRegister, type Register, unavailable } from '../components/register.ts';
import { dateMarkup } from '../core/date-markup.ts';
import { part } from '../core/part.ts';
import { inMarkup, ownText, say } from '../core/phrases.ts';
import { sumsLine } from '../core/sums-line.ts';
import { fmt, html, safeHtml } from '../core.ts';
import { isDocumentId } from '../services/document-identity.ts';
import { balancesByCurrency, summaryCurrency } from '../services/financial-summary.ts';
import { fiscalToday } from '../services/fiscal-date.ts';
import { confirmReviewedAction } from '../services/owned-confirmation.ts';
import { type AssetDraft, reviewAsset } from '../services/reviews/asset-review.ts';
import { type FixedAssetRow, readAssets } from './ledger/asset-rows.ts';

/**
 * The totals are already formatted text, keyed by the field names in `TOTALS`.
 */
interface AssetList extends Listed<FixedAssetRow> {
  readonly totals: Readonly<Record<string, string>>;
}

/**
 * Each key has to be an amount field of the asset row as well as the name of a figure: `totalsOf`
 * reads the field by it, and `about` finds the figure on the page by it.
 */
const TOTALS = [
  ['cost', 'Total Original Cost'],
  ['accumulated_depreciation', 'Accumulated Depreciation'],
  ['book_value', 'Net Book Value'],
] as const;

/** What the business uses for years, and what it is still worth. Each action is reviewed in a dialog of its own, which posts it. */
export const fixedAssetsPage = definePage(async (page) => {
  const { root, params } = page;
  // No `id` means the whole register. A repeated `id` is refused like a malformed one, so the page
  // never picks one of several.
  const [selected, ...others] = params.getAll('id');
  if (others.length > 0 || (selected !== undefined && !isDocumentId(selected))) {
    root.innerHTML = html`<p class="report-error" role="alert">${inMarkup('Selected asset identifier is invalid.')}</p>`;
    return;
  }
  root.innerHTML = pageMarkup(selected !== undefined);

  // The callback names `register`, which is declared just below, so it must not run before that
  // line is done. A single asset has no filter form to look up.
  const filters = selected === undefined ? watchFilters(part(root, 'form'), () => register.load()) : undefined;
  const register: Register = openRegister<AssetList>(page, part(root, '[data-assets]'), {
    async read() {
      // Without filters the status falls back to "all", so a single asset is searched for in the
      // unfiltered list and is found even when disposed.
      const { status = 'all' } = filters?.() ?? {};
      const query = status === 'all' ? '' : `?status=${status}`;
      const all = readAssets(await page.get(`/fixed-assets${query}`));
      if (selected === undefined) return { rows: all, totals: totalsOf(all) };
      const rows = all.filter(({ id }) => id === selected);
      // Neither a missing asset nor a duplicate is shown: exactly one row has to match.
      if (rows.length !== 1) throw new Error('The selected asset is unavailable in this business.');
      return { rows, totals: totalsOf(rows) };
    },
    draw: TABLE.draw,
    empty: () => ({ icon: 'box', title: 'No fixed assets yet. Click "Add Asset" to register one.' }),
    failure: unavailable('box', 'Failed to load fixed assets'),
    about(list) {
      // Without a list the figures show a dash, so sums from an earlier list don't stay on screen.
      for (const [name] of TOTALS) part(root, `[data-figure="${name}"]`).textContent = list?.totals[name] ?? '—';
      const [asset] = list?.rows ?? [];
      if (selected === undefined || !asset) return;
      part(root, '.page-title').innerHTML = ownText(asset.name).markup;
      part(root, '.page-sub').innerHTML = html`${inMarkup('Selected asset')} · ${ownText(asset.asset_code)}`;
    },
    actions: {
      // Depreciation is asked for by month, given as its first day: 2025-03-17 becomes 2025-03-01.
      depreciate: ({ id, currency }) =>
        review({ action: 'depreciate', currency, asset_id: id, month: `${fiscalToday().slice(0, 7)}-01` }),
      dispose: ({ id, currency }) =>
        review({
          action: 'dispose',
          currency,
          asset_id: id,
          disposal_date: fiscalToday(),
          proceeds: '',
          proceeds_account_id: '',
        }),
      async remove({ id, name }) {
        const question = { title: say(['Remove {name} from the register?', { name }]), message: REMOVAL };
        // Nothing is sent unless the question is confirmed. The list is read again only after the
        // deletion has succeeded.
        if (!(await confirmReviewedAction(page.active, { ...question, confirmText: 'Remove', danger: true }))) return;
        await page.del(`/fixed-assets/${encodeURIComponent(id)}`);
        page.toast('Asset removed');
        await register.reload();
      },
    },
  });
  // The row actions above use this before it is declared, which works because they look it up when
  // they run. `reload` is handed over detached from `register`, so it must not depend on `this`.
  const review = (draft: AssetDraft) => reviewAsset(draft, register.reload, page.active);
  serveActions(page, root, {
    add: () =>
      review({
        action: 'register',
        currency: summaryCurrency() ?? '',
        name: '',
        category: null,
        purchase_date: fiscalToday(),
        in_service_date: fiscalToday(),
        cost: '',
        salvage_value: '0',
        useful_life_months: '',
      }),
  });
  // Loading comes last, once the filters, the row actions and the add button are all in place.
  await register.load();
}, fromServer);

const REMOVAL = 'For an asset that was entered wrongly. What was paid for it stays in the journal.';

/** Opens what a reviewed instruction prepared, over whatever page is shown. */
export const openAssetCommandDraft = (draft: AssetDraft) => reviewAsset(draft);

/** One sum for each currency; nothing is converted. */
function totalsOf(assets: readonly FixedAssetRow[]): Readonly<Record<string, string>> {
  return Object.fromEntries(
    TOTALS.map(([name]) => {
      // Assets of 100 and 50 in one currency and 30 in another give two sums, 150 and 30, joined
      // by a dot. An empty list gives no sums, and the fallback shows a zero instead of a blank.
      const sums = balancesByCurrency(assets.map(({ currency, ...asset }) => ({ currency, amount: asset[name] })));
      return [name, sums.map(({ amount, currency }) => fmt.money(amount, currency)).join(' · ') || fmt.money('0')];
    }),
  );
}

const TABLE = recordTable<FixedAssetRow>('Fixed Asset Register', [
  {
    title: 'Asset',
    cell: (asset) => safeHtml(html`${ownText(asset.name)} ${stateMarkup(asset)}`),
    below: {
      title: 'Code',
      // An asset without a category shows its code alone, with no stray dot after it.
      cell: ({ asset_code, category, purchase_date }) =>
        safeHtml(html`${ownText([asset_code, category].filter(Boolean).join(' · '))} · ${dateMarkup(purchase_date)}`),
    },
  },
  {
    title: 'Cost',
    cell: ({ cost, currency }) => fmt.money(cost, currency),
    isFigure: true,
    below: {
      title: 'Monthly charge',
      cell: ({ monthly_depreciation, currency }) =>
        inMarkup(['{amount}/mo', { amount: fmt.money(monthly_depreciation, currency) }]),
      isFigure: true,
    },
  },
  {
    title: 'Book Value',
    cell: ({ book_value, currency }) => safeHtml(html`<b>${fmt.money(book_value, currency)}</b>`),
    isFigure: true,
    below: {
      title: 'Accum. Dep.',
      cell: ({ accumulated_depreciation, currency }) => fmt.money(accumulated_depreciation, currency),
      isFigure: true,
    },
  },
  {
    title: 'Actions',
    isCode: true,
    // A disposed asset with a disposal entry offers no action here; one without an entry can only
    // be removed.
    cell({ name, status, book_value, accumulated_depreciation, written_down, disposal_entry_id: disposal }) {
      const remove = rowAction('remove', 'Remove', {
        hint: ['Remove: {name}', { name }],
        posts: '/fixed-assets/:id/dispose',
      });
      // What cost nothing and brought nothing has no journal by which its disposal could be taken back.
      if (status !== 'active') return disposal ? '' : rowActions(remove);
      // Depreciation is off unless the book value begins as a plain number with a digit other than
      // zero: "0.05" passes, "0.00" and "-5.00" don't. Remove is offered while nothing is
      // accumulated, or when the accumulated amount equals `written_down`. The two are compared as
      // text, so "120.0" and "120.00" would count as different.
      return rowActions(
        rowAction('depreciate', 'Run Depreciation', {
          hint: ['Run Depreciation: {name}', { name }],
          isOff: !/^\d*\.?\d*[1-9]/.test(book_value),
          posts: '/fixed-assets/:id/depreciate',
        }),
        moreRowActions(
          rowAction('dispose', 'Dispose', {
            hint: ['Dispose: {name}', { name }],
            posts: '/fixed-assets/:id/dispose',
          }),
          // Once it was depreciated, that is taken back first.
          /[1-9]/.test(accumulated_depreciation) && accumulated_depreciation !== written_down ? '' : remove,
        ),
      );
    },
  },
]);

/** What is in use needs no word for it. */
function stateMarkup({ status, disposal_date: date, disposal_entry_id: entry }: FixedAssetRow) {
  if (status === 'active') return '';
  const journal =
    entry && html`<a href="#/journal?id=${encodeURIComponent(entry)}">${inMarkup('Open disposal journal')}</a>`;
  return safeHtml(
    html`<span class="badge">${inMarkup('Disposed')} ${date ? dateMarkup(date) : ''}</span> ${safeHtml(journal)}`,
  );
}

function pageMarkup(isOneAsset: boolean): string {
  const head = pageHead({
    title: 'Fixed Asset Register',
    about: 'What the business uses for years, such as a freezer, and what it is still worth',
    buttons: actionButton('add', 'Add Asset', { icon: 'plus', isMain: true, posts: '/fixed-assets' }),
  });
  // The keys are sent to the server as the `status` query, except "all", for which `read` leaves
  // the query out.
  const states = [
    ['active', 'Active'],
    ['disposed', 'Disposed'],
    ['all', 'All'],
  ] as const;
  const totals = TOTALS.map(([name, label]) => laterFigure(name, label));
  // The state of one asset is said beside it.
  const toolbar = filterBar(filterChoice('status', 'Status', states));
  // The filter form is left out for a single asset, in step with the page, which then doesn't look
  // for one. The `data-assets` section is where the register draws.
  return html`${safeHtml(head)}
    ${safeHtml(isOneAsset ? '' : toolbar)}
    ${sumsLine(totals)}
    <section class="card" data-assets></section>`;
}
