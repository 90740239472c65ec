import { busy } from '../../../core/busy-button.ts';
import { element } from '../../../core/element.ts';
import { say, tell } from '../../../core/phrases.ts';
import { confirm } from '../../../core/questions.ts';
import { BOOK_DAMAGED } from '../../../local/image-store.ts';
import { MAY_BE_BACK } from '../../../services/api/until-answered.ts';
import { discardDeviceBook } from '../../../services/book/device-copy.ts';
import { OPENED_TOO_LATE } from '../../../shared/device-book.ts';
import { listen } from '../../../shared/events.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import { codeOf, reasonOf } from '../../../shared/reason-of.ts';
import type { Shell } from '../context.ts';
import { KEY_LOST } from './unread-book.ts';

/**
 * Says above every page that the device's book did not open, for as long as it stays closed: without it nothing can be sold,
 * and nobody knows what waits. Mostly it is open in another tab, or the line was lost while the page still loaded what opens it:
 * coming back to this tab is reason enough to try again, and so is a server that answers again.
 */
export function tellBookTrouble(shell: Shell): void {
  const { $, platform } = shell;
  const { page } = platform;
  const reason = element('p', {});
  const retry = element('button', { type: 'button', class: 'btn', 'data-i18n': 'Retry' }, 'Retry');
  const title = element('b', { 'data-i18n': 'The books cannot be opened' }, 'The books cannot be opened');
  const note = element('section', { class: 'note warn book-trouble', role: 'alert' }, title, reason, retry);

  /** What kept one of the two books closed did the same to the other. */
  async function openBoth(open: () => Promise<unknown>): Promise<void> {
    // Somebody may just be asked whether to give this copy up.
    if (retry.disabled) return;
    const done = busy(retry);
    await open();
    const identity = globalThis.ZarlenTenantSession?.context();
    // The gate before a closed book has a Retry of its own.
    if (identity && !shell.bookIsOpen() && !$('#pinSheet.on')) await shell.openBook(identity);
    done();
  }

  const replace = () =>
    replaceDeviceBook(shell, (isKeyLost) =>
      confirm({
        title: say('This copy of the books cannot be opened'),
        message: say(isKeyLost ? KEY_LOST : DAMAGED),
        confirmText: say('Discard this copy and download again'),
        danger: !isKeyLost,
      }),
    );

  retry.addEventListener('click', () => void openBoth(replace));
  listen(page, 'zarlen:book-error', () => {
    const why = globalThis.__ZARLEN_CANONICAL_BOOT__?.reason ?? '';
    // The book of a business that has gone meanwhile is nobody's trouble.
    if (!globalThis.ZarlenTenantSession?.context() || why === OPENED_TOO_LATE) return;
    if (reason.textContent !== why) tell(reason, why);
    if (!note.isConnected) $('#main')?.prepend(note);
  });
  const tryAgain = () => {
    if (note.isConnected && page.document.visibilityState === 'visible') {
      void openBoth(async () => globalThis.__zarlenBootCanonicalDatabase?.());
    }
  };
  for (const event of MAY_BE_BACK) listen(page, event, tryAgain);
  for (const event of ['zarlen:book-ready', 'zarlen:tenant-reset'] as const) listen(page, event, () => note.remove());
}

const DAMAGED =
  'The books on this device are damaged. What was uploaded is safe on the server. Delete this copy, and the books are downloaded again; what was never uploaded from this device is lost.';

/** Nothing opens these any more. */
const KEY_IS_LOST = ['BOOK_LOCKED', 'BOOK_UNREADABLE', 'BOOK_KEY_MISSING'];
/** These may have been read wrongly, so only a person gives them up, after a second try. */
const IS_DAMAGED = [BOOK_DAMAGED, 'BOOK_FILE_UNREADABLE'];

/**
 * Opens the device book, and starts it anew from the server when its key is gone, or when a person gives up one that is
 * damaged. One that fails for any other reason may open tomorrow, with work that is nowhere else.
 */
export async function replaceDeviceBook(
  { bookLocked, platform, toast }: Pick<Shell, 'bookLocked' | 'platform' | 'toast'>,
  isAgreed: (isKeyLost: boolean) => Promise<boolean> = async (isKeyLost) => isKeyLost,
): Promise<void> {
  const { __zarlenBootCanonicalDatabase: open, ZarlenTenantSession: session, ZarlenUploader: uploader } = globalThis;
  const identity = session?.context();
  if (!open || !identity || (await open()) || bookLocked()) return;
  const owner = businessOwner();
  if (!platform.network.online() || !(await uploader?.isRecognised())) return;
  const problem = String(await globalThis.ZarlenDB?.boot().then(() => null, codeOf));
  const isKeyLost = KEY_IS_LOST.includes(problem);
  if (!isKeyLost && !IS_DAMAGED.includes(problem)) return;
  if (!owner.holds() || !(await isAgreed(isKeyLost)) || !owner.holds() || bookLocked()) return;
  try {
    await discardDeviceBook(platform, identity);
    await open();
  } catch (error) {
    toast(reasonOf(error, 'The books could not be deleted from this device. Try again.'));
  }
}
