import { busy } from '../../../core/busy-button.ts';
import { fmt } from '../../../core/fmt.ts';
import { personsPlace } from '../../../core/persons-place.ts';
import { say, tell } from '../../../core/phrases.ts';
import { confirm } from '../../../core/questions.ts';
import { secondPress } from '../../../core/second-press.ts';
import { nextTurn } from '../../../platform/next-turn.ts';
import { discardDeviceCopy } from '../../../services/book/device-copy.ts';
import { MIN_PIN } from '../../../shared/book-lock.ts';
import { listen } from '../../../shared/events.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { Shell } from '../context.ts';
import { formControls } from '../form-controls.ts';
import { type BookLockFunctions, installBookLocking } from './book-locking.ts';
import { replaceDeviceBook } from './book-trouble.ts';
import { createPinForm, type GateForm, type MainMode } from './pin-form.ts';
import { setPin } from './set-pin.ts';

/** The PIN in front of the book, and the lock after idle time. Its rules stand in `services/book/book-lock.ts`. */
export interface PinGateFunctions extends BookLockFunctions {
  showPinGate(form: GateForm, detail?: string): void;
  /**
   * Offers a PIN where this browser would lose what is entered now; once for each page. Ends as soon as there is one, or
   * the person goes on without.
   */
  offerPin(): Promise<void>;
  /** Nobody has been asked yet. */
  mayOfferPin(): boolean;
}

declare module '../context.ts' {
  interface ShellFunctions extends PinGateFunctions {}
}

export function installPinGate(shell: Shell): PinGateFunctions {
  const { $, platform } = shell;
  const { onTap, typed, fill } = formControls(shell);
  const go = $<HTMLButtonElement>('#pinGo');
  const lock = () => globalThis.ZarlenBookLock;
  const form = createPinForm(shell);
  const { isShown, refuse, close, show: showPinGate } = form;
  const warned = secondPress(platform);

  async function setTyped(): Promise<void> {
    const pin = typed('#pinIn');
    if (pin.length < MIN_PIN) throw new Error(say(['Use at least {count} characters.', { count: MIN_PIN }]));
    if (pin !== typed('#pinIn2')) throw new Error('The two PINs do not match.');
    await setPin(shell, pin, close);
  }

  async function unlock(): Promise<void> {
    try {
      await lock()?.unlock(typed('#pinIn'));
    } catch (error) {
      fill('#pinIn', '');
      throw error;
    }
    const key = shell.STORE_STATE.STORE_KEY;
    // Without a business the book opens as soon as one is active.
    if (key) void shell.readBook(key);
    // The device book was still opening when the books were locked, and has given up.
    if (globalThis.__ZARLEN_CANONICAL_BOOT__?.state === 'failed') void globalThis.__zarlenBootCanonicalDatabase?.();
    const own = form.timesShown();
    // To close it takes as long again as what the open lock has brought.
    await nextTurn();
    // A book that can't be read has said so there. And another tab may have changed the PIN meanwhile.
    if (form.timesShown() === own && !shell.bookLocked()) close();
  }

  async function retry(): Promise<void> {
    const identity = globalThis.ZarlenTenantSession?.context();
    if (identity && !(await shell.openBook(identity))) return;
    close();
    // What kept this book closed did the same to the other.
    await globalThis.__zarlenBootCanonicalDatabase?.();
  }

  /** On a slow line the page is there long before the server has said who is signed in. */
  const canDownload = async () =>
    platform.network.online() && (await globalThis.ZarlenUploader?.isRecognised()) === true;

  /** The old copy may hold work that is nowhere else, so it takes a second press and a way to the server. */
  async function discard(mode: MainMode): Promise<void> {
    if (!(await canDownload())) {
      return refuse('The books can only be downloaded again while you are signed in and online.');
    }
    if (mode === 'discard' || !warned.answers()) {
      if (mode === 'discard') warned.asked();
      form.label('discard-now', 'Discard it now');
      return refuse('Records that never uploaded from this device will be lost. Press again to discard this copy.');
    }
    if (!(await shell.downloadBookAgain((message) => tell($('#pinSub'), message)))) {
      return refuse('The books could not be downloaded. The old copy is still here. Try again.');
    }
    close();
    // The device book was sealed with the same lost key as the lists, so it is replaced, too.
    await replaceDeviceBook(shell);
  }

  /**
   * Without the PIN nobody reads this copy, but the server has what was uploaded. Whoever holds the device may be signed in
   * here without being that person, so the server hears the password again, and the second step.
   */
  async function giveUpCopy(): Promise<void> {
    const isConnected = await canDownload();
    // The PIN has come back to them meanwhile.
    if (!isShown()) return;
    const { ZarlenUploader: uploader, DodevaVtepUp: stepUp, ZarlenTenantSession: session } = globalThis;
    const identity = session?.context();
    if (!identity || !uploader || !stepUp || !isConnected) {
      return refuse(
        'Without the PIN the books can only come from the server. Connect and sign in with your password first.',
      );
    }
    const owner = businessOwner();
    const isSure = await confirm({
      title: say('Delete the books from this device?'),
      message: say(
        'Nobody can open them without the PIN. What was uploaded is safe and downloads again. Whatever was entered on this device and never uploaded is lost for good.',
      ),
      confirmText: say('Delete and download again'),
    });
    if (!isSure || !(await stepUp.ask(uploader.post)) || !owner.holds()) return;
    await discardDeviceCopy(platform, identity);
    if (owner.holds()) await retry();
  }

  const work: Readonly<Record<MainMode, (mode: MainMode) => Promise<void>>> = {
    unlock,
    set: setTyped,
    retry,
    discard,
    'discard-now': discard,
  };

  onTap('#pinGo', async (button) => {
    const mode = button.dataset.mode as MainMode | undefined;
    if (!lock() || !mode) return;
    const place = personsPlace();
    const done = busy(button);
    refuse('');
    try {
      await work[mode](mode);
    } catch (error) {
      refuse(refusalOf(error, mode === 'set' ? 'Could not set the PIN' : 'Could not unlock'));
      place.leadTo($('#pinIn'));
    } finally {
      done();
    }
  });

  onTap('#pinForgot', async (button) => {
    const done = busy(button);
    refuse('');
    try {
      await giveUpCopy();
    } catch (error) {
      refuse(reasonOf(error, 'The books could not be deleted from this device. Try again.'));
    } finally {
      done();
    }
  });

  onTap('#pinOut', ({ dataset }) => {
    if (dataset.mode === 'cancel') close();
    else $('#signOut')?.click();
  });

  for (const field of shell.$$('#pinIn, #pinIn2')) {
    field.addEventListener('keydown', ({ key }) => {
      if (key !== 'Enter') return;
      const isAskedAgain = field.id === 'pinIn' && !$('#pinAgainF')?.classList.contains('hide');
      if (isAskedAgain) $('#pinIn2')?.focus();
      else go?.click();
    });
  }

  $('#pinIn')?.addEventListener('input', () => {
    const key = shell.STORE_STATE.STORE_KEY;
    if (!key || go?.dataset.mode !== 'unlock') return;
    void globalThis.ZarlenVault?.readAhead(key);
    lock()?.prepareUnlock(typed('#pinIn'));
  });

  // The other tab, which had the books, may just have been closed.
  listen(platform.page, 'visibilitychange', () => {
    const isSeen = platform.page.document.visibilityState === 'visible';
    if (isSeen && isShown() && go?.dataset.mode === 'retry') go.click();
  });

  listen(platform.page, 'zarlen:book-lock', ({ locked }) => {
    shell.lockUI();
    if (!locked) return;
    shell.closeSheets();
    // Somebody may just be setting a PIN, when another tab has one already.
    if (!isShown() || go?.dataset.mode === 'set') showPinGate('unlock');
  });

  let wasOffered = false;
  const mayOfferPin = () => !wasOffered && shell.bookSessionOnly() && !isShown();

  async function offerPin(): Promise<void> {
    const sheet = $('#pinSheet');
    if (!sheet || !mayOfferPin()) return;
    wasOffered = true;
    showPinGate('offer');
    // However it closes.
    await new Promise<void>((resolve) => {
      const watching = new MutationObserver(() => {
        if (isShown()) return;
        watching.disconnect();
        resolve();
      });
      watching.observe(sheet, { attributeFilter: ['class'] });
    });
  }

  return { showPinGate, offerPin, mayOfferPin, ...installBookLocking(shell) };
}

function refusalOf(error: unknown, otherwise: string): string {
  const reason = reasonOf(error, otherwise);
  const retryAt = error instanceof Object && 'retryAt' in error ? Number(error.retryAt) : 0;
  if (!retryAt) return reason;
  // Seconds aren't shown: the minute that has begun by then.
  const time = fmt.time(new Date(Math.ceil(retryAt / 60_000) * 60_000).toISOString());
  const again = say(['You can try again at {time}.', { time }]);
  // The reason ends with the same full stop as the sentence behind it: Urdu has another one than English.
  return `${say(reason).replace(/[.۔]$/, '')}${again.slice(-1)} ${again}`;
}
