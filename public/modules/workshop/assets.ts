import { actionButton, rowAction, rowActions } from '../../components/actions.ts';
import { wordOptions } from '../../components/filters.ts';
import { operationalPartyPicker } from '../../components/operations/customer-field.ts';
import { operationField, reviewedOperationForm } from '../../components/operations/operation-form.ts';
import type { Page } from '../../components/page.ts';
import type { Permits } from '../../components/permissions.ts';
import { recordTable } from '../../components/record-table.ts';
import { factList, openRecordView } from '../../components/record-view.ts';
import { inMarkup, ownText } from '../../core/phrases.ts';
import { html, isOffline, safeHtml } from '../../core.ts';
import { statusBadge } from '../jobs/job-status.ts';
import { type Asset, activeBadge, KINDS, kindWord, readAsset } from './rows.ts';
import { workDetail } from './work-detail.ts';
import { workEditor } from './work-editor.ts';

/** Writes down what a customer brings to the workshop. */
export async function assetEditor(page: Page, saved: () => unknown, customerId?: string): Promise<void> {
  const dialog = page.dialog();
  const customer = await operationalPartyPicker(dialog, customerId);
  return reviewedOperationForm(dialog, {
    title: 'Add customer asset',
    key: 'workshop-asset',
    path: '/vehicles',
    fields: html`<div class="grid2">
        ${safeHtml(customer.field)}
        ${safeHtml(operationField('Asset kind', html`<select name="kind">${wordOptions(KINDS)}</select>`))}
        ${safeHtml(operationField('Registration or serial number', html`<input name="identity" required maxlength="100" dir="auto" autocomplete="off">`))}
      </div>
      ${safeHtml(operationField('Asset description', html`<textarea name="description" required maxlength="1000" rows="3" dir="auto"></textarea>`))}`,
    note: html`<p class="note">${inMarkup('Customer and asset identity are saved with the service history. Archive incorrect assets and create a replacement; no accounting entry is posted.')}</p>`,
    body(typed) {
      const text = (name: string) => String(typed.get(name)).trim();
      return {
        ...customer.chosenIn(typed),
        kind: text('kind'),
        identity: text('identity'),
        description: text('description'),
      };
    },
    describe: ({ identity, description, ...others }) => [
      [identity, customer.nameOf(others), description].join(' · '),
      'Save a customer asset only. No stock, invoice or payment.',
    ],
    saved,
  });
}

/** Shows an asset with the latest work on it, and what can be done next. */
export async function assetDetail(page: Page, id: string, may: Permits, changed: () => unknown): Promise<void> {
  const dialog = page.dialog();
  const asset = readAsset(await dialog.get(`/vehicles/${encodeURIComponent(id)}`));
  const { active, identity } = asset;
  const { close } = openRecordView(dialog, {
    title: ['{name}', { name: identity }],
    state: activeBadge(asset),
    draw: (body) => drawAsset(body, asset),
    buttons: [
      active && may('jobcard.create') ? actionButton('order', 'New workshop work order', { isMain: true }) : '',
      // It can't wait for the connection.
      active && may('asset.manage') && !isOffline() ? actionButton('archive', 'Archive customer asset') : '',
    ].join(''),
    actions: {
      open(orderId) {
        close();
        return workDetail(page, orderId, may, changed);
      },
      order() {
        close();
        return workEditor(page, may, changed, { assetId: id });
      },
      archive() {
        close();
        return archiveAsset(page, asset, changed);
      },
    },
  });
}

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
  if (history.length > 0) HISTORY.draw(body, { rows: history });
  else body.insertAdjacentHTML('beforeend', html`<p>${inMarkup('No work on it yet.')}</p>`);
}

const HISTORY = recordTable<Asset['history'][number]>('Recent service history', [
  { title: 'Work order', cell: ({ title }) => title },
  { title: 'Status', cell: ({ status }) => statusBadge(status) },
  {
    title: 'Actions',
    cell: ({ title }) =>
      rowActions(rowAction('open', 'Open work order', { hint: ['Open work order: {name}', { name: title }] })),
  },
]);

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
    body: (_typed, reason) => ({ expected_version: version, reason }),
    describe: ({ reason }) => [
      `${identity} · ${reason}`,
      'Retain service history; this asset cannot receive new work or resume.',
    ],
    saved,
  });
