/*
 * Opens a dialog about one rental asset over a span of days: it fetches the asset with its
 * conflicts, draws the answer and offers a new agreement or archiving as permissions allow. One
 * fetched record feeds the title, the body and both actions, so they all speak of the same
 * reading. Once either action is saved, the caller's changed runs through closing.
 */
import { actionButton } from '../../components/actions.ts';
import { reviewedOperationForm } from '../../components/operations/operation-form.ts';
import type { Page } from '../../components/page.ts';
import type { Permits } from '../../components/permissions.ts';
import { openRecordView } from '../../components/record-view.ts';
import { inMarkup, ownText } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import { contractEditor } from './contract-editor.ts';
import { type Availability, activeBadge, daysMarkup, kindWord, readAvailability, stateBadge } from './rows.ts';

/**
 * The same two days go into the request, the drawn answer and the dates a new agreement starts
 * with.
 */
interface Days {
  readonly from: string;
  readonly to: string;
}

/** Shows whether an asset is free on these days, and what can be done with it. */
export async function assetDetail(
  page: Page,
  id: string,
  { from, to }: Days,
  may: Permits,
  changed: () => unknown,
): Promise<void> {
  const dialog = page.dialog();
  const asset = readAvailability(await dialog.get(`/rentals/${id}?from=${from}&to=${to}`));
  const { active } = asset;
  // An agreement names a customer and a service, so the right to manage contracts is asked
  // together with the right to view both. An inactive asset gets neither button.
  const mayAgree = active && may('contract.manage', 'customer.view', 'service.view');
  // The actions use close and closing inside arrow functions because both exist only after this
  // call returns.
  const { close, closing } = openRecordView(dialog, {
    title: ['{name}', { name: asset.identity }],
    state: activeBadge(asset),
    draw(body) {
      body.innerHTML = assetMarkup(asset, { from, to });
    },
    buttons: [
      mayAgree ? actionButton('agree', 'New rental agreement', { isMain: true }) : '',
      active && may('contract.manage') ? actionButton('archive', 'Archive rental asset') : '',
    ].join(''),
    actions: {
      agree: () => contractEditor(page, closing(changed), { asset_id: id, from, to, kept: close }),
      archive: () => archiveAsset(page, asset, closing(changed)),
    },
  });
}

function assetMarkup(
  { description, kind, available, currently_checked_out: isOut, conflicts }: Availability,
  days: Days,
) {
  // This answer is about the requested days, while isOut is about now: an asset free next month
  // can still be checked out today, and then both lines appear.
  const answer = available ? 'Available for these dates' : 'Unavailable for these dates';
  const taken = conflicts.map(
    ({ title, start_date, end_date, status }) =>
      html`<li>${ownText(title)} · ${daysMarkup(start_date, end_date)} · ${stateBadge(status)}</li>`,
  );
  return html`<p>${ownText(description)} · ${inMarkup(kindWord(kind))}</p>
    <p>${daysMarkup(days.from, days.to)} · <b>${inMarkup(answer)}</b></p>
    ${safeHtml(isOut ? html`<p>${inMarkup('Still checked out')}</p>` : '')}
    ${safeHtml(taken.length > 0 ? html`<ul>${safeHtml(taken.join(''))}</ul>` : '')}`;
}

const archiveAsset = (page: Page, { id, version, identity }: Availability, saved: () => unknown): Promise<void> =>
  reviewedOperationForm(page.dialog(), {
    title: 'Archive rental asset',
    key: `rental-archive:${id}`,
    path: `/rentals/${id}/archive`,
    terms: html`<p>${ownText(identity)}</p>`,
    reason: { label: 'Reason', refusal: 'Give a reason' },
    danger: true,
    // The version is the one read when the view opened, so the request refers to the state the
    // person saw.
    body: (_typed, reason) => ({ expected_version: version, reason }),
    describe: ({ reason }) => [
      `${identity} · ${reason}`,
      'Archive identity and retain history. Finish or cancel live reservations and custody first.',
    ],
    saved,
  });
