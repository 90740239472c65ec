/*
 * Records one utterance from the microphone, has the server transcribe it and reports the progress
 * and the outcome through `tell`. A capture goes from `run`, which asks whether the server
 * transcribes and then opens the microphone, through `record` to `writeDown`. Its
 * `AbortController` is the shared mark that it is over: once aborted, late events and answers are
 * dropped. `stop` ends the recording and lets the transcription follow, while `cancel` throws
 * everything away without a report. The global `__zarlenActiveAudioCapture` holds the `cancel` of
 * the running capture and keeps a second one from starting.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import type { Platform } from '../../platform/platform.ts';
import { codeOf, messageOf } from '../../shared/reason-of.ts';
import { onRelease } from '../../shared/release-events.ts';
import type { AiEntry, VoiceFailure, VoiceReport } from '../../shared/voice-services.ts';
import { permissionFailure, type VoiceFailureCode, voiceFailure } from './voice-failures.ts';
import { closeStream } from './voice-input.ts';
import { followLevel, type Level } from './voice-level.ts';

/** The largest recording that the server takes, in megabytes. */
export const LARGEST_AUDIO = 10;
/**
 * The limit itself is still allowed: 10,485,760 bytes pass, one more doesn't.
 */
export const isTooLarge = (bytes: number): boolean => bytes > LARGEST_AUDIO * 1024 * 1024;
const LONGEST_MS = 30_000;
/**
 * The recorder hands over its data about once a second, so the size can be checked while the
 * person is still speaking.
 */
const CHUNK_MS = 1_000;

/**
 * In order of preference: the first format the browser supports is used. If it supports none of
 * them, the recorder is made without a format and picks its own.
 */
const FORMATS = ['audio/webm;codecs=opus', 'audio/mp4', 'audio/ogg;codecs=opus'];

/** With these the server says that it writes no speech down for this business. */
const SPEECH_IS_OFF: readonly unknown[] = [
  'AI_DISABLED',
  'AI_NOT_CONFIGURED',
  'AI_MODEL_CONFIGURATION',
  'MODULE_NOT_ENABLED',
  'FORBIDDEN',
  'PERMISSION_DENIED',
  403,
  404,
];

/** Records one sentence, notices when the person has finished, and has the server write it down. */
export function createVoiceRecorder(platform: Platform): AiEntry['capture'] {
  const { page, random, timers } = platform;

  return function capture(language, tell) {
    // A running capture isn't pushed aside. The second caller gets an error and a handle that does
    // nothing, so it can't stop the recording of the first.
    if (globalThis.__zarlenActiveAudioCapture) {
      tell('error', 'Another recording is active. Stop it first.', { code: 'CAPTURE_FAILED' });
      return { stop() {}, cancel() {} };
    }
    const over = new AbortController();
    const { signal } = over;
    let recorder: MediaRecorder | undefined;
    // Releases whatever is held at the moment: nothing at first, then the stream, and later the
    // level meter and the time limit too.
    let letGo = () => {};

    // Works once; later calls return at the first line. The abort has to come before
    // `recorder.stop()`, because stopping still fires the data and stop events, and their
    // listeners look at `signal` to know that the recording is to be dropped.
    function cancel(): void {
      if (signal.aborted) return;
      over.abort();
      if (recorder?.state === 'recording') recorder.stop();
      letGo();
      // The slot is emptied only if it still holds this capture, so that another one is never
      // unregistered by mistake.
      if (globalThis.__zarlenActiveAudioCapture === cancel) globalThis.__zarlenActiveAudioCapture = null;
    }

    // Gives the last report of a capture, and at most one. It cleans up before it reports, so a
    // caller that starts a new capture from within the report finds the slot free.
    const end: VoiceReport = (...report) => {
      if (signal.aborted) return;
      cancel();
      tell(...report);
    };

    function fail(failure: VoiceFailureCode | VoiceFailure): void {
      const known = typeof failure === 'string' ? voiceFailure(failure) : failure;
      end('error', known.message, known);
    }

    // Leaves `signal` alone, so the recorder's stop event goes on to `writeDown`. Before the
    // recorder runs this does nothing.
    function stop(): void {
      if (!signal.aborted && recorder?.state === 'recording') recorder.stop();
    }

    async function run(): Promise<void> {
      if (!globalThis.isSecureContext) return fail('INSECURE_CONTEXT');
      const answer = await globalThis.ZarlenUploader?.get('/ai-entry/capabilities', { signal });
      // The capture may have been cancelled during the wait. Going on would ask for a microphone
      // that nobody wants any more.
      if (signal.aborted) return;
      // An answer that isn't a record, or no uploader at all, leaves `isOffered` undefined and
      // counts as not offered. This is settled before the microphone is opened, so nobody is asked
      // for permission in vain.
      const { external_transcription: isOffered, reason } = isRecord(answer) ? answer : {};
      if (isOffered !== true) {
        const sentence = 'The server can’t listen. Choose Device / browser, or type.';
        return end('unavailable', sentence, { code: String(reason || 'AI_NOT_CONFIGURED') });
      }
      const microphone = globalThis.ZarlenVoiceInput?.microphone;
      if (!microphone || !canRecord()) return end('unsupported');
      let stream: MediaStream;
      try {
        stream = await microphone();
      } catch (error) {
        return fail(await permissionFailure(error, false));
      }
      // A cancel during the permission question had no stream to close yet, so the one that
      // arrives late is closed here. Otherwise the microphone would stay on.
      if (signal.aborted) closeStream(stream);
      else record(stream);
    }

    function record(stream: MediaStream): void {
      // Set before the recorder is made: if its constructor throws, the final `catch` calls
      // `fail`, and through `cancel` the stream is still closed.
      letGo = () => closeStream(stream);
      const format = FORMATS.find((type) => MediaRecorder.isTypeSupported(type));
      const made = new MediaRecorder(stream, format ? { mimeType: format, audioBitsPerSecond: 64_000 } : {});
      const chunks: Blob[] = [];
      let bytes = 0;
      made.addEventListener('dataavailable', ({ data }) => {
        if (signal.aborted) return;
        bytes += data.size;
        // The size is counted before the chunk is kept. Going over the limit ends the whole
        // capture, and what was recorded so far isn't sent.
        if (isTooLarge(bytes)) end('error', 'That was too long. Say a shorter entry.');
        else if (data.size > 0) chunks.push(data);
      });
      made.addEventListener('error', () => end('error', 'The microphone could not record. Try again, or type.'));
      // The level meter gets `stop`, so it can end the recording by itself, and the transcription
      // follows as if the person had stopped it.
      const level: Level = followLevel(platform, stream, { tell: (value) => tell('level', value), stop });
      const stopLimit = timers.after(LONGEST_MS, stop);
      letGo = () => {
        // Replaced by an empty function first, so that a later `cancel` or `end` doesn't release
        // the same things twice.
        letGo = () => {};
        stopLimit();
        level.end();
        closeStream(stream);
      };
      // Reached after `stop` or the time limit. The recorder delivers its last data before this
      // event, so `chunks` is complete here.
      made.addEventListener('stop', () => {
        if (signal.aborted) return;
        letGo();
        void writeDown(new Blob(chunks, { type: made.mimeType }), level.heardVoice());
      });
      recorder = made;
      made.start(CHUNK_MS);
      tell('listening');
    }

    async function writeDown(recording: Blob, heardVoice: boolean): Promise<void> {
      // Silence isn't uploaded: without a voice the server would be asked for nothing.
      if (recording.size === 0 || !heardVoice) return end('nothing', 'Didn’t hear anything.');
      tell('processing');
      const upload = new FormData();
      upload.append('file', recording, 'recording');
      if (language) upload.append('language', language);
      try {
        const request = { upload, signal, requestId: random.uuid() };
        const answer = await globalThis.ZarlenUploader?.aiRequest('/ai-entry/transcribe', request);
        const words = String((isRecord(answer) && answer.text) || '').trim();
        if (words) end('heard', words);
        else end('nothing', 'No speech recognized.');
      } catch (error) {
        // The server may tell by code or by status that speech is off. That is reported as
        // 'unavailable' and not as an error.
        if (SPEECH_IS_OFF.includes(codeOf(error)) || SPEECH_IS_OFF.includes(statusOf(error))) {
          end('unavailable', (error instanceof Error && error.message) || 'AI speech is off.');
        } else {
          fail(isLostLine(error, /network|unreachable|timeout/i) ? 'NETWORK_FAILURE' : 'TRANSCRIPTION_FAILED');
        }
      }
    }

    // Taken at once, before `run` starts in a later microtask, so a second call in the same moment
    // is already turned away.
    globalThis.__zarlenActiveAudioCapture = cancel;
    // No microphone outlives the screen or the sign-in for which it was opened, whatever the caller does.
    onRelease(page, 'screen', cancel, { signal });
    // The caller gets its `cancel` before the first report.
    Promise.resolve()
      .then(run)
      .catch((error) =>
        fail(isLostLine(error, /network|unreachable|timeout|fetch/i) ? 'NETWORK_FAILURE' : 'CAPTURE_FAILED'),
      );
    return { stop, cancel };
  };
}

/**
 * The uploader is part of the test, because a recording that can't be sent would be of no use.
 */
const canRecord = () =>
  globalThis.navigator?.mediaDevices?.getUserMedia !== undefined &&
  globalThis.MediaRecorder !== undefined &&
  globalThis.ZarlenUploader?.aiRequest !== undefined;

const statusOf = (error: unknown): unknown => (error instanceof Object && 'status' in error ? error.status : undefined);

/**
 * A status of 0 counts as a lost connection, as do the given words in the message. The caller
 * passes the words, since a failed `fetch` counts as one only in the outer `catch`.
 */
const isLostLine = (error: unknown, words: RegExp) => statusOf(error) === 0 || words.test(messageOf(error));
