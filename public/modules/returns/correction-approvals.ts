/*
 * Lets an approver post or reject the corrections that others have requested. `requestList` loads
 * the requests and draws each through `cardOf`; the buttons of a card lead to `approve` or
 * `reject`. Both ask the person first and then go through `decide`, which posts the decision and
 * reloads this list as well as whatever `onDecided` refreshes. What a card shows and offers
 * depends on the state of the request and on whether it is the approver's own.
 */
import { actionButton } from '../../components/actions.ts';
import type { Place } from '../../components/page.ts';
import type { RecordCard } from '../../components/record-cards.ts';
import type { Register } from '../../components/register.ts';
import { inMarkup, ownText, say, sayFilled } from '../../core/phrases.ts';
import { reasonPrompt } from '../../core/questions.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { type Fields, fieldsOf, isList } from '../../services/answers/answer-reading.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { confirmReviewedAction } from '../../services/owned-confirmation.ts';
import { leads } from '../../shared/roles.ts';
import { priceBesideUsual } from '../sales/order-record.ts';
import { type CorrectionRequest, textOf } from './correction-requests.ts';
import { requestList } from './request-list.ts';

/** Who decides about the returns and reversals of others. The server asks for the same right once more. */
export const canApproveCorrections = leads;

/** Shows an approver what staff have sent and nobody has posted. */
export function approvalList(page: Place, section: HTMLElement, onDecided: () => unknown): Register {
  /** After a failure, too: it may be posted, and only its answer lost, or somebody else has decided meanwhile. */
  async function decide({ id }: CorrectionRequest, decision: 'approve' | 'reject', body: object): Promise<void> {
    // There is no `catch`: the reload runs in either case, and an error still reaches the caller
    // afterwards. The toast appears only if the post succeeded.
    try {
      await page.post(`/correction-approvals/${encodeURIComponent(id)}/${decision}`, body);
      page.toast(decision === 'approve' ? 'Approved and posted' : 'Rejected; nothing was posted');
    } finally {
      await Promise.all([requests.reload(), onDecided()]);
    }
  }

  const requests: Register = requestList(page, section, {
    path: '/correction-approvals',
    head: 'Waiting for approval',
    about: ABOUT,
    cardOf,
    actions: {
      async approve(request) {
        const day = request.sent.counts_on;
        const countsOn = day ? textOf(day) : undefined;
        // The days are compared as text, which gives their order only while both are written year
        // first and with fixed widths. A request without a day is never earlier and gets the plain
        // message.
        const isEarlier = countsOn !== undefined && countsOn < fiscalToday();
        const isSure = await confirmReviewedAction(page.active, {
          title: 'Approve and post this?',
          message: `${request.name}\n${say(isEarlier ? [ON_EARLIER_DAY, { date: countsOn }] : AS_SENT)}`,
          confirmText: 'Approve',
        });
        // The day goes along with the approval, so the server learns which one the approver was
        // shown.
        if (isSure) await decide(request, 'approve', { counts_on: countsOn });
      },
      async reject(request) {
        const reason = await reasonPrompt('Reject this request?', {
          message: request.name,
          label: 'Reason (the requester sees it)',
          hint: '',
          confirmText: 'Reject',
          max: 500,
        });
        // Null means that the question was left without an answer, so nothing is sent and the
        // request keeps waiting.
        if (reason !== null) await decide(request, 'reject', { reason });
      },
    },
  });
  return requests;
}

const AS_SENT = 'This posts the original request exactly as it was sent.';
const ON_EARLIER_DAY =
  'This posts the original request exactly as it was sent: it counts on {date}, whose cash may have been counted. Does money change hands today? Then reject it, and have a return or a refund of today entered instead.';

const ABOUT = 'Returns and reversals from cashiers and other staff. Nothing below has changed the books yet.';

/** The goods of an order that would leave for less than usual. */
const soldLow = ({ sold_low: goods, currency }: Fields) =>
  (isList(goods) ? goods.map(fieldsOf) : []).map(({ name, price, usual_price: usual }) => [
    textOf(name),
    priceBesideUsual(textOf(price), textOf(usual), (amount) => fmt.money(amount, textOf(currency))),
  ]);

function cardOf({ title, details, goods, effects, reason, status, sent }: CorrectionRequest): RecordCard {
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
  // While posting has started but isn't confirmed, the request can be approved again but no longer
  // rejected, as it may already be in the books.
  const buttons =
    actionButton('approve', 'Approve', { isMain: true }) +
    (status === 'pending' ? actionButton('reject', 'Reject') : '');
  // Empty lines stand for what doesn't apply and are dropped here. The approver's own request is
  // shown without buttons, since somebody else has to decide it.
  return {
    title,
    lines: lines.filter(({ length }) => length > 0),
    buttons: sent.own ? '' : buttons,
  };
}
