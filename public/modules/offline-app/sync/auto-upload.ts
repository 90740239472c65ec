import { whenIdle } from '../../../platform/when-idle.ts';
import { gotNoAnswer } from '../../../shared/api-error.ts';
import { listen } from '../../../shared/events.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { Shell } from '../context.ts';
import { tellLostRole } from './post-documents.ts';

interface UploadRuns {
  /** An upload is under way for this business. */
  isRunning(): boolean;
  tellUploaded(count: number): void;
}

/** Sends what was written, without anybody asking for it. */
export interface AutoUpload {
  /** Call it after what was written: it goes up in the next pause, together with what follows it. */
  sendSoon(): void;
  /** Something was written and hasn't begun to go up. */
  isPlanned(): boolean;
}

const UPLOAD_AFTER_MS = 1_500;
/** While somebody sells on, sales go up together, but after such a time without waiting for a pause. */
const TOGETHER_MS = 8_000;
/** A server that was away for a moment is asked again after such a time, and after each silence that much later. */
const AFTER_SILENCE_MS = 30_000;

/** The person lets the device send by itself, and it is signed in and connected. */
export const mayUpload = ({ S }: Shell): boolean =>
  S.online && S.autoUp && globalThis.ZarlenUploader?.isAuthenticated() === true;

export function uploadByItself(shell: Shell, { isRunning, tellUploaded }: UploadRuns): AutoUpload {
  const { platform, callIfThere } = shell;
  const { clock, network, timers } = platform;
  let stopTimer = () => {};
  /** When the first of what waits now was written. */
  let waitingSince: number | null = null;
  /** What waits was written at the till. */
  let isFromTill = false;
  /** Runs in a row that got no answer. */
  let silences = 0;

  listen(platform.page, 'zarlen:tenant-reset', () => stopTimer());

  /** A till may sell on without any pause. */
  const latest = () => (waitingSince ?? 0) + TOGETHER_MS;

  function sendSoon(): void {
    stopTimer();
    waitingSince ??= clock.elapsed();
    isFromTill = callIfThere('shownPage') === 'pos';
    // Where the browser keeps no book, nobody else has it until it is sent.
    if (callIfThere('bookSessionOnly')) stopTimer = timers.after(0, uploadWaiting);
    else stopTimer = timers.after(Math.min(UPLOAD_AFTER_MS, Math.max(0, latest() - clock.elapsed())), uploadInPause);
  }

  /** What follows an upload would hold up whoever is filling the next bill, or opens a page after the last one. */
  function uploadInPause(): void {
    const isSelling = isFromTill && callIfThere('isAtWork');
    if (isSelling && clock.elapsed() < latest()) stopTimer = timers.after(UPLOAD_AFTER_MS, uploadInPause);
    // The page that a tap has just opened comes first.
    else whenIdle(timers, uploadWaiting, { withinMs: 1_000, otherwiseMs: 0 });
  }

  async function uploadWaiting(): Promise<void> {
    const owner = businessOwner();
    if (callIfThere('areDocumentsComing')) await shell.documentsRead();
    if (!owner.holds()) return;
    waitingSince = null;
    if (!mayUpload(shell) || !network.online() || !shell.pendingCount()) return;
    // A run that is under way began before this was written, and perhaps without a connection: another one follows it.
    const isJoining = isRunning();
    try {
      const { applied: count, unanswered } = await shell.uploadNow();
      if (!owner.holds()) return;
      void callIfThere('pullInPause');
      if (unanswered) uploadAfterSilence();
      else silences = 0;
      if (count === 0 && !isJoining) return;
      // What waits is counted in the whole book: once for both.
      const isLeft = shell.withReadCache(() => {
        tellUploaded(count);
        return mayUpload(shell) && shell.pendingCount();
      });
      // Written while the others went up. A run that sent nothing isn't repeated: it would be refused for ever.
      if (isLeft) sendSoon();
    } catch (error) {
      console.warn('[upload] automatic upload stopped:', reasonOf(error, String(error)));
      if (!owner.holds()) return;
      tellLostRole(shell, error);
      if (isJoining) sendSoon();
      else if (gotNoAnswer(error)) uploadAfterSilence();
    }
  }

  /** The browser never lost its network, so nothing says when the server is back. */
  function uploadAfterSilence(): void {
    silences += 1;
    // What was written meanwhile goes sooner, and takes the rest along.
    if (waitingSince !== null) return;
    stopTimer();
    stopTimer = timers.after(silences * AFTER_SILENCE_MS, uploadWaiting);
  }

  return { sendSoon, isPlanned: () => waitingSince !== null };
}
