/*
 * Locks the books on request or after a time without input, and tells the person how they are
 * protected. Input only notes the time in `lastActivity`; the one pending timer isn't moved by
 * each tap, but works out in `checkIdle` what is left when it fires. Both ways of locking end in
 * `lockBooksNow`, which saves first and leaves the books open if that fails. The state of the lock
 * itself is asked anew each time and not kept here.
 */
import { type Phrase, tell } from '../../../core/phrases.ts';
import { INACTIVE_MINUTES } from '../../../services/session/inactivity.ts';
import { listen } from '../../../shared/events.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import { fullBookAllowed } from '../../../shared/roles.ts';
import type { Shell } from '../context.ts';
import { formControls } from '../form-controls.ts';
import { showOnDashboard } from '../frame/dashboard-note.ts';

/** Locking the books, by hand and after idle time, and what the person is told of the lock. */
export interface BookLockFunctions {
  bookLocked(): boolean;
  lockUI(): void;
  /** Saves both books, locks and reloads; true when it locked. */
  lockBooksNow(): Promise<boolean>;
  lockAppFromMore(): void;
  /** Nothing of the books may be kept in this browser beyond the open page. */
  bookSessionOnly(): boolean;
  /** A toast that stays longer. */
  notice(phrase: Phrase): void;
  offerBookPin(): void;
}

const BOOK_IDLE_MS = INACTIVE_MINUTES * 60_000;
/** After a lock that failed: nobody may be at the device. */
const LOCK_AGAIN_MS = 60_000;
const NOTICE_MS = 6_000;
const PIN_OFFER = 'bookPinOffer';

/**
 * `session` is no mode of the lock: `lockUI` picks it in place of `none` when nothing may be kept
 * in this browser.
 */
const STANDING = {
  pin: 'A PIN is needed to open the books on this device.',
  device: 'Locked by this phone. Set a PIN to be asked for it each time.',
  session:
    'Your books are here only while this browser is open. Set a PIN, and they stay here, locked, also without a connection.',
  none: 'Not locked. Whoever uses this browser can read your books. Set a PIN to lock them.',
};

/**
 * Shown by `notice` and taken back by `shell.withdraw`, which is given this same phrase.
 */
const OFFLINE_WITHOUT_PIN =
  'You are offline and have no PIN: keep this page open until what you enter is uploaded. With a PIN it stays on this device; set one under Sync & Backup, Book lock.';

export function installBookLocking(shell: Shell): BookLockFunctions {
  const { $, platform } = shell;
  const { clock, page, timers } = platform;
  const { onTap } = formControls(shell);
  // Keeps a second lock from starting while the first still waits for its save.
  let isLocking = false;
  let wasOffered = false;
  let lastActivity = clock.now();
  // Cancels the pending idle check; undefined means that none is pending, which `noteActivity` and
  // `lockIdle` rely on.
  let stopTimer: (() => void) | undefined;

  // Looked up at each call, so the lock may appear after this has been installed.
  const lock = () => globalThis.ZarlenBookLock;
  const business = () => globalThis.ZarlenTenantSession?.context();
  const bookLocked = () => lock()?.locked() ?? false;
  const isOpenWithPin = () => lock()?.status().mode === 'pin' && !bookLocked();
  // Compared with false on purpose: without a lock the result is undefined, which doesn't count as
  // session only.
  const bookSessionOnly = () => lock()?.persistAllowed() === false;
  const notice = (phrase: Phrase) => shell.toast(phrase, NOTICE_MS);

  function lockUI(): void {
    const mode = lock()?.status().mode ?? 'none';
    tell($('#lockStat'), STANDING[mode === 'none' && bookSessionOnly() ? 'session' : mode]);
    const set = $<HTMLButtonElement>('#lockSet');
    tell(set, mode === 'pin' ? 'Change PIN' : 'Set a PIN for this device');
    if (set) set.disabled = !lock() || !business();
    $('#lockNow')?.classList.toggle('hide', !isOpenWithPin());
    // The offer has lost its point once the books may be kept.
    if (!bookSessionOnly()) $(`#${PIN_OFFER}`)?.remove();
  }

  // False without a message when a lock is under way or there is nothing open to lock; a failed
  // save or lock shows a toast.
  async function lockBooksNow(): Promise<boolean> {
    if (isLocking || !isOpenWithPin()) return false;
    isLocking = true;
    try {
      if (!(await shell.saveBooks()))
        throw new Error('The books could not be saved, so they were left open. Try again.');
      // Only after the save has succeeded, since the reload below discards what is in memory
      // alone.
      lock()?.lock();
      // Drops what the page still holds of the book.
      globalThis.location.reload();
      return true;
    } catch (error) {
      shell.toast(reasonOf(error, 'Could not lock the books'));
      return false;
    } finally {
      isLocking = false;
    }
  }

  // Safe to call at any time, as it replaces the pending timer. Were the idle time 15 minutes and
  // the last input 10 minutes ago, it would wait another 5; with nothing left it locks.
  function checkIdle(): void {
    stopTimer?.();
    stopTimer = undefined;
    if (!isOpenWithPin()) return;
    const left = BOOK_IDLE_MS - (clock.now() - lastActivity);
    if (left > 0) stopTimer = timers.after(left, checkIdle);
    else void lockIdle();
  }

  async function lockIdle(): Promise<void> {
    if (await lockBooksNow()) return;
    // Input during the save may already have started a timer, and that one is kept.
    stopTimer ??= timers.after(LOCK_AGAIN_MS, checkIdle);
  }

  function noteActivity(): void {
    // The device may have slept through its own timer.
    if (clock.now() - lastActivity >= BOOK_IDLE_MS) checkIdle();
    // Set only after the check above: otherwise the first tap after a long sleep would count as
    // activity and keep the books open.
    lastActivity = clock.now();
    if (!stopTimer) checkIdle();
  }

  onTap('#lockSet', () => {
    if (lock() && business()) shell.showPinGate(bookLocked() ? 'unlock' : 'set');
  });
  onTap('#lockNow', async (button) => {
    button.disabled = true;
    // After a successful lock the button stays disabled, as the page is reloading.
    if (!(await lockBooksNow())) button.disabled = false;
  });
  for (const input of ['pointerdown', 'keydown']) {
    // Capturing on the window notes input even where a handler further down stops the event.
    page.window.addEventListener(input, noteActivity, { capture: true });
  }
  // Browsers may hold back timers in a hidden page, so the time is checked on return.
  listen(page, 'visibilitychange', () => {
    if (page.document.visibilityState === 'visible') checkIdle();
  });
  listen(page, 'zarlen:book-lock', () => {
    // Starts the idle time afresh; an old `lastActivity` could otherwise lock the books again
    // right after they were opened.
    lastActivity = clock.now();
    checkIdle();
  });
  listen(page, 'offline', () => {
    // Only for a role that may have the full book, and only while this browser keeps nothing of
    // it.
    if (!bookSessionOnly() || !fullBookAllowed(business()?.role)) return;
    notice(OFFLINE_WITHOUT_PIN);
  });
  listen(page, 'online', () => shell.withdraw(OFFLINE_WITHOUT_PIN));

  return {
    bookLocked,
    lockUI,
    lockBooksNow,
    bookSessionOnly,
    notice,

    lockAppFromMore() {
      if (isOpenWithPin()) return void lockBooksNow();
      if (!lock() || !business()) return shell.toast('Sign in to this business before setting a PIN');
      shell.toast([
        'Set a PIN first. The books then lock on request and after {minutes} minutes idle.',
        { minutes: INACTIVE_MINUTES },
      ]);
      shell.showPinGate('set');
    },

    offerBookPin() {
      if (wasOffered || !bookSessionOnly()) return;
      // Set only when the offer is really made, so a call that came while the books could be kept
      // doesn't use it up.
      wasOffered = true;
      showOnDashboard(shell, {
        id: PIN_OFFER,
        text: 'Your books are here only while this browser is open. To use them without a connection, set a PIN under Sync & Backup, Book lock.',
        action: { label: 'Set a PIN for this device', run: () => shell.showPinGate('set') },
      });
    },
  };
}
