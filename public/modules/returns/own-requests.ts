import { actionButton, serveActions } from '../../components/actions.ts';
import type { Place } from '../../components/page.ts';
import { recordCards } from '../../components/record-cards.ts';
import { setHidden } from '../../core/attributes.ts';
import { badge } from '../../core/badge.ts';
import { inMarkup, ownText } from '../../core/phrases.ts';
import { html } from '../../core.ts';
import { confirmReviewedAction } from '../../services/owned-confirmation.ts';
import { canApproveCorrections } from './correction-approvals.ts';
import { type CorrectionRequest, readRequests, textOf } from './correction-requests.ts';

/** Shows staff what became of the corrections that they sent for approval, and why one was rejected. Gives what reads them again. */
export function mountOwnRequests(page: Place, section: HTMLElement): () => Promise<void> {
  if (canApproveCorrections(globalThis.__ZARLEN_ME__?.role)) return async () => {};

  async function load(): Promise<void> {
    // Without them the page still serves.
    const rows = readRequests(await page.get('/correction-requests').catch(() => undefined));
    if (!page.active()) return;
    section.innerHTML = html`<h2>${inMarkup('Sent for approval')}</h2>`;
    requests.draw(section, { rows });
    setHidden(section, rows.length === 0);
  }

  serveActions(page, section, {
    async withdraw(id) {
      const isSure = await confirmReviewedAction(page.active, {
        title: 'Take this request back?',
        message: 'Nobody decides about it any more, and nothing is posted. You can ask for the right one then.',
        confirmText: 'Take it back',
      });
      if (!isSure) return;
      try {
        await page.post(`/correction-requests/${encodeURIComponent(id)}/withdraw`, {});
      } finally {
        await load();
      }
    },
  });
  return load;
}

const requests = recordCards<CorrectionRequest>(({ title, details, goods, effects, reason, status, sent }) => ({
  title,
  lines: [
    [details, reason],
    [goods],
    // Whoever hands the money back has to know from where it goes.
    ...(status === 'rejected' ? [] : effects.map((one) => [one])),
    status === 'rejected'
      ? [badge('Rejected', 'danger'), ownText(textOf(sent.rejection_reason))]
      : [status === 'approved' ? badge('Approved', 'ok') : badge('Waiting for approval', 'warn')],
  ],
  buttons: status === 'pending' ? actionButton('withdraw', 'Take back') : '',
}));
