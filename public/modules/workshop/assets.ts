/*
 * Shows one asset with its recent work, and leads on to opening an order, starting a new one or
 * archiving the asset. The asset is read before the view opens, so a failed reading shows no
 * half-filled view. Each follow-up gets the caller's changed wrapped in closing, which ties the
 * view and the list behind it to the outcome. Archiving sends the version that was read along with
 * the reason.
 */
import { actionButton, rowAction, rowActions } from '../../components/actions.ts';
import { reviewedOperationForm } from '../../components/operations/operation-form.ts';
import type { Page } from '../../components/page.ts';
import type { Permits } from '../../components/permissions.ts';
import { recordTable } from '../../components/record-table.ts';
import { factList, openRecordView } from '../../components/record-view.ts';
import { inMarkup, ownText } from '../../core/phrases.ts';
import { html, isOffline, safeHtml } from '../../core.ts';
import { statusBadge } from '../jobs/job-status.ts';
import { type Asset, activeBadge, kindWord, readAsset } from './rows.ts';
import { workDetail } from './work-detail.ts';
import { workEditor } from './work-editor.ts';

/** Shows an asset with the latest work on it, and what can be done next. */
export async function assetDetail(page: Page, id: string, may: Permits, changed: () => unknown): Promise<void> {
  const dialog = page.dialog();
  const asset = readAsset(await dialog.get(`/vehicles/${encodeURIComponent(id)}`));
  const { active, identity } = asset;
  // The actions below use close and closing, which this very call returns. They may do so because
  // they run on a click, after the assignment.
  const { close, closing } = openRecordView(dialog, {
    title: ['{name}', { name: identity }],
    state: activeBadge(asset),
    draw: (body) => drawAsset(body, asset),
    buttons: [
      active && may('jobcard.create') ? actionButton('order', 'New workshop work order', { isMain: true }) : '',
      // It can't wait for the connection.
      active && may('asset.manage') && !isOffline() ? actionButton('archive', 'Archive customer asset') : '',
    ].join(''),
    actions: {
      open: (orderId) => workDetail(page, orderId, may, closing(changed)),
      // The new order starts with this asset already chosen.
      order: () => workEditor(page, may, closing(changed), { assetId: id, kept: close }),
      archive: () => archiveAsset(page, asset, closing(changed)),
    },
  });
}

/**
 * The facts replace the content of the body and the history is added after them, so the order of
 * these steps has to stay.
 */
function drawAsset(body: HTMLElement, { customer_name, kind, description, history }: Asset): void {
  body.innerHTML = html`${safeHtml(
    factList([
      ['Customer', customer_name],
      ['Asset kind', inMarkup(kindWord(kind))],
      ['Asset description', description],
    ]),
  )}
    <h3>${inMarkup('Recent service history')}</h3>
    <p class="note">${inMarkup('Latest 20 work orders. The work order screen supports paging through all records.')}</p>`;
  // An asset without work gets a sentence and not an empty table.
  if (history.length > 0) HISTORY.draw(body, { rows: history });
  else body.insertAdjacentHTML('beforeend', html`<p>${inMarkup('No work on it yet.')}</p>`);
}

const HISTORY = recordTable<Asset['history'][number]>('Recent service history', [
  { title: 'Work order', cell: ({ title }) => title },
  { title: 'Status', cell: ({ status }) => statusBadge(status) },
  {
    title: 'Actions',
    // The button names only the action; the order to open comes from the id of its row, which
    // reaches the handler as orderId.
    cell: ({ title }) =>
      rowActions(rowAction('open', 'Open work order', { hint: ['Open work order: {name}', { name: title }] })),
  },
]);

/**
 * The id goes into the path as it is, since readAsset has already checked it with isDocumentId. It
 * is also part of the key, which keeps the forms of two assets apart.
 */
const archiveAsset = (
  page: Page,
  { id, version, identity, customer_name }: Asset,
  saved: () => unknown,
): Promise<void> =>
  reviewedOperationForm(page.dialog(), {
    title: 'Archive customer asset',
    key: `archive-workshop:${id}`,
    path: `/vehicles/${id}/archive`,
    terms: html`<p>${ownText(identity)} · ${ownText(customer_name)}</p>`,
    reason: { label: 'Archive reason', refusal: 'Give a reason' },
    danger: true,
    // The form has no fields besides the reason, so the typed data isn't needed. The version tells
    // the server which state of the asset the person had in view.
    body: (_typed, reason) => ({ expected_version: version, reason }),
    describe: ({ reason }) => [
      `${identity} · ${reason}`,
      'Retain service history; this asset cannot receive new work or resume.',
    ],
    saved,
  });
