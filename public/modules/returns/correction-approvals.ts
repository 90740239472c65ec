import { actionButton, serveActions } from '../../components/actions.ts';
import type { Place } from '../../components/page.ts';
import { recordCards } from '../../components/record-cards.ts';
import { setHidden } from '../../core/attributes.ts';
import { badge } from '../../core/badge.ts';
import { focusIfLost } from '../../core/persons-place.ts';
import { inMarkup, ownText, say, sayFilled } from '../../core/phrases.ts';
import { reasonPrompt } from '../../core/questions.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { type Fields, fieldsOf, isList } from '../../services/answers/answer-reading.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { confirmReviewedAction } from '../../services/owned-confirmation.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { leads } from '../../shared/roles.ts';
import { priceBesideUsual } from '../sales/order-record.ts';
import { type CorrectionRequest, readRequests, textOf } from './correction-requests.ts';

/** Who decides about the returns and reversals of others. The server asks for the same right once more. */
export const canApproveCorrections = leads;

export interface CorrectionApprovals {
  readonly page: Place;
  /** The books have changed, or a request has gone. */
  onDecided(): unknown;
}

/**
 * Shows an approver what staff have sent and nobody has posted. The section stays hidden while nothing waits, and for
 * everybody else.
 */
export function mountCorrectionApprovals(section: HTMLElement, { page, onDecided }: CorrectionApprovals) {
  if (!canApproveCorrections(globalThis.__ZARLEN_ME__?.role)) return { load: async () => {} };

  let rows: readonly CorrectionRequest[] = [];
  async function load(): Promise<void> {
    if (!page.active()) return;
    try {
      rows = readRequests(await page.get('/correction-approvals'));
      section.innerHTML = heading(rows.length) + html`<p class="muted">${inMarkup(ABOUT)}</p>`;
      requests.draw(section, { rows });
      setHidden(section, rows.length === 0);
    } catch (error) {
      if (!page.active()) return;
      section.innerHTML = heading() + html`<p class="muted">${say(reasonOf(error))}</p>`;
      setHidden(section, false);
    }
  }

  /** What waits is read again however it ended: somebody else may have decided meanwhile. */
  const deciding = (decide: (path: string, countsOn?: string) => Promise<boolean>) => async (id: string) => {
    const day = rows.find((row) => row.id === id)?.sent.counts_on;
    // After a failure, too: it may be posted, and only its answer lost.
    let isSent = true;
    try {
      isSent = await decide(`/correction-approvals/${encodeURIComponent(id)}`, day ? textOf(day) : undefined);
    } finally {
      if (isSent) await onDecided();
      await load();
      focusIfLost(section.querySelector('button'));
    }
  };

  serveActions(page, section, {
    approve: deciding(async (path, countsOn) => {
      const isSure = await confirmReviewedAction(page.active, {
        title: 'Approve and post this?',
        message: countsOn && countsOn < fiscalToday() ? [ON_EARLIER_DAY, { date: countsOn }] : AS_SENT,
        confirmText: 'Approve',
      });
      if (!isSure) return false;
      await page.post(`${path}/approve`, { counts_on: countsOn });
      page.toast('Approved and posted');
      return true;
    }),
    reject: deciding(async (path) => {
      const reason = await reasonPrompt('Reject this request?', {
        label: 'Reason (the requester sees it)',
        hint: '',
        confirmText: 'Reject',
        max: 500,
      });
      if (reason === null) return false;
      await page.post(`${path}/reject`, { reason });
      page.toast('Rejected; nothing was posted');
      return true;
    }),
  });
  return { load };
}

const AS_SENT = 'This posts the original request exactly as it was sent.';
const ON_EARLIER_DAY =
  'This posts the original request exactly as it was sent: it counts on {date}, whose cash may have been counted. Does money change hands today? Then reject it, and have a return or a refund of today entered instead.';

const ABOUT = 'Returns and reversals from cashiers and other staff. Nothing below has changed the books yet.';

const heading = (count?: number) =>
  html`<h2>${inMarkup('Waiting for approval')} ${count === undefined ? '' : badge(fmt.num(count), 'warn')}</h2>`;

/** The goods of an order that would leave for less than usual. */
const soldLow = ({ sold_low: goods, currency }: Fields) =>
  (isList(goods) ? goods.map(fieldsOf) : []).map(({ name, price, usual_price: usual }) => [
    textOf(name),
    priceBesideUsual(textOf(price), textOf(usual), (amount) => fmt.money(amount, textOf(currency))),
  ]);

const requests = recordCards<CorrectionRequest>(({ title, details, goods, effects, reason, status, sent }) => {
  const role = textOf(sent.requested_role);
  const refusal = textOf(sent.last_error);
  const lines = [
    [details],
    [goods],
    ...effects.map((one) => [one]),
    ...soldLow(sent),
    [textOf(sent.requested_by_name) || role, inMarkup(role), reason],
    status === 'releasing' ? [inMarkup('Posting started; approve again to confirm it.')] : [],
    refusal ? [safeHtml(html`${inMarkup('Last attempt refused: ')}${ownText(sayFilled(refusal))}`)] : [],
    sent.own ? [inMarkup('Your request — another approver decides')] : [],
  ];
  const buttons =
    actionButton('approve', 'Approve', { isMain: true }) +
    (status === 'pending' ? actionButton('reject', 'Reject') : '');
  return {
    title,
    lines: lines.filter(({ length }) => length > 0),
    buttons: sent.own ? '' : buttons,
  };
});
