import { element } from '../../core/element.ts';
import { icons } from '../../core/icons.ts';
import type { Platform } from '../../platform/platform.ts';
import { listen } from '../../shared/events.ts';
import { ownerSnapshot, signedIn } from '../../shared/owner-snapshot.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { getFromServer, recoverOriginalSubmission } from '../api.ts';
import { captureRecoverySession, type SubmissionIntent } from '../recovery/submission-intents.ts';
import { openPendingSubmissions, type RecoveryTransport } from './pending-submissions-dialog.ts';

const BUTTON = 'pendingSubmissions';
const MOST_RETRIES = 5;
const RETRY_STEP_MS = 250;

const throughClient: RecoveryTransport = {
  get: getFromServer,
  send: (path, body, headers, method) => recoverOriginalSubmission(path, { method, body, headers }),
};

/**
 * The button in the top bar that counts the requests of uncertain outcome and opens their list. It shows only while
 * there are any, or while nobody can say. A front end that takes the page over takes the button along.
 */
export function installRecoveryUI(
  platform: Platform,
  transport: RecoveryTransport = throughClient,
  topBar = document.querySelector('#zarlenRoot .topbar .tb-right'),
): void {
  const standing = document.getElementById(BUTTON);
  if (standing) {
    topBar?.append(standing);
    return;
  }
  const { page, timers } = platform;
  const label = element('span', { class: 'recovery-label' });
  const compact = element('span', { class: 'recovery-label-compact', 'aria-hidden': 'true' });
  const button = element('button', { type: 'button', class: 'btn', id: BUTTON, hidden: '' }, label, compact);

  /** Each count and each change of sign-in makes the counts before it worthless. */
  let version = 0;
  let retries = 0;
  let stopRetry = () => {};
  let isOpening = false;
  let dialog: HTMLDialogElement | undefined;

  function say(message: string, values: Record<string, number>, short: string, hint: string): void {
    label.dataset.i18nValues = JSON.stringify(values);
    label.dataset.i18nTemplate = message;
    label.textContent = message.replace('{count}', String(values.count));
    compact.textContent = short;
    button.title = hint;
  }

  function showCount(intents: readonly SubmissionIntent[]): void {
    const count = intents.length;
    button.hidden = count === 0;
    say('Pending ({count})', { count }, String(count), '');
  }

  function showFailure(error: unknown): void {
    button.hidden = false;
    say('Recovery unavailable — retry', {}, 'Retry', reasonOf(error));
  }

  async function recount(): Promise<void> {
    version += 1;
    const own = version;
    const session = captureRecoverySession();
    const { userId, tenantId } = globalThis.ZarlenTenantSession?.context() ?? {};
    if (!userId || !tenantId) {
      button.hidden = true;
      return;
    }
    try {
      const intents = await storedIntents();
      if (own !== version) return;
      session.verify();
      retries = 0;
      showCount(intents);
    } catch (error) {
      if (own !== version) return;
      if (session.holds()) return showFailure(error);
      button.hidden = true;
      retryLater();
    }
  }

  /** A sign-in that settles once more cuts a count short, and its event has passed by then. */
  function retryLater(): void {
    if (retries >= MOST_RETRIES) return;
    retries += 1;
    const own = version;
    stopRetry();
    stopRetry = timers.after(retries * RETRY_STEP_MS, () => {
      if (own === version) void recount();
    });
  }

  function leave(): void {
    version += 1;
    retries = 0;
    stopRetry();
    button.hidden = true;
  }

  async function open(): Promise<void> {
    const recovery = globalThis.ZarlenSubmissionRecovery;
    if (!recovery || isOpening || dialog?.isConnected) return;
    isOpening = true;
    const owner = ownerSnapshot(() => [...signedIn(), location.href]);
    const { activeElement } = document;
    // Where the focus returns: the list may have been opened from a form, and not by its own button.
    const invoker = activeElement instanceof HTMLElement && activeElement !== document.body ? activeElement : button;
    try {
      const intents = await storedIntents();
      if (!owner.holds()) return;
      dialog = openPendingSubmissions({ platform, recovery, transport, intents, owner, invoker });
    } catch (error) {
      if (owner.holds()) showFailure(error);
    } finally {
      isOpening = false;
    }
  }

  button.insertAdjacentHTML('afterbegin', icons.history);
  topBar?.append(button);
  button.addEventListener('click', open);
  for (const event of ['zarlen:tenant-active', 'zarlen:recovery-changed'] as const) listen(page, event, recount);
  // Another tab may have settled some.
  listen(page, 'focus', () => !button.hidden && recount());
  for (const event of ['zarlen:tenant-reset', 'zarlen:session-cleared'] as const) listen(page, event, leave);
  void recount();
}

async function storedIntents(): Promise<SubmissionIntent[]> {
  return (await globalThis.ZarlenSubmissionRecovery?.pendingSubmissions()) ?? [];
}
