import { deviceBookOpened, isLargeBook } from '../../../shared/device-book.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { Shell } from '../context.ts';

const SHOWN_AFTER_MS = 50;
const LONGEST_FRAME_MS = 1_000;
const SHORT_SAVE_MS = 600;

const SEALED = 'PIN set. The books on this device are sealed.';
const NOT_SEALED = 'Your PIN is set, but the books aren’t saved with it yet. Try again.';

/** Sets the PIN and seals with it what this device keeps. `close` takes the form away. */
export async function setPin(shell: Shell, pin: string, close: () => void): Promise<void> {
  const wasKept = !shell.bookSessionOnly();
  const owner = businessOwner();
  await globalThis.ZarlenBookLock?.setPin(pin);
  // What lies on the device was readable until now. Where nothing was kept there, nobody has to wait for a large book.
  const isLarge = !wasKept && isLargeBook(shell.D);
  if (isLarge) {
    close();
    await shown(shell);
    if (!owner.holds()) return;
  }
  const sealed = sealBooks(shell);
  const isLong = isLarge || (!wasKept && (await isLongerThan(shell, SHORT_SAVE_MS, sealed)));
  if (!isLong) await sealed;
  if (!isLarge) close();
  shell.lockUI();
  if (!isLong) return shell.toast(SEALED);
  shell.notice('PIN set. Your books are being saved on this device. Keep this page open until it says so.');
  sealed.then(
    () => owner.holds() && shell.toast(SEALED),
    (error) => owner.holds() && shell.notice(reasonOf(error, NOT_SEALED)),
  );
}

/** Long work begins once the page shows what came before it, which takes a slow phone a while. Nobody sees a hidden page. */
async function shown({ platform: { timers } }: Shell): Promise<void> {
  await Promise.race([new Promise<void>((resolve) => timers.nextFrame(resolve)), timers.wait(LONGEST_FRAME_MS)]);
  await timers.wait(SHOWN_AFTER_MS);
}

async function sealBooks(shell: Shell): Promise<void> {
  const owner = businessOwner();
  const reached = shell.bookIsOpen() ? shell.pullCursor() : 0;
  const [, saved] = await Promise.all([
    deviceBookOpened().then(() => globalThis.ZarlenDB?.db?.rewriteNow()),
    shell.bookIsOpen() ? shell.persistNow() : true,
  ]);
  if (!saved) throw new Error(NOT_SEALED);
  // Writes down how far the download is. Until now only the open page knew, and the next start would have fetched all goods again.
  if (reached > 0 && owner.holds() && shell.pullCursor() === reached) shell.setPullCursor(reached);
}

const isLongerThan = ({ platform }: Shell, ms: number, work: Promise<void>) =>
  Promise.race([work.then(() => false), platform.timers.wait(ms).then(() => true)]);
