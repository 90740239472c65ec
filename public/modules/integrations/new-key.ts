/*
 * Lets a person issue a read-only service key in a dialog and shows the resulting key once. The
 * server's catalogue of scopes is fetched and checked first, and the form is built from it. On
 * submit the typed values become one request, the form is locked, and the answer is compared with
 * that request before its key is accepted. The key then replaces the form's content and lives in
 * an input until the dialog closes. One flag, set just before sending, both blocks a second
 * request and tells the closing dialog that the list must be refreshed.
 */
import type { Dialog, Page } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { personsPlace } from '../../core/persons-place.ts';
import { inMarkup, type Phrase, tell } from '../../core/phrases.ts';
import { html, icons, isAway, isOffline, safeHtml } from '../../core.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import { fieldsOf, isList, refuse } from '../../services/answers/answer-reading.ts';
import { integrationTime } from '../../services/integration-management-contract.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { isServiceKey, KEY_DAYS, type ToldKeyDays } from '../../shared/service-key.ts';
import { SCOPES, scopeMarkup } from './markup.ts';

/**
 * The body of the request, and later the yardstick for the answer: readKey compares each of these
 * fields with what comes back.
 */
interface AskedKey {
  readonly id: string;
  readonly name: string;
  readonly scopes: readonly string[];
  readonly expires_at: string;
}

const MINUTE_MS = 60_000;
/**
 * Four ticked scopes pass readForm and five are refused. The form itself doesn't limit the ticks.
 */
const MOST_SCOPES = 4;

/** Issues a key. Each dialog sends once: whether a key came of it is to be seen in the list, never tried again. */
export async function openNewKey(page: Page, changed: () => unknown): Promise<void> {
  // Asked before a dialog exists. The connection can still drop while the form is being filled in,
  // so readForm asks again at submit.
  if (await isAway()) refuse('Reconnect before issuing service access.');
  const dialog = page.dialog();
  const offered = readCatalogue(await dialog.get('/integrations/credential-scopes'));
  // The length is checked apart because every() is true for an empty list. One scope that SCOPES
  // doesn't hold stops the whole form, so nobody is offered a permission this client can't
  // describe.
  if (offered.length === 0 || !offered.every((scope) => SCOPES.has(scope))) {
    refuse('Service access permissions require an updated client.');
  }
  let isSent = false;
  const { el } = dialog.open(formMarkup(offered), {
    // Runs on cancel as well as after success. The field is there only once showKey has drawn it,
    // hence the check. The list is refreshed whenever a request went out, even one that failed,
    // because the server may have made the key before the answer was lost.
    onClose() {
      const field = el.querySelector<HTMLInputElement>('[data-key]');
      if (field) field.value = '';
      field?.remove();
      if (isSent) changed();
    },
  });
  const form = part<HTMLFormElement>(el, 'form');
  const status = part(form, '[data-status]');

  form.addEventListener('submit', async (event) => {
    event.preventDefault();
    // Stays true after a failure too, so neither a double click nor Enter can issue a second key
    // from the same dialog.
    if (isSent) return;
    let asked: AskedKey;
    try {
      // Must come before the controls are disabled: FormData leaves out disabled controls, so a
      // later reading would find no name and no scopes. An error here leaves isSent false, and the
      // person can correct the form and submit again.
      asked = readForm(new FormData(form), offered);
    } catch (error) {
      return alarm(status, [reasonOf(error)]);
    }
    isSent = true;
    // The close button stays usable, since closing is the one way on when the outcome is unknown.
    for (const control of form.querySelectorAll<HTMLInputElement>('input, button:not([data-close])')) {
      control.disabled = true;
    }
    inform(status, 'Creating reviewed service access…');
    try {
      const key = readKey(await dialog.post('/integrations/credentials', asked), asked);
      form.reset();
      globalThis.ZarlenDismissal?.markClean(el);
      showKey(dialog, form, key);
    } catch (error) {
      // A mismatch found by readKey ends here just like a lost connection: in both cases a key may
      // exist. The controls aren't enabled again.
      if (dialog.active()) alarm(status, [IN_DOUBT, reasonOf(error)]);
    }
  });
  form.querySelector<HTMLElement>('input')?.focus();
}

const IN_DOUBT =
  'Creation not confirmed. Check the credential list and revoke this identity if it exists before creating a replacement.';

/** The key is in this field alone, and goes with it. */
function showKey(dialog: Dialog, form: HTMLFormElement, key: string): void {
  // Only the content of the form is replaced, so its submit listener remains. Both new buttons are
  // of type button and therefore don't set it off. The old status line is gone with the old
  // content, which is why it is looked up anew below.
  form.innerHTML = html`<h2>${safeHtml(icons.key)} ${inMarkup('New service key')}</h2>
    <p>${inMarkup('Copy this key now to your approved secret binding. It is shown only in this creation view and is cleared when you close. It cannot be retrieved later.')}</p>
    <input type="password" readonly autocomplete="off" dir="ltr" aria-label="New service key" data-key data-no-voice data-no-draft>
    <p role="status" data-status></p>
    <div class="dialog__actions">
      <button type="button" class="btn" data-copy>${inMarkup('Copy new key')}</button>
      <button type="button" class="btn btn--primary" data-close>${inMarkup('Close and clear key')}</button>
    </div>`;
  const field = part<HTMLInputElement>(form, '[data-key]');
  const copy = part<HTMLButtonElement>(form, '[data-copy]');
  const status = part(form, '[data-status]');
  // Set as a property, so the key is never part of the markup string.
  field.value = key;
  copy.addEventListener('click', async () => {
    if (!dialog.active() || !field.value) return;
    // Taken before the button is disabled, as a disabled button can lose the focus.
    const place = personsPlace();
    copy.disabled = true;
    const said = await copyKey(field.value);
    // The dialog may have been closed while the clipboard was being written; nothing is left to
    // update then.
    if (!dialog.active()) return;
    copy.disabled = false;
    place.leadTo(copy);
    inform(status, said);
  });
  copy.focus();
}

async function copyKey(key: string): Promise<string> {
  // Browsers leave the clipboard undefined outside secure contexts, so its absence gets an answer
  // of its own instead of an exception.
  const { clipboard } = globalThis.navigator;
  if (!clipboard) return 'Clipboard unavailable. Select the key field and copy securely.';
  try {
    await clipboard.writeText(key);
    return 'Key copied. Store it in the approved secret binding before closing.';
  } catch (error) {
    return reasonOf(error);
  }
}

function inform(status: HTMLElement, phrase: Phrase): void {
  // Sets role and class together, as alarm does, so each fully undoes the other on the same
  // element.
  status.setAttribute('role', 'status');
  status.className = '';
  tell(status, phrase);
}

function alarm(status: HTMLElement, phrases: readonly Phrase[]): void {
  status.setAttribute('role', 'alert');
  status.className = 'report-error';
  tell(status, ...phrases);
}

function readCatalogue(answer: unknown): string[] {
  const { read_only, maximum_lifetime_days: days, scopes } = fieldsOf(answer);
  const isPath = (path: unknown) => typeof path === 'string' && path.startsWith('/');
  // Accepts an object such as {"some.scope": ["/path"]}: the names are the scopes, the values
  // lists of paths beginning with a slash. The lifetime must equal KEY_DAYS, or the limit told in
  // the form would differ from the server's.
  const isWhole =
    read_only === true &&
    days === KEY_DAYS &&
    scopes instanceof Object &&
    !isList(scopes) &&
    Object.values(scopes).every((paths) => isList(paths) && paths.every(isPath));
  return isWhole ? Object.keys(scopes) : refuse('Service access permissions are unavailable');
}

function readForm(typed: FormData, offered: readonly string[]): AskedKey {
  if (isOffline()) refuse('Reconnect before creating the reviewed key.');
  const name = String(typed.get('name') ?? '').trim();
  const scopes = typed.getAll('scope').map(String);
  // Counted after trimming, so a name of spaces has length 0 and is refused, while 100 characters
  // still pass.
  const isNamed = name.length > 0 && name.length <= 100;
  if (!isNamed || scopes.length === 0 || scopes.length > MOST_SCOPES || !scopes.every((one) => offered.includes(one))) {
    refuse('Enter a name and select explicit read permissions.');
  }
  const { clock, random } = browserPlatform();
  const text = String(typed.get('expiry') ?? '');
  // A date and time without an offset is read as local time. On a night when clocks jump from
  // 02:00 to 03:00, a typed 02:30 becomes 03:30 and no longer matches its text. Empty or
  // unreadable text gives an invalid date, whose localText is made of NaN; it is refused as well,
  // before toISOString could throw.
  const expiry = new Date(text);
  // In milliseconds. Exactly 60,000 is refused, whereas a wait of exactly KEY_DAYS is allowed: for
  // 90 days that is 90 × 1440 × 60,000 = 7,776,000,000.
  const wait = expiry.getTime() - clock.now();
  // A time that the clocks leave out, or one with seconds, reads otherwise than it was typed.
  if (localText(expiry) !== text || wait <= MINUTE_MS || wait > KEY_DAYS * 1440 * MINUTE_MS) {
    refuse('Choose a real local expiry more than one minute ahead and within 90 days.' satisfies ToldKeyDays);
  }
  // The id is made here, not by the server, so the answer can be matched to this very request.
  return { id: random.uuid(), name, scopes, expires_at: expiry.toISOString() };
}

function localText(at: Date): string {
  // Months count from zero, hence the added one. 5 March 2031 at 9:07 gives 2031-03-05T09:07, the
  // form in which a datetime-local input holds its value.
  const two = (number: number) => String(number).padStart(2, '0');
  const day = [at.getFullYear(), two(at.getMonth() + 1), two(at.getDate())].join('-');
  return `${day}T${two(at.getHours())}:${two(at.getMinutes())}`;
}

/** The key, if the answer repeats all that was asked for. */
function readKey(answer: unknown, asked: AskedKey): string {
  // The scopes may come back in another order. Equal length and every asked scope present are
  // enough, since each scope has one checkbox and so can't be asked for twice.
  const { id, name, scopes, expires_at, token } = fieldsOf(answer);
  const isSame =
    id === asked.id &&
    name === asked.name &&
    integrationTime(expires_at) === asked.expires_at &&
    isList(scopes) &&
    scopes.length === asked.scopes.length &&
    asked.scopes.every((scope) => scopes.includes(scope));
  return isSame && isServiceKey(token, asked.id) ? token : refuse('Issued service key was not confirmed.');
}

/**
 * With novalidate the browser doesn't enforce required or step, so readForm has to make those
 * checks itself.
 */
const formMarkup = (offered: readonly string[]) =>
  html`<form class="dialog" autocomplete="off" novalidate data-no-draft>
    <div class="dialog__head">
      <h2>${inMarkup('Create read-only service key')}</h2>
      <button type="button" class="btn btn--ghost" data-close>${inMarkup('Cancel')}</button>
    </div>
    <label class="f"><span>${inMarkup('Name')} *</span><input name="name" maxlength="100" required dir="auto"></label>
    <fieldset><legend>${inMarkup('Allow these reads')} *</legend>
      ${safeHtml(
        offered
          .map(
            (scope) =>
              html`<label class="check"><input type="checkbox" name="scope" value="${scope}"><span>${scopeMarkup(scope)}</span></label>`,
          )
          .join(''),
      )}
    </fieldset>
    <label class="f"><span>${inMarkup('Expiry (local time)')} *</span><input type="datetime-local" name="expiry" step="60" required></label>
    <p class="muted">${inMarkup('Expires within 90 days. Access is limited to this business, these read scopes and the issuing user’s role. Keys cannot post financial transactions.' satisfies ToldKeyDays)}</p>
    <p role="status" data-status></p>
    <div class="dialog__actions">
      <button type="submit" class="btn btn--primary">${inMarkup('Create reviewed key')}</button>
    </div>
  </form>`;
