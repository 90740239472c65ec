/*
 * Checks the recorder that takes sound from the microphone and has the server write it down.
 * `begin` starts a recording on a fake platform; the tests then set `loudness` and move the clock,
 * and the recorder itself finds the moment to stop. The stop yields one piece of sound, which goes
 * out through `aiRequest`, and the outcome comes back through `report`. `loudness` and the request
 * spies are shared and set anew before each test, so a test that needs other answers must arrange
 * them before `begin`.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createVoiceRecorder } from '../../../public/services/commands/voice-recorder.ts';
import { ApiError } from '../../../public/shared/api-error.ts';
import { send } from '../../../public/shared/events.ts';
import type { VoiceReport } from '../../../public/shared/voice-services.ts';
import { fakePlatform } from '../../fakes/platform.ts';

/** A recorder of the browser, which gives one piece of sound when it stops. */
class Recorder extends EventTarget {
  static isTypeSupported = () => true;
  state = 'inactive';
  mimeType = 'audio/webm';
  start() {
    this.state = 'recording';
  }
  /**
   * The sound is sent before 'stop', as a browser does, so that whoever gathers the pieces has
   * them all when 'stop' arrives.
   */
  stop() {
    this.state = 'inactive';
    this.dispatchEvent(Object.assign(new Event('dataavailable'), { data: new Blob(['sound']) }));
    this.dispatchEvent(new Event('stop'));
  }
}

/** How loud it is at the microphone: 0 is no signal at all, 1 the noise of a quiet room, 90 a voice. */
let loudness = 1;
const microphone = { isOpen: false };
const get = vi.fn();
const aiRequest = vi.fn();

beforeEach(() => {
  loudness = 1;
  get.mockReset().mockResolvedValue({ external_transcription: true });
  aiRequest.mockReset().mockResolvedValue({ text: ' paid Bilal 2000 ' });
  // Only stopping the track marks the microphone as closed, so `isOpen` reveals a recording that
  // ends without letting go of it.
  const stream = { getTracks: () => [{ stop: () => Object.assign(microphone, { isOpen: false }) }] };
  vi.stubGlobal('isSecureContext', true);
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia: vi.fn() } });
  vi.stubGlobal('MediaRecorder', Recorder);
  vi.stubGlobal('ZarlenUploader', { get, aiRequest });
  vi.stubGlobal('ZarlenVoiceInput', {
    microphone: async () => {
      microphone.isOpen = true;
      return stream;
    },
  });
  vi.stubGlobal(
    'AudioContext',
    class {
      /**
       * Samples are bytes around a middle of 128: loudness 90 fills them with 218, and 0 gives a
       * flat line. `loudness` is read at each measurement, so a test can change it during a
       * recording.
       */
      createAnalyser = () => ({ getByteTimeDomainData: (samples: Uint8Array) => samples.fill(128 + loudness) });
      createMediaStreamSource = () => ({ connect() {} });
      close = async () => {};
    },
  );
});
afterEach(() => {
  vi.unstubAllGlobals();
  globalThis.__zarlenActiveAudioCapture = null;
});

async function begin() {
  const platform = fakePlatform();
  const report = vi.fn<VoiceReport>();
  const capture = createVoiceRecorder(platform);
  const take = capture('ur', report);
  await platform.settle();
  // Level reports are left out, as they would drown the rest. A report shows as its value, or as
  // its kind if it has none.
  const told = () => report.mock.calls.filter(([kind]) => kind !== 'level').map(([kind, value]) => value ?? kind);
  return { platform, capture, take, report, told };
}

test('who has spoken and falls silent is written down', async () => {
  const { platform, told } = await begin();
  loudness = 90;
  await platform.advance(1_000);
  loudness = 1;
  // After a second of speech, 1.5 seconds of quiet don't end the recording yet; 0.3 more do.
  await platform.advance(1_500);
  expect(microphone.isOpen).toBe(true);
  await platform.advance(300);
  expect(microphone.isOpen).toBe(false);
  // The server's answer has a blank at both ends, so the words are trimmed on the way.
  expect(told()).toEqual(['listening', 'processing', 'paid Bilal 2000']);
  const [path, { upload }] = aiRequest.mock.lastCall ?? [];
  // 5 is the length of 'sound', the one piece that the fake recorder gives.
  expect([path, upload.get('language'), upload.get('file').size]).toEqual(['/ai-entry/transcribe', 'ur', 5]);
  expect(globalThis.__zarlenActiveAudioCapture).toBeNull();
});

test('silence is sent nowhere, unless the loudness can’t be told', async () => {
  const silent = await begin();
  // The noise of a quiet room proves that the microphone works, so after some eight seconds it is
  // certain that nobody spoke.
  await silent.platform.advance(8_200);
  expect(silent.told()).toEqual(['listening', 'Didn’t hear anything.']);
  expect(aiRequest).not.toHaveBeenCalled();

  // A flat line can't tell silence from a meter that doesn't work. The recording therefore isn't
  // given up early: it runs to its limit, between 29.9 and 30.1 seconds, and is sent.
  loudness = 0;
  const deaf = await begin();
  await deaf.platform.advance(29_900);
  expect(deaf.told()).toEqual(['listening']);
  await deaf.platform.advance(200);
  expect(deaf.told()).toContain('paid Bilal 2000');
});

test.for<[string, () => unknown, string, string]>([
  ['no provider', () => get.mockResolvedValue({ external_transcription: false }), 'unavailable', 'AI_NOT_CONFIGURED'],
  ['speech is off', () => aiRequest.mockRejectedValue(new ApiError('Off', { status: 404 })), 'unavailable', ''],
  ['no line', () => aiRequest.mockRejectedValue(new ApiError('Gone', { status: 0 })), 'error', 'NETWORK_FAILURE'],
  ['not understood', () => aiRequest.mockRejectedValue(new Error('No')), 'error', 'TRANSCRIPTION_FAILED'],
  ['an old browser', () => vi.stubGlobal('MediaRecorder', undefined), 'unsupported', ''],
])('%s is told apart', async ([, arrange, kind, code]) => {
  arrange();
  const { platform, take, report } = await begin();
  loudness = 90;
  // Some voice is needed before the stop, because silence would never be sent and the server's
  // answers would not come into play.
  await platform.advance(500);
  take.stop();
  await platform.settle();
  // An empty code means that the report carries none. A status of 404 counts as a missing service,
  // a status of 0 as a lost connection.
  expect([report.mock.lastCall?.[0], report.mock.lastCall?.[2]?.code ?? '']).toEqual([kind, code]);
  expect(microphone.isOpen).toBe(false);
});

test('the microphone ends with the screen, and one recording never ends another', async () => {
  const { platform, capture, told } = await begin();
  const second = vi.fn<VoiceReport>();
  // Even a refused capture gives back something to cancel, and cancelling it must leave the first
  // recording's microphone open.
  capture('en', second).cancel();
  expect(second).toHaveBeenCalledWith('error', 'Another recording is active. Stop it first.', {
    code: 'CAPTURE_FAILED',
  });
  expect(microphone.isOpen).toBe(true);
  send(platform.page, 'zarlen:route-change');
  // Nothing is awaited after the event, so the microphone and the global are released at once and
  // not some time later.
  expect([microphone.isOpen, globalThis.__zarlenActiveAudioCapture]).toEqual([false, null]);
  // Longer than any recording lasts, so a timer left running would have added a report by now.
  await platform.advance(40_000);
  expect(told()).toEqual(['listening']);
});
