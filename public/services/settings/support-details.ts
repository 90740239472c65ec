/*
 * Adds the support section to a host and runs the review of the report. A click builds the report
 * from the app's current state, shows it as text in a dialog and, on a second click, delivers that
 * same text. One check, made of the host, the document lease and the owner, is handed to the
 * dialog and the delivery, so that nothing goes on after the person or business has changed.
 */
import { html, safeHtml } from '../../core/markup.ts';
import { createModal } from '../../core/modal.ts';
import { tell } from '../../core/phrases.ts';
import type { DeliveryResult } from '../../core/save-file.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import type { Platform } from '../../platform/platform.ts';
import { ownerSnapshot, signedIn } from '../../shared/owner-snapshot.ts';
import { installPerformanceLog } from '../api/performance-log.ts';
import { type DocumentLease, documentLease, documentPlatform } from '../document-delivery.ts';
import { ownedViewModal } from '../view-workflow.ts';
import { documents } from './help-link.ts';
import { deliverSupportReport } from './support-delivery.ts';
import { buildSupportReport, type SupportReport } from './support-report.ts';

/**
 * Only documents that are listed as present get a link, so that none leads nowhere.
 */
const DOCUMENTS = [
  ['terms.html', 'Read the terms'],
  ['privacy.html', 'Read the privacy policy'],
  ['THIRD-PARTY-NOTICES.md', 'Open-source licences'],
]
  .filter(([path = '']) => documents.includes(path))
  .map(([path, text]) => html`<a class="support-link" href="/${path}" target="_blank" rel="noopener">${text}</a>`);

const HELP = html`<div><a class="support-link" href="/help.html">Open troubleshooting guide</a></div>`;

const SECTION = html`
  <h3>Support details</h3>
  <p>Review app information and recent timing counts before downloading. No accounting records or account details are included.</p>
  <button type="button" class="btn" data-support-details>Review support details</button>
  ${safeHtml(documents.includes('help.html') ? HELP : '')}
  <div class="support-links">${safeHtml(DOCUMENTS.join(''))}</div>`;

/**
 * Typed by the delivery statuses, so a new status doesn't compile until it has a sentence here.
 */
const OUTCOMES: Readonly<Record<DeliveryResult['status'], string>> = {
  canceled: 'Sharing canceled. Preview remains available.',
  download_started: 'Download started.',
  opened_share_sheet: 'Share sheet opened. Choose where to share the file.',
};

/** Draws the section from which a person hands the support report on. Nothing is sent by itself. */
export function mountSupportDetails(host: HTMLElement | null, platform: Platform = browserPlatform()): void {
  // The button doubles as the mark that the section is already drawn. Calling this again on the
  // same host adds neither a second section nor a second listener.
  if (!host || host.querySelector('[data-support-details]')) return;
  host.insertAdjacentHTML('beforeend', SECTION);
  host.querySelector('[data-support-details]')?.addEventListener('click', () => review(host, platform));
}

function review(host: HTMLElement, platform: Platform): void {
  // Lease and owner are taken at the click, so the checks compare with the moment when the review
  // began, not when the section was drawn.
  const lease = documentLease(platform.page);
  const owner = ownerSnapshot(signedIn);
  const isCurrent = () => host.isConnected && lease() && owner.holds();
  if (!isCurrent()) return;

  const report = buildSupportReport({
    identity: globalThis.ZarlenProductIdentity,
    platform: platform.phone?.platform ?? 'web',
    online: platform.network.online(),
    snapshot: installPerformanceLog(platform).snapshot(),
    now: new Date(platform.clock.now()),
  });
  // Made once and used for both preview and file. Building the report again at delivery would give
  // another time and perhaps other timings than the person has read.
  const text = `${JSON.stringify(report, null, 2)}\n`;
  const { el, close } = ownedViewModal(isCurrent, platform.page, createModal, dialogOf(report, text, platform));
  el.querySelector('pre')?.focus();

  const button = el.querySelector<HTMLButtonElement>('[data-deliver]');
  const status = el.querySelector<HTMLElement>('[data-outcome]');
  // The state is checked again at the click, since the dialog may have been open for long. If it
  // no longer holds, the dialog closes instead of delivering.
  button?.addEventListener('click', () => {
    if (!isCurrent()) close();
    else if (status && !button.disabled) void deliver(text, { platform, isCurrent, button, status });
  });
}

interface Delivery {
  platform: Platform;
  isCurrent: DocumentLease;
  button: HTMLButtonElement;
  status: HTMLElement;
}

async function deliver(text: string, { platform, isCurrent, button, status }: Delivery): Promise<void> {
  // Stays silent once the check fails, so a late outcome isn't written for another person or
  // business. The role changes with the message: failures are announced as an alert.
  const say = (role: 'status' | 'alert', message: string) => {
    if (!isCurrent()) return;
    status.setAttribute('role', role);
    tell(status, message);
  };

  // Disabled while the delivery runs, so a second click can't start another one.
  button.disabled = true;
  say('status', 'Preparing support file…');
  try {
    const result = await deliverSupportReport(text, { platform: documentPlatform(platform), isCurrent });
    say('status', OUTCOMES[result.status]);
  } catch {
    // The reason of the failure isn't shown. The preview stays open, so the text can still be
    // copied from it.
    say('alert', 'Support file could not be delivered. Preview remains available; retry or copy the preview.');
  }
  // Runs after success and failure alike, so the person can deliver again.
  if (isCurrent()) button.disabled = false;
}

/**
 * The parsed requests only decide which sentence stands below the preview; what is shown comes
 * from the text. The label of the button follows from whether there is a phone platform.
 */
function dialogOf({ requests }: SupportReport, text: string, { phone }: Platform): string {
  const worth =
    requests.length > 0
      ? 'Timings cover only recent observations; they cannot prove server availability.'
      : 'No recent request timings are available. App details can still be downloaded offline.';
  return html`<div class="dialog">
    <h3>Review support details</h3>
    <p>Only app details and aggregate timings from this tab are included. Review the preview before sharing. Nothing is sent automatically.</p>
    <pre class="request-text support-preview" dir="ltr" role="region" tabindex="0" aria-label="Support details JSON preview" data-no-i18n>${text}</pre>
    <p data-outcome>${worth}</p>
    <div class="dialog__actions">
      <button type="button" class="btn btn--ghost" data-close>Cancel</button>
      <button type="button" class="btn btn--primary" data-deliver>${phone ? 'Share JSON' : 'Download JSON'}</button>
    </div>
  </div>`;
}
