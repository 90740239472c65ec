/*
 * Builds two pages, one for the rental assets and one for the agreements. Each reads the rights,
 * writes its markup, opens a register with cards, serves its buttons and then loads the list.
 * Details and editors get the reload of the page's own register, so a change made in them can show
 * there. The refresh button and the texts for an empty or failed list are shared, while the
 * availability dates belong to the assets page alone.
 */
import { actionButton, rowAction, serveActions } from '../components/actions.ts';
import { filterBar, watchFilters } from '../components/filters.ts';
import { showOfflineChanges } from '../components/offline-changes.ts';
import { definePage } from '../components/page.ts';
import { pageHead } from '../components/page-head.ts';
import { readPermissions } from '../components/permissions.ts';
import { recordCards } from '../components/record-cards.ts';
import { openRegister, type Register, readListPage, unavailable } from '../components/register.ts';
import { part } from '../core/part.ts';
import { inMarkup } from '../core/phrases.ts';
import { html, safeHtml } from '../core.ts';
import { fiscalToday } from '../services/fiscal-date.ts';
import { assetDetail } from './rental/asset-detail.ts';
import { assetEditor } from './rental/asset-editor.ts';
import { contractDetail } from './rental/contract-detail.ts';
import { contractEditor } from './rental/contract-editor.ts';
import {
  type AgreementRow,
  type Asset,
  activeBadge,
  daysMarkup,
  kindWord,
  readAgreements,
  readAssets,
  stateBadge,
} from './rental/rows.ts';

/** What is hired out, and to whom. Neither page posts anything by itself: invoices and deposits belong to an agreement. */

const ABOUT = 'Operating hire, actual custody, earned service invoices and separately reviewed refundable deposits.';
/**
 * Built once for both pages, so each of them has to serve an action called "refresh".
 */
const REFRESH = actionButton('refresh', 'Refresh', { icon: 'refresh' });
const empty = () => ({ icon: 'key', title: 'No rental records on this page.' }) as const;
const failure = unavailable('key', 'Rental data is unavailable.');

/**
 * ASSETS and day are declared further down. They are used inside the page function, which has to
 * run after the module has loaded.
 */
export const rentalAssetsPage = definePage(async (page) => {
  const { root } = page;
  const may = await readPermissions(page);
  const isOff = !may('contract.manage');
  const buttons = actionButton('add', 'Add rental asset', { icon: 'plus', isMain: true, isOff }) + REFRESH;
  const toolbar = filterBar(day('from', 'Availability starts'), day('to', 'Availability ends'));
  root.innerHTML = html`${safeHtml(pageHead({ title: 'Rental assets', about: ABOUT, buttons }))}
    <div data-offline></div>${safeHtml(toolbar)}<section data-list></section>`;

  const assets: Register = openRegister(page, part(root, '[data-list]'), {
    read: (number) => readListPage(page, '/rentals', number, readAssets),
    draw: ASSETS.draw,
    empty,
    failure,
    actions: {
      check({ id }) {
        // Read on the press and not when the cards are drawn, so the latest choice counts. A date
        // input gives year, month and day as text, so comparing the texts follows the calendar:
        // 03-09 sorts before 03-10 of the same year. The same day twice passes; a start after the
        // end is refused, and so is a missing day.
        const { from = '', to = '' } = days();
        if (!from || !to || from > to) throw new Error('Choose valid availability dates.');
        return assetDetail(page, id, { from, to }, may, assets.reload);
      },
    },
  });
  // They are the days of the question that a button asks. The list is of all assets.
  const days = watchFilters(part(root, 'form'), () => {});
  serveActions(page, root, { add: () => assetEditor(page, assets.reload), refresh: assets.reload });
  showOfflineChanges(page, { 'rental asset': 'add' }, assets.reload);
  await assets.load();
});

export const rentalContractsPage = definePage(async (page) => {
  const { root } = page;
  const may = await readPermissions(page);
  const buttons = [
    actionButton('add', 'New rental agreement', {
      icon: 'plus',
      isMain: true,
      isOff: !may('contract.manage', 'customer.view', 'service.view'),
    }),
    actionButton('asset', 'Add rental asset', { isOff: !may('contract.manage') }),
    REFRESH,
  ].join('');
  root.innerHTML = html`${safeHtml(pageHead({ title: 'Rental agreements', about: ABOUT, buttons }))}
    <div data-offline></div><section data-list></section>`;

  const agreements: Register = openRegister(page, part(root, '[data-list]'), {
    read: (number) => readListPage(page, '/contracts', number, readAgreements),
    draw: AGREEMENTS.draw,
    empty,
    failure,
    actions: { open: ({ id }) => contractDetail(page, id, may, agreements.reload) },
  });
  serveActions(page, root, {
    add: () => contractEditor(page, agreements.reload),
    // The reload handed on is that of the agreements, as this page holds no list of assets.
    asset: () => assetEditor(page, agreements.reload),
    refresh: agreements.reload,
  });
  // The values are names of actions served above. Here "add" makes an agreement and "asset" an
  // asset, while on the assets page "add" makes the asset, so the two maps can't be swapped.
  showOfflineChanges(page, { 'rental agreement': 'add', 'rental asset': 'asset' }, agreements.reload);
  await agreements.load();
});

/**
 * Today is worked out when the field is built, so each opening of the page starts with the current
 * fiscal day. Both fields then hold the same day, which the check on the press lets through.
 */
const day = (name: string, label: string) =>
  html`<label class="f">${inMarkup(label)}<input type="date" name="${name}" value="${fiscalToday()}"></label>`;

/**
 * The hint carries the name of the asset, because the visible words of the button are the same on
 * each card.
 */
const ASSETS = recordCards<Asset>((asset) => ({
  title: asset.identity,
  lines: [[inMarkup(kindWord(asset.kind)), activeBadge(asset)]],
  buttons: rowAction('check', 'Check rental availability', {
    hint: ['Check rental availability: {name}', { name: asset.identity }],
  }),
}));

const AGREEMENTS = recordCards<AgreementRow>(
  ({ title, asset_identity, customer_name, status, start_date, end_date }) => ({
    title,
    lines: [[asset_identity, customer_name, stateBadge(status)], [daysMarkup(start_date, end_date)]],
    buttons: rowAction('open', 'Open rental agreement', { hint: ['Open rental agreement: {name}', { name: title }] }),
  }),
);
