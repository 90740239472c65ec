import { isRecord } from '../../../packages/shared/record.ts';
import type { Platform } from '../../platform/platform.ts';
import type { VoiceReport } from '../../shared/voice-services.ts';

/** One recording, from the tap on the microphone to the words. */
export interface Capture {
  /** Ends the recording without a report. */
  cancel(): void;
  /** Ends it with what was heard; false while there is nothing that could be ended so. */
  finish(): boolean;
}

/** `device`: the phone or the browser understands the speech. `external`: the server has it written down. */
export type CaptureSource = 'device' | 'external';

const ANSWER_WITHIN_MS = 15_000;

export function startCapture(
  platform: Pick<Platform, 'timers'>,
  source: CaptureSource,
  language: string,
  report: VoiceReport,
): Capture {
  return source === 'device' ? listenHere(language, report) : listenByServer(platform, language, report);
}

function listenHere(language: string, report: VoiceReport): Capture {
  const stop = globalThis.ZarlenVoiceInput?.capture(language, report);
  if (!stop) {
    report('error', 'Speaking doesn’t work here. Type instead.', { code: 'CAPTURE_UNSUPPORTED' });
  }
  return {
    cancel: () => stop?.(),
    finish() {
      stop?.finish?.();
      return stop?.finish !== undefined;
    },
  };
}

/** The server is asked first: many businesses have no provider for it. */
function listenByServer({ timers }: Pick<Platform, 'timers'>, language: string, report: VoiceReport): Capture {
  const request = new AbortController();
  let recording: { stop(): void; cancel(): void } | undefined;
  const stopTimer = timers.after(ANSWER_WITHIN_MS, () => {
    request.abort();
    const sentence = 'Server speech availability timed out. Choose Device / browser, or type.';
    report('error', sentence, { code: 'NETWORK_FAILURE' });
  });

  async function ask(): Promise<void> {
    const answer = await globalThis.ZarlenUploader?.get('/ai-entry/capabilities', { signal: request.signal });
    if (request.signal.aborted) return;
    stopTimer();
    const { external_transcription: isOffered, reason } = isRecord(answer) ? answer : {};
    const recorder = globalThis.ZarlenAiEntry;
    if (isOffered && recorder) {
      recording = recorder.capture(language, report);
      return;
    }
    const sentence = 'The server can’t listen. Choose Device / browser, or type.';
    report('error', sentence, { code: String(reason || 'AI_NOT_CONFIGURED') });
  }

  ask().catch(() => {
    if (request.signal.aborted) return;
    stopTimer();
    const sentence = 'The server could not be reached. Choose Device / browser, or type.';
    report('error', sentence, { code: 'NETWORK_FAILURE' });
  });
  return {
    cancel() {
      stopTimer();
      request.abort();
      recording?.cancel();
    },
    finish() {
      recording?.stop();
      return recording !== undefined;
    },
  };
}
