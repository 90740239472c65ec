/*
 * Opens the dialogs in which a head of the chart is created, changed or deleted. A new head goes
 * through a held form, which posts the opening balance along with it. An existing head is read
 * from the server first and put back through a record dialog, whose extra button leads to the
 * deletion. Both dialogs share the markup of the fields and the reading of what was typed. After
 * success the caller's `changed` runs, so that the chart on the screen can follow.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { isUuid } from '../../../packages/shared/uuid.ts';
import { serveActions } from '../../components/actions.ts';
import { recordChoice } from '../../components/choices.ts';
import { wordOptions } from '../../components/filters.ts';
import type { Page } from '../../components/page.ts';
import { openRecordDialog } from '../../components/record-dialog.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { isAway, isOffline } from '../../core/state.ts';
import { WrongField } from '../../core/wrong-field.ts';
import { html, safeHtml } from '../../core.ts';
import { sameId } from '../../services/answers/answer-reading.ts';
import { amountMinor, financialDate, summaryCurrency } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { confirmReviewedAction } from '../../services/owned-confirmation.ts';
import { heldRecord, openHeldForm } from '../../services/reviews/held-form.ts';
import { CLS } from '../../shared/account-classes.ts';
import { REGROUPED } from '../../shared/fiscal-periods.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { type AccountRow, headName, headText, readAccountRow, TYPES } from './account-row.ts';

/**
 * `rows` feeds the choice of a parent. What `changed` returns is awaited after a deletion, so it
 * may be a promise.
 */
interface Around {
  /** The whole chart, from which the head above is chosen. */
  readonly rows: readonly AccountRow[];
  /** Reads the chart anew. */
  changed(): unknown;
}

const RECONNECT = 'This needs a connection. Connect, then save again.';
const UNCONFIRMED = 'It isn’t known whether this was saved. Look at the list';

/** Shows a head and lets the person change it; without one, a new head is opened with what it holds already. */
export async function accModal(page: Page, existing: AccountRow | null, around: Around): Promise<void> {
  // Asked before any dialog opens, so that nobody fills in a form that can't be sent. A connection
  // lost later is dealt with when the person saves.
  if (await isAway()) {
    page.toast(
      existing ? 'This needs a connection. Connect, then try again.' : 'Cannot create accounts in offline mode',
      'error',
    );
  } else if (existing) await openExisting(page, existing.id, around);
  else openNew(page, around);
}

/** Posts its opening balance too, so it is sent until somebody knows what became of it, and never as a second one. */
function openNew(page: Page, { rows, changed }: Around): void {
  openHeldForm(page.dialog(), heldRecord('account'), {
    title: 'New Account',
    fields: fieldsMarkup(rows) + openingFields(),
    texts: {
      send: 'Save',
      retry: 'Retry same account',
      offline: RECONNECT,
      held: 'It isn’t known whether this was saved. Tap Retry; don’t enter it again.',
      unconfirmed: UNCONFIRMED,
    },
    request(typed) {
      const date = String(typed.get('opening_balance_date'));
      // The text has to come back unchanged. A date that would have to be altered to be read is
      // refused at its own field and isn't posted.
      if (financialDate(date) !== date) throw new WrongField('opening_balance_date', 'Choose the date');
      const balance = String(typed.get('opening_balance')).trim();
      // The date is checked first, because the amount is read as of that date. This call only
      // checks: what is posted is the trimmed text, not the minor units.
      checkOpening(balance, date);
      return {
        path: '/accounts',
        body: { ...bodyOf(typed), opening_balance: balance, opening_balance_date: date },
      };
    },
    // An answer without a UUID as its `id` doesn't count as a saved head, even where the request
    // itself went through.
    accepts: (answer) => isRecord(answer) && isUuid(answer.id),
    saved: () => ({ notice: 'Account created', after: changed }),
  });
}

/**
 * Zero or more returns from inside the `try`. An amount that can't be read throws there and gets
 * the reader's own reason. A negative one throws nothing: it leaves the `try` and reaches the last
 * line, so its message isn't caught and wrapped again. With 0n the method returns; with -500n it
 * ends at the last `throw`.
 */
function checkOpening(balance: string, date: string): void {
  try {
    if (amountMinor(balance, summaryCurrency(), date) >= 0n) return;
  } catch (error) {
    throw new WrongField('opening_balance', reasonOf(error));
  }
  throw new WrongField('opening_balance', 'Write an amount of 0 or more');
}

/**
 * Takes nothing but the id from the row in the list, and reads the head anew. That fresh copy
 * fills the fields and is also what `save` compares with, so a stale list can't hide or feign a
 * change. If the reading fails, no form opens.
 */
async function openExisting(page: Page, id: string, { rows, changed }: Around): Promise<void> {
  const dialog = page.dialog();
  const path = `/accounts/${encodeURIComponent(id)}`;
  let account: AccountRow;
  try {
    account = readAccountRow(await dialog.get(path));
  } catch (error) {
    dialog.toast(['Account details unavailable: {reason}', { reason: say(reasonOf(error)) }], 'error');
    return;
  }
  const form = openRecordDialog(dialog, {
    isNew: false,
    title: 'Open Account',
    fields: fieldsMarkup(rows, account) + existingFields(account),
    submit: 'Save',
    bodyOf: (typed) => {
      // Thrown while the body is still being made, which is before `save` could send anything.
      if (isOffline()) throw new Error(RECONNECT);
      // A disabled list puts nothing into the form data, so `bodyOf` then has no `type` and the
      // one read from the server stands. An unlocked list overrides it, because the spread comes
      // later. An unticked box is missing from the form data too; hence `has`, which gives 1 or 0.
      return { type: account.type, ...bodyOf(typed), active: typed.has('active') ? 1 : 0 };
    },
    async save(body) {
      // Both sides write "none" as null: `bodyOf` turns an empty choice into null, and
      // `readAccountRow` does the same with an empty value. Otherwise '' against null would look
      // like a change.
      const isRegrouped =
        body.sub_classification !== account.sub_classification || body.parent_id !== account.parent_id;
      // The question is put only if the head occurs in closed books and its group or parent
      // changes; a new name alone passes without it. Declining throws before the request, so the
      // message is true.
      if (account.in_closed_books && isRegrouped && !(await confirmReviewedAction(dialog.active, REGROUPED)))
        throw new Error('Nothing was changed.');
      const answer = await dialog.put(path, body);
      // The answer has to name the very head that was sent. Any other answer leaves the outcome
      // open, and the person is told so.
      if (!isRecord(answer) || !sameId(answer.id, id)) throw new Error(UNCONFIRMED);
    },
    saved: 'Account updated',
    changed,
  });
  serveActions(page, form, { 'delete-head': () => deleteAccountHead(page, account, changed) });
}

/** Takes a head that nobody has used out of the chart, once the person has confirmed it. */
export async function deleteAccountHead(page: Page, account: AccountRow, changed: () => unknown): Promise<void> {
  const { id, code } = account;
  if (await isAway()) {
    page.toast('This needs a connection', 'error');
    return;
  }
  const isMeant = await confirmReviewedAction(page.active, {
    title: say(['Delete {account}?', { account: `${code} ${headName(account)}` }]),
    message: 'Only an account that nobody has used can be deleted.',
    confirmText: 'Delete',
    danger: true,
  });
  if (!isMeant) return;
  // If the request fails, the error leaves the method here: no success is shown and `changed`
  // isn't called.
  await page.del(`/accounts/${encodeURIComponent(id)}`);
  page.toast('Account deleted');
  await changed();
}

/** A list that is locked has no value. */
const bodyOf = (typed: FormData) => ({
  code: typed.get('code'),
  name: typed.get('name'),
  ...(typed.has('type') && { type: typed.get('type') }),
  parent_id: typed.get('parent_id') || null,
  sub_classification: typed.get('sub_classification') || null,
});

function fieldsMarkup(rows: readonly AccountRow[], account?: AccountRow): string {
  const { id, code = '', name = '', type = 'Asset', parent_id = null } = account ?? {};
  // `readonly`, unlike `disabled`, keeps the field in the form data, so a fixed code is still sent
  // with the rest.
  const isFixed = account !== undefined && (account.system || !account.can_edit_code);
  // A head can't be its own parent. For a new one `id` is undefined, so the whole chart stays on
  // offer.
  const above = rows.filter((row) => row.id !== id);
  return html`<div class="grid2">
      <label class="f">${inMarkup('Code *')}<input name="code" required maxlength="20" dir="ltr" placeholder="${say('e.g. 6150')}" value="${code}" ${safeHtml(isFixed ? 'readonly' : '')}></label>
      <label class="f">${inMarkup('Type *')}<select name="type" ${safeHtml(account && !account.can_edit_type ? 'disabled' : '')}>${wordOptions(TYPES, type)}</select></label>
    </div>
    <label class="f">${inMarkup('Name *')}<input name="name" required maxlength="200" dir="auto" value="${name}"></label>
    <label class="f">${inMarkup('Sub-classification')}<select name="sub_classification">${subOptions(account?.sub_classification ?? '')}</select></label>
    ${safeHtml(
      recordChoice('parent_id', 'Parent', above, {
        none: '— none —',
        saved: { id: parent_id },
        textOf: ({ code, name }) => headText({ code: String(code), name }),
      }),
    )}`;
}

/** Those of each type stand together. */
const subOptions = (chosen: string) => {
  const groups = Object.values(CLS).map(
    ({ label, sub }) => html`<optgroup label="${say(label)}">${wordOptions(sub, chosen)}</optgroup>`,
  );
  // A saved group that isn't among the known ones gets an option of its own. Without it the list
  // would fall back to the dash, and the next save would clear the group.
  const isOwn = chosen !== '' && !Object.values(CLS).some(({ sub }) => sub.includes(chosen));
  return safeHtml(html`<option value="">—</option>${isOwn ? wordOptions([chosen], chosen) : ''}` + groups.join(''));
};

const openingFields = () =>
  html`<div class="grid2">
    <label class="f">${inMarkup('Opening balance')}<input name="opening_balance" required inputmode="decimal" autocomplete="off" dir="ltr" value="0"></label>
    <label class="f">${inMarkup('Opening balance date')}<input type="date" name="opening_balance_date" required value="${fiscalToday()}"></label>
  </div>`;

function existingFields({ active, can_delete: canDelete }: AccountRow): string {
  const hint = canDelete ? 'Delete this account' : 'An account that is in use can’t be deleted';
  return html`<label class="check"><input type="checkbox" role="switch" name="active" ${safeHtml(active ? 'checked' : '')}>${inMarkup('Active')}</label>
    <p><button type="button" class="btn btn--danger" data-act="delete-head" data-close title="${say(hint)}" ${safeHtml(canDelete ? '' : 'disabled')}>${inMarkup('Delete')}</button></p>`;
}
