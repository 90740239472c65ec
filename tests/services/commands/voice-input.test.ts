/*
 * Checks that a capture turns into a run of reports, whether the browser or a phone does the
 * listening. `openInput` builds the input on a fake platform; its `start` captures with a spy and
 * `last` sums up the latest report. In the browser tests the test itself plays the recogniser by
 * sending events on `Recogniser.last`. A start takes effect only after pending promises have run,
 * so `start` waits for them before it returns.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { PhoneBridge } from '../../../public/platform/phone-bridge.ts';
import { createVoiceInput } from '../../../public/services/commands/voice-input.ts';
import { send } from '../../../public/shared/events.ts';
import type { VoiceReport } from '../../../public/shared/voice-services.ts';
import { fakePhone } from '../../fakes/phone.ts';
import { fakePlatform } from '../../fakes/platform.ts';

/** The browser's recogniser, played by the test. */
class Recogniser extends EventTarget {
  /**
   * The code under test creates the recogniser, so each new one leaves itself here for the test to
   * reach.
   */
  static last: Recogniser;
  start = vi.fn();
  stop = vi.fn();
  abort = vi.fn();
  constructor() {
    super();
    Recogniser.last = this;
  }
  send(type: string, fields: object = {}) {
    this.dispatchEvent(Object.assign(new Event(type), fields));
  }
  /**
   * Takes the full list of results at each call, as the browser gives it, not just what is new.
   * Key `0` is the one alternative of a result.
   */
  hear(...results: [transcript: unknown, isFinal: boolean][]) {
    this.send('result', {
      results: results.map(([transcript, isFinal]) => ({ 0: { transcript }, length: 1, isFinal })),
    });
  }
}

beforeEach(() => {
  vi.stubGlobal('isSecureContext', true);
  vi.stubGlobal('SpeechRecognition', Recogniser);
  vi.stubGlobal('ZarlenPermissions', {
    ensurePermission: async () => 'granted',
    openMicrophone: async () => ({ getTracks: () => [] }),
    status: async () => 'blocked',
  });
});
afterEach(() => {
  vi.unstubAllGlobals();
  // A recording left here would make the next test's start fail as a second one.
  globalThis.__zarlenActiveAudioCapture = null;
});

/**
 * Waits on a real timer, not on the platform's fake clock, so promises can settle without moving
 * the time limits of a recording.
 */
const settled = () => new Promise((done) => setTimeout(done));

function openInput(phone?: PhoneBridge) {
  const platform = fakePlatform(phone && { phone });
  const input = createVoiceInput(platform);
  return {
    platform,
    async start(language = 'en') {
      const report = vi.fn<VoiceReport>();
      const stop = input.capture(language, report);
      await settled();
      // An error is summed up by its code, any other report as kind and value, such as 'listening:
      // en-US'.
      const last = () => {
        const [kind, value, detail] = report.mock.lastCall ?? [];
        return kind === 'error' ? detail?.code : [kind, value].join(': ');
      };
      return { report, stop, last };
    },
  };
}

test('a browser tells the words as they come, and gives those that are final', async () => {
  const { start } = openInput();
  const { last } = await start();
  Recogniser.last.send('start');
  expect(last()).toBe('listening: en-US');
  // 'two' is not final yet: it shows in the running text, then the next list has '2000' in its
  // place. Only final words go into 'heard'.
  Recogniser.last.hear(['paid Bilal', true], ['two', false]);
  expect(last()).toBe('text: paid Bilal two');
  Recogniser.last.hear(['paid Bilal', true], ['2000', true]);
  Recogniser.last.send('end');
  expect(last()).toBe('heard: paid Bilal 2000');
});

test.for<[string, (heard: Recogniser) => unknown, string | undefined]>([
  ['silence', (heard) => heard.send('error', { error: 'no-speech' }), 'nothing: No speech recognized.'],
  ['a lost connection', (heard) => heard.send('error', { error: 'network' }), 'NETWORK_FAILURE'],
  ['a refused microphone', (heard) => heard.send('error', { error: 'not-allowed' }), 'PERMISSION_BLOCKED'],
  ['an answer without words', (heard) => heard.hear([undefined, true]), 'TRANSCRIPTION_FAILED'],
  ['a whole speech', (heard) => heard.hear(['a'.repeat(8_001), true]), 'TRANSCRIPTION_FAILED'],
])('%s ends the recording once', async ([, happen, expected]) => {
  const { last, report } = await openInput().start();
  Recogniser.last.send('start');
  happen(Recogniser.last);
  await settled();
  // An 'end' follows here even when the recording is already over, and it must not add another
  // closing report. The filter counts the three kinds that close a recording.
  Recogniser.last.send('end');
  expect(last()).toBe(expected);
  expect(report.mock.calls.filter(([kind]) => ['heard', 'nothing', 'error'].includes(kind))).toHaveLength(1);
});

test('one recording at a time, and none outlives its screen or its time', async () => {
  const { start, platform } = openInput();
  const first = await start();
  // The refused start leaves the first recording untouched, so the events below still go to the
  // first recogniser.
  expect((await start()).last()).toBe('CAPTURE_FAILED');
  Recogniser.last.send('start');
  send(platform.page, 'zarlen:route-change');
  expect(Recogniser.last.abort).toHaveBeenCalled();
  // Words that come after the abort are dropped, without an error or a 'nothing' either: the last
  // report stays 'listening'.
  Recogniser.last.hear(['late', true]);
  Recogniser.last.send('end');
  expect(first.last()).toBe('listening: en-US');

  // This start succeeds, so the route change has also freed the place for another recording.
  const second = await start('ur');
  Recogniser.last.send('start');
  await platform.advance(45_000);
  expect(second.last()).toBe('CAPTURE_TIMEOUT');
  expect((await start('roman')).last()).toBe('LANGUAGE_UNSUPPORTED');
});

test('a phone listens with its own service, in a language that it knows', async () => {
  const { bridge, controls } = fakePhone();
  controls.hear('بلال کو 2000 دیے');
  const { start } = openInput(bridge);
  const urdu = await start('ur');
  expect(urdu.report.mock.calls.map(([kind, value]) => [kind, value])).toContainEqual(['listening', 'ur-PK']);
  expect(urdu.last()).toBe('heard: بلال کو 2000 دیے');

  // The same bridge now offers en-IN alone, so Urdu, which worked a moment ago, must be refused.
  Object.assign(bridge.speech ?? {}, { languages: async () => ['en-IN'] });
  const { start: startElsewhere } = openInput(bridge);
  expect((await startElsewhere('ur')).last()).toBe('LANGUAGE_UNSUPPORTED');
  vi.stubGlobal('ZarlenPermissions', { ensurePermission: async () => 'blocked' });
  const refused = await startElsewhere('en');
  // Here the text of the report is checked and not its code, because it has to tell the person
  // where to allow the microphone.
  expect(refused.report.mock.lastCall?.[1]).toContain('Android Settings');
});
