import { anyPlace, type Place } from '../../../components/page.ts';
import { openRecordDialog } from '../../../components/record-dialog.ts';
import { inMarkup, say } from '../../../core/phrases.ts';
import { html, safeHtml } from '../../../core.ts';
import { ENCRYPTED_BACKUP, openBackup, sealBackup } from '../../../services/files/encrypted-backup.ts';
import { isLongPassphrase, PASSPHRASE_TOO_SHORT } from '../../../shared/passphrase.ts';
import { reasonOf } from '../../../shared/reason-of.ts';

/** Backups under a password, which never leaves the device. */

/** Such a file begins with what it is. */
const HEAD = 400;

export const isSealed = async (file: Blob): Promise<boolean> =>
  (await file.slice(0, HEAD).text()).includes(`"${ENCRYPTED_BACKUP}"`);

/** Asks for the password until the file opens. Undefined when the person gives up. */
export async function openSealed(file: Blob, place: Place = anyPlace()): Promise<Blob | undefined> {
  const dialog = place.dialog();
  let content: Blob | undefined;
  openRecordDialog(dialog, {
    isNew: false,
    icon: 'unlock',
    title: 'Bring Back This Backup',
    fields: html`<p>${inMarkup('This backup has a password. Enter the one that was chosen when it was saved.')}</p>
      ${passwordField('password', 'Password of the backup', 'Password', 'current-password')}`,
    submit: 'Bring Back',
    ends: { leave: 'Cancel' },
    bodyOf: (typed) => String(typed.get('password')),
    async save(password) {
      content = await openBackup(file, password);
    },
  });
  return new Promise((resolve) => {
    dialog.signal.addEventListener('abort', () => resolve(content));
  });
}

interface SealedExport {
  /** Reads what is to be sealed. */
  read(): Promise<Blob>;
  /** Hands the file to the person. */
  deliver(file: Blob): Promise<unknown>;
}

/** Asks for a new password, and hands over the backup under it. */
export function exportSealed(place: Place, { read, deliver }: SealedExport): void {
  openRecordDialog(place.dialog(), {
    isNew: false,
    icon: 'lock',
    title: 'Backup with a Password',
    fields: html`<p>${inMarkup('Choose a password for this backup. Without it nobody can open the file, not even you: write it down.')}</p>
      ${passwordField('password', 'Password for the backup', 'Password', 'new-password')}
      ${passwordField('again', 'Password again', 'Password again', 'new-password')}
      <p class="muted">${inMarkup(PASSPHRASE_TOO_SHORT)}</p>`,
    submit: 'Download Backup',
    working: 'Encrypting...',
    bodyOf(typed) {
      const password = String(typed.get('password'));
      if (password !== typed.get('again')) throw new Error('Passwords do not match');
      // Whoever finds the file may try as many as they like.
      if (!isLongPassphrase(password)) throw new Error(PASSPHRASE_TOO_SHORT);
      return password;
    },
    async save(password) {
      try {
        await deliver(await sealBackup(await read(), password));
      } catch (error) {
        throw new Error(say(['The backup could not be made: {reason}', { reason: reasonOf(error) }]), { cause: error });
      }
    },
  });
}

const passwordField = (name: string, label: string, hint: string, kind: 'new-password' | 'current-password') =>
  safeHtml(
    html`<label class="f">${inMarkup(label)}<input name="${name}" type="password" required autocomplete="${kind}" placeholder="${say(hint)}"></label>`,
  );
