/*
 * Opens a window with the accounts or parties designated for one role, where each can be withdrawn
 * and another one added. Everything is loaded before the window is drawn, and the window works on
 * that one reading. Both changes go through `send`, which adds the revision that was read. After a
 * success the window closes and the caller's callback runs, so the next change begins with fresh
 * data.
 */
import { actionButton, rowAction } from '../../components/actions.ts';
import { choicesOf, recordChoice } from '../../components/choices.ts';
import type { Place } from '../../components/page.ts';
import { openRecordDialog } from '../../components/record-dialog.ts';
import { openRecordView } from '../../components/record-view.ts';
import { inMarkup, ownText, say } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import { refuse } from '../../services/answers/answer-reading.ts';
import { accountTitle } from '../../services/ledger/account-name.ts';
import { type Designation, readDesignations } from './checklist.ts';
import { revisionLine } from './note-card.ts';
import { keyOfWording } from './wording-key.ts';

const PATH = '/reports/statement-designations';

const ACCOUNTS =
  'A judgement the accountant records: only {type} accounts can be chosen. Every change is kept with its author.';
const PARTIES =
  'A judgement the accountant records: each related party and its relationship (20.1). Every change is kept with its author.';

/** Shows whose accounts or parties a schedule reads, and changes it. */
export async function openDesignations(page: Place, role: string, changed: () => unknown): Promise<void> {
  const dialog = page.dialog();
  const isParty = role === 'related_party';
  // The first result holds the roles and designations. The rest is one list for accounts or two
  // for parties, which are flattened into one further down.
  const [{ roles, designations }, ...lists] = await Promise.all([
    dialog.get(PATH).then(readDesignations),
    ...(isParty ? (['customers', 'suppliers'] as const) : (['accounts'] as const)).map((kind) =>
      choicesOf(dialog, kind),
    ),
  ]);
  // The server says which roles there are; one that it doesn't list is refused before a window
  // opens.
  const rule = roles.find((one) => one.role === role) ?? refuse('This schedule has nothing to choose.');
  const known = designations.filter((one) => one.role === role);
  const subjectOf = (one: Designation) => one.party_id ?? one.account_id;
  // `known` also holds the withdrawn ones. They aren't shown, but `send` needs their revision if
  // the same subject is designated again.
  const chosen = known.filter(({ designated }) => designated);
  // What can still be picked: every party, or only accounts of the role's type, without those
  // already chosen. When nothing is left, the main button is off.
  const open = lists
    .flat()
    .filter(({ id, type }) => (isParty || type === rule.account_type) && !chosen.some((one) => subjectOf(one) === id));
  const keyOf = keyOfWording();

  /** `expected_revision` is refused once somebody else has changed it. */
  const send = (subject: unknown, terms: object) => {
    // A subject without a record is sent with 0. One that was withdrawn at revision 2 is sent with
    // 2.
    const before = known.find((one) => subjectOf(one) === subject)?.revision ?? 0;
    const who = isParty ? { party_id: subject } : { account_id: subject };
    const body = { role, ...who, expected_revision: before, ...terms };
    // The same body tried again keeps its key, and a changed body gets a new one.
    return dialog.postOnce(PATH, body, keyOf(body));
  };

  const { close } = openRecordView(dialog, {
    title: rule.label,
    draw(body) {
      // Only the sentence for accounts uses this word; parties have a sentence of their own.
      const type = rule.account_type === 'Expense' ? 'expense' : 'liability';
      const rows = chosen.map(
        (one) => html`<section data-record="${subjectOf(one)}"><b>${ownText(one.name)}</b>
          ${safeHtml(one.relationship && html`— ${ownText(one.relationship)}`)}
          <p class="muted">${revisionLine(one)}</p>${safeHtml(rowAction('withdraw', 'Withdraw'))}</section>`,
      );
      const none = html`<p>${inMarkup('Nothing is designated yet.')}</p>`;
      body.innerHTML = html`<p class="muted">${inMarkup(isParty ? PARTIES : [ACCOUNTS, { type: say(type) }])}</p>
        ${safeHtml(rows.join('') || none)}`;
    },
    buttons: actionButton('designate', 'Designate', { icon: 'plus', isMain: true, isOff: open.length === 0 }),
    actions: {
      async withdraw(id) {
        // If the post fails, the error skips `done`, and the window stays open with its rows.
        await send(id, { designated: false });
        done();
      },
      designate() {
        openRecordDialog(dialog.dialog(), {
          isNew: true,
          title: rule.label,
          fields:
            recordChoice('subject', isParty ? 'Party' : 'Account', open, {
              none: isParty ? 'Choose a party' : 'Choose an account',
              isRequired: true,
              ...(!isParty && { textOf: accountTitle }),
            }) +
            (isParty
              ? html`<label class="f">${inMarkup('Relationship')}<input name="relationship" maxlength="500" dir="auto" required></label>`
              : ''),
          submit: 'Designate',
          // Not yet the body that is posted: `send` files the subject under party_id or account_id
          // and adds role and revision. The account form has no relationship field, so that value
          // is null there and is left out in save.
          bodyOf: (typed) => ({ subject: typed.get('subject'), relationship: typed.get('relationship') }),
          save: ({ subject, relationship }) =>
            send(subject, { designated: true, ...(isParty && { relationship: String(relationship) }) }),
          saved: 'Saved',
          changed: done,
        });
      },
    },
  });

  // A function declaration, so the handlers above can name it; `close` has been set by the time
  // one of them runs.
  function done(): void {
    close();
    changed();
  }
}
