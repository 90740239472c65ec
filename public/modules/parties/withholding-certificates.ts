/*
 * Shows the withholding certificates of one payment in a dialog and lets the person switch between
 * them, print one or start a correction. The list is read once when the dialog opens, and draw
 * renders one certificate from it with buttons for the others. The show action calls draw again on
 * the same host element, which the first drawing stores. For the document actions the list is read
 * afresh.
 */
import { actionButton } from '../../components/actions.ts';
import type { Place } from '../../components/page.ts';
import { openRecordView } from '../../components/record-view.ts';
import { inMarkup } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import {
  bindReviewedDocumentActions,
  reviewedDocumentActions,
  reviewedDocumentBody,
} from '../../services/merchant-document-actions.ts';
import {
  certificateContent,
  readCertificates,
  type WithholdingCertificate,
} from '../../services/papers/withholding-certificate.ts';
import { openCorrection } from './withholding-correction.ts';

/** Shows what was issued for the tax that a payment kept back: the certificate that holds, and those before it. */
export async function viewCertificates(place: Place, paymentId: string, changed: () => unknown): Promise<void> {
  const dialog = place.dialog();
  const path = `/payments/${encodeURIComponent(paymentId)}/withholding`;
  const read = async () => readCertificates(await dialog.get(path), paymentId);
  const certificates = await read();
  const [latest] = certificates;
  // A payment without certificates opens no view at all.
  if (!latest) return;

  function draw(body: HTMLElement, shown: WithholdingCertificate): void {
    const others = certificates.filter((one) => one !== shown);
    // The data-record attribute carries the certificate's id, which the show action receives.
    const buttons = others.map(
      ({ id, number }) => html`<span data-record="${id}">${safeHtml(actionButton('show', number))}</span>`,
    );
    body.innerHTML =
      reviewedDocumentBody(certificateContent(shown)) +
      reviewedDocumentActions('Print certificate') +
      (others.length > 0
        ? html`<div class="toolbar"><span>${inMarkup('Other certificates of this payment')}</span>${safeHtml(buttons.join(''))}</div>`
        : '') +
      (shown.status === 'posted' ? CORRECT : '');
    // Bound anew at each drawing, because setting innerHTML has replaced the earlier buttons.
    bindReviewedDocumentActions(body, {
      isCurrent: dialog.active,
      getSource: read,
      // Looks the shown certificate up by id in the fresh list, so a changed status or content is
      // used. If it isn't there, the one on screen serves.
      getContent: (now) => certificateContent(now.find(({ id }) => id === shown.id) ?? shown),
      getSettings: () => dialog.get('/settings'),
    });
  }

  let host: HTMLElement;
  const { closing } = openRecordView(dialog, {
    title: 'Withholding certificate',
    draw(body) {
      host = body;
      draw(body, latest);
    },
    actions: {
      // An id that isn't in the list falls back to the first certificate.
      show: (id) => draw(host, certificates.find((one) => one.id === id) ?? latest),
      correct: () => openCorrection(place, latest, closing(changed)),
    },
  });
}

/**
 * Added under a certificate whose status is posted, and under no other.
 */
const CORRECT = html`<div class="dialog__actions">${safeHtml(
  actionButton('correct', 'Correct certificate', { posts: '/payments/:id/withholding/correct' }),
)}</div>`;
