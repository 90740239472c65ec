/*
 * Gets words from speech in two ways: the device listens and reports step by step, or the server
 * writes down a recording. The reports drive the shared work and the face until words are handed
 * to the box or a reason is shown. The way through the server keeps no state: it asks whether the
 * service is offered, uploads, and returns usable text or throws.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { LONGEST_INSTRUCTION } from '../../../packages/shared/text-lengths.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import type { StopCapture, VoiceReport } from '../../shared/voice-services.ts';
import type { EntryFace } from './entry-face.ts';
import type { EntryWork } from './entry-work.ts';

const NO_SPEECH = 'Device speech is unavailable. Type instead.';

interface EntrySpeech {
  /** A first tap on the microphone begins, a second one ends it with what was heard. */
  toggle(): void;
  /** Ends the recording, whatever was heard. */
  halt(): void;
}

interface Box {
  /** Somebody speaks: what was understood before is taken away. */
  begins(): void;
  heard(words: string): void;
  cancel(): void;
}

/** Has the device listen. */
export function entrySpeech(face: EntryFace, work: EntryWork, { begins, heard, cancel }: Box): EntrySpeech {
  // Set while there is a recording to stop. Calling it ends the recording, and its `finish`, where
  // there is one, ends it with the words heard.
  let capture: StopCapture | undefined;

  function stop(reason: string): void {
    capture = undefined;
    work.end();
    work.stopped(reason);
  }

  function begin(): void {
    const { isCurrent } = work.begin();
    begins();
    work.refuse();
    const follow: VoiceReport = (kind, value) => {
      // After a cancel or the closing of the box, late reports change nothing.
      if (!isCurrent()) return;
      // A report without a value becomes an empty string, so the fallbacks below apply: 'nothing'
      // alone shows "Nothing was heard. Type instead."
      const text = String(value ?? '');
      if (kind === 'checking') face.showProgress(text);
      else if (kind === 'requesting') face.showProgress('Requesting microphone access…');
      else if (kind === 'text') face.showProgress(['Recognising: {words}', { words: text }]);
      else if (kind === 'processing') face.showProgress(text || 'One moment…');
      else if (kind === 'listening') {
        // Makes the disabled microphone usable again, now as the stop button.
        work.listening();
        face.showStage('recording');
      } else if (kind === 'heard') {
        // The recording is cleared and the work ended before the words are passed on, because the
        // review that follows needs the box to be free.
        capture = undefined;
        work.end();
        heard(text);
      } else if (kind === 'nothing' || kind === 'error') stop(text || 'Nothing was heard. Type instead.');
    };
    try {
      const started = globalThis.ZarlenVoiceInput?.capture(face.language.value || 'en', follow);
      if (!started) stop(NO_SPEECH);
      // If the microphone was refused, the recording has ended before this line.
      else if (work.isBusy()) capture = started;
    } catch (error) {
      if (isCurrent()) stop(reasonOf(error, NO_SPEECH));
    }
  }

  return {
    toggle() {
      // Without `finish` a second tap can only cancel, and the words are lost. While other work
      // runs, a tap does nothing.
      if (capture?.finish) capture.finish();
      else if (capture) cancel();
      else if (!work.isBusy()) begin();
    },
    halt() {
      capture?.();
      capture = undefined;
    },
  };
}

interface SentRecording {
  readonly language: string;
  readonly requestId: string;
  readonly signal: AbortSignal;
}

/** What the server hears in a recording. */
export async function wordsIn(file: File, { language, requestId, signal }: SentRecording): Promise<string> {
  const uploader = globalThis.ZarlenUploader;
  // Asked before the upload, so a recording is not sent to a server that can't write it down.
  const offer = await uploader?.get('/ai-entry/capabilities', { signal });
  // The empty text is no result. The caller's turn hangs on the same signal, so it drops the text.
  if (signal.aborted) return '';
  if (!isRecord(offer) || offer.external_transcription !== true) {
    throw new Error('The server can’t listen to voice notes. Speak here, or type.');
  }
  const upload = new FormData();
  // The third argument replaces the file's own name in the upload.
  upload.append('file', file, 'recording');
  upload.append('language', language);
  const answer = await uploader?.aiRequest('/ai-entry/transcribe', { upload, signal, requestId });
  const text = isRecord(answer) ? answer.text : undefined;
  // Blank text counts as nothing understood, and so does text above the limit that the message
  // field sets for typing.
  if (typeof text === 'string' && text.trim() && text.length <= LONGEST_INSTRUCTION) return text;
  throw new Error('Nothing was understood. Your words are kept: try again, or type.');
}
