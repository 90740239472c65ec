/*
 * Asks for a reason and revokes one service key through a record dialog. The dialog gets its body
 * from bodyOf and passes it to save, which posts it and checks the answer. A failed attempt can be
 * repeated from the same dialog, with the reason first accepted.
 */
import type { Page } from '../../components/page.ts';
import { openRecordDialog } from '../../components/record-dialog.ts';
import { part } from '../../core/part.ts';
import { inMarkup, tell } from '../../core/phrases.ts';
import { html, isOffline } from '../../core.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import { fieldsOf, refuse } from '../../services/answers/answer-reading.ts';
import { integrationTime } from '../../services/integration-management-contract.ts';
import { type SaysExplanation, SHORTEST_EXPLANATION } from '../../shared/written-reasons.ts';

const WRONG_REASON = 'Give a reason of 10 to 500 characters.' satisfies SaysExplanation;

/** Ends a key. Once the reason has been sent it stays as it is, whatever became of the answer. */
export function openRevocation(page: Page, id: string, revoked: () => unknown): void {
  const dialog = page.dialog();
  // Empty until a reason has passed the check; from then on each attempt sends this same object.
  let held: { readonly reason: string } | undefined;
  const form = openRecordDialog(dialog, {
    isNew: false,
    icon: 'key',
    title: 'Revoke service access?',
    fields: html`<p>${inMarkup('This credential will stop authorizing API reads. The secret cannot be retrieved or reactivated; a replacement needs a newly issued credential.')}</p>
      <label class="f"><span>${inMarkup('Reason *')}</span><textarea name="reason" rows="3" minlength="${SHORTEST_EXPLANATION}" maxlength="500" required dir="auto"></textarea></label>`,
    submit: 'Revoke access',
    working: 'Revoking reviewed access…',
    ends: { leave: 'Cancel' },
    bodyOf(typed) {
      if (isOffline()) refuse('Reconnect before revoking access.');
      const reason = String(typed.get('reason') ?? '').trim();
      // The length counts after trimming and is checked for the first attempt only, because a
      // retry ignores what the field holds.
      if (!held && (reason.length < SHORTEST_EXPLANATION || reason.length > 500)) refuse(WRONG_REASON);
      held ??= { reason };
      return held;
    },
    async save(body) {
      // Read-only rather than disabled, as a disabled field would be missing from the form data.
      part<HTMLTextAreaElement>(form, 'textarea').readOnly = true;
      try {
        const answer = fieldsOf(await dialog.post(`/integrations/credentials/${encodeURIComponent(id)}/revoke`, body));
        // An answer about another credential counts as a failure and goes through the catch below.
        if (answer.id !== id) refuse('Revocation was not confirmed');
        // The result is dropped; a time that makes this throw leaves the revocation unconfirmed.
        integrationTime(answer.revoked_at);
      } catch (error) {
        // The button gets its own words back once this has been said.
        browserPlatform().timers.after(0, () =>
          tell(form.querySelector('[type="submit"]'), 'Retry reviewed revocation'),
        );
        // Thrown on so that the dialog learns of the failure and doesn't treat the key as revoked.
        throw error;
      }
    },
    changed: revoked,
  });
}
