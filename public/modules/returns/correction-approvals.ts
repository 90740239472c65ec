import { rowAction, rowActions, serveActions } from '../../components/actions.ts';
import type { Place } from '../../components/page.ts';
import { recordCards } from '../../components/record-cards.ts';
import { setHidden } from '../../core/attributes.ts';
import { badge } from '../../core/badge.ts';
import type { TrustedMarkup } from '../../core/markup.ts';
import { inMarkup, ownText, say } from '../../core/phrases.ts';
import { reasonPrompt } from '../../core/questions.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { confirmReviewedAction } from '../../services/owned-confirmation.ts';
import { summaryOf } from '../../services/reviews/pending-submissions-summary.ts';
import { fieldsOf, isList } from '../../services/values/answer-reading.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { leads } from '../../shared/roles.ts';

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

  async function load(): Promise<void> {
    if (!page.active()) return;
    try {
      const { items } = fieldsOf(await page.get('/correction-approvals'));
      const rows = isList(items) ? items.map(readRequest) : [];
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
  const deciding = (decide: (path: string) => Promise<boolean>) => async (id: string) => {
    try {
      if (await decide(`/correction-approvals/${encodeURIComponent(id)}`)) await onDecided();
    } finally {
      await load();
      if (document.activeElement === document.body) section.querySelector('button')?.focus({ preventScroll: true });
    }
  };

  serveActions(page, section, {
    approve: deciding(async (path) => {
      const isSure = await confirmReviewedAction(page.active, {
        title: 'Approve and post this?',
        message: 'This posts the original request exactly as it was sent.',
        confirmText: 'Approve',
      });
      if (!isSure) return false;
      await page.post(`${path}/approve`, {});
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

const ABOUT = 'Returns and reversals from cashiers and other staff. Nothing below has changed the books yet.';

const heading = (count?: number) =>
  html`<h2>${inMarkup('Waiting for approval')} ${count === undefined ? '' : badge(fmt.num(count), 'warn')}</h2>`;

const requests = recordCards<Request>((request) => {
  const { name, role, reason, status, refusal, isOwn } = request;
  const lines = [
    [name, inMarkup(role), reason],
    status === 'releasing' ? [inMarkup('Posting started; approve again to confirm it.')] : [],
    refusal ? [safeHtml(html`${inMarkup('Last attempt refused: ')}${ownText(refusal)}`)] : [],
    isOwn ? [inMarkup('Your request — another approver decides')] : [],
  ];
  const buttons = [rowAction('approve', 'Approve'), ...(status === 'pending' ? [rowAction('reject', 'Reject')] : [])];
  return {
    title: summaryMarkup(request),
    lines: lines.filter(({ length }) => length > 0),
    buttons: isOwn ? '' : html`${rowActions(...buttons)}`,
  };
});

/** What is asked for, on which document, and when, on the clock of whoever reads it. */
function summaryMarkup({ path, body, created, reference }: Request): TrustedMarkup {
  const [what = [], ...details] = summaryOf({ path, body, created });
  const parts = [what, reference ? [{ text: reference, isWord: false }] : [], ...details];
  const texts = parts.map((part) =>
    part.map(({ text, isWord }) => html`${isWord ? inMarkup(text) : ownText(text)}`).join(' '),
  );
  return safeHtml(texts.filter(Boolean).join(' · '));
}

type Request = ReturnType<typeof readRequest>;

function readRequest(row: unknown) {
  const request = fieldsOf(row);
  const { currency, total, created_at: at } = request;
  const body = fieldsOf(request.body);
  const textOf = (value: unknown) => String(value ?? '');
  const role = textOf(request.requested_role);
  return {
    id: textOf(request.id),
    path: textOf(request.path),
    body: { currency, total, ...body },
    created: at ? `${fmt.date(at)} ${fmt.time(at)}` : undefined,
    reference: textOf(request.reference),
    name: textOf(request.requested_by_name) || role,
    role,
    reason: textOf(body.reason),
    status: request.status,
    refusal: textOf(request.last_error),
    isOwn: request.own === true,
  };
}
