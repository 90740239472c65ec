/*
 * Lists the corrections that were sent for approval and lets one that is still pending be taken
 * back. `requestList` does the reading and the heading, while the path, the look of a card and the
 * one action come from here. No `about` is passed, so the heading shows no count.
 */
import { actionButton } from '../../components/actions.ts';
import type { Place } from '../../components/page.ts';
import type { RecordCard } from '../../components/record-cards.ts';
import type { Register } from '../../components/register.ts';
import { badge } from '../../core/badge.ts';
import { ownText, say } from '../../core/phrases.ts';
import { confirmReviewedAction } from '../../services/owned-confirmation.ts';
import { type CorrectionRequest, textOf } from './correction-requests.ts';
import { requestList } from './request-list.ts';

/** Shows staff what became of the corrections that they sent for approval, and why one was rejected. */
export function ownRequestList(page: Place, section: HTMLElement): Register {
  const requests: Register = requestList(page, section, {
    path: '/correction-requests',
    head: 'Sent for approval',
    cardOf,
    actions: {
      async withdraw({ id, name }) {
        const isSure = await confirmReviewedAction(page.active, {
          title: 'Take this request back?',
          message: `${name}\n${say(WITHDRAWN)}`,
          confirmText: 'Take it back',
        });
        if (!isSure) return;
        // Reloads only after the server took the withdrawal. If the post fails, the error goes on
        // to whoever ran the action and the list stays as it was.
        await page.post(`/correction-requests/${encodeURIComponent(id)}/withdraw`, {});
        await requests.reload();
      },
    },
  });
  return requests;
}

const WITHDRAWN = 'Nobody decides about it any more, and nothing is posted. You can ask for the right one then.';

/**
 * Any status but `rejected` and `approved` reads as waiting, yet the button needs exactly
 * `pending`. A rejected request shows the reason for that instead of its effects.
 */
const cardOf = ({ title, details, goods, effects, reason, status, sent }: CorrectionRequest): RecordCard => ({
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
});
