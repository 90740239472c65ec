/*
 * Takes one recording at a time and turns it into words, through the phone's recogniser or the
 * browser's. capture makes a take and passes it to one of two listening functions, which hand back
 * an engine and report through the take. The first outcome, be it words, silence or a failure,
 * ends the take, stops its timer and releases the engine. The running stop function is held both
 * here and on the global object, so that a second recording is refused. Leaving the screen or
 * hiding the page ends a take without a report.
 */
import { LONGEST_INSTRUCTION } from '../../../packages/shared/text-lengths.ts';
import type { SpeechRecogniser } from '../../platform/phone-bridge.ts';
import type { Platform } from '../../platform/platform.ts';
import { listen } from '../../shared/events.ts';
import { publish } from '../../shared/publish.ts';
import { onRelease } from '../../shared/release-events.ts';
import type { StopCapture, VoiceFailure, VoiceInput, VoiceReport } from '../../shared/voice-services.ts';
import { offerFieldMicrophones } from './field-microphones.ts';
import { permissionFailure, type VoiceFailureCode, voiceFailure } from './voice-failures.ts';
import { createVoiceReview } from './voice-review.ts';

declare global {
  /** Ends the one recording of the page, whoever makes it. */
  var __zarlenActiveAudioCapture: (() => void) | null | undefined;
  var SpeechRecognition: BrowserRecognition | undefined;
  var webkitSpeechRecognition: BrowserRecognition | undefined;
}

/** The browser's own recogniser, as far as it is used. */
interface BrowserRecognition {
  new (): BrowserRecogniser;
  available?(options: { langs: string[]; processLocally: boolean }): Promise<string>;
}

interface BrowserRecogniser extends EventTarget {
  lang: string;
  interimResults: boolean;
  continuous: boolean;
  processLocally?: boolean;
  start(): void;
  stop(): void;
  abort(): void;
}

/**
 * Typed loosely because the values are checked as they arrive; a result without `isFinal` counts
 * as final.
 */
type Results = ArrayLike<ArrayLike<{ transcript?: unknown }> & { isFinal?: boolean }>;

/**
 * Bounds the steps before listening, and again the wait for words after `finish`.
 */
const START_MS = 15_000;
const LISTEN_MS = 45_000;

/** One recording under way. Once it is over, whatever still arrives is dropped. */
interface Take {
  /**
   * In order of preference; empty when speech can't be used for the language.
   */
  readonly locales: readonly string[];
  report: VoiceReport;
  /** Fails the take after that time; replaces the limit that runs. */
  limit(ms: number, code: VoiceFailureCode): void;
  unlimited(): void;
  /** The answer, unless the take is over: then the rest of the work ends here. */
  still<Answer>(answer: Promise<Answer>): Promise<Answer>;
  hear(words: string): void;
  fail(failure: VoiceFailureCode | VoiceFailure): void;
}

/** What can be done to the recogniser of a take. */
interface Engine {
  /**
   * Asks the recogniser to finish; the take goes on until its words arrive.
   */
  stop(): void;
  /**
   * Runs whenever a take ends, after success too, so it has to bear a recogniser that has already
   * stopped.
   */
  release(): void;
}

/**
 * Thrown by `still` to unwind a listening function whose take has ended. The catch in `capture`
 * sees `isOver` and reports nothing.
 */
const OVER = Symbol('over');

interface Browser extends Partial<Pick<Navigator, 'mediaDevices'>> {
  /** Who built the browser, as Chromium tells it. */
  readonly userAgentData?: { readonly brands: readonly { readonly brand: string }[] };
}

/** Only these come with speech of their own. Any other Chromium ends the whole page when it is asked for it. */
const hasOwnSpeech = ({ userAgentData }: Browser): boolean =>
  userAgentData?.brands.some(({ brand }) => brand === 'Google Chrome' || brand === 'Microsoft Edge') ?? false;

export function createVoiceInput(platform: Platform, browser: Browser = globalThis.navigator ?? {}): VoiceInput {
  const { timers, network, page, phone } = platform;
  const environment = phone ? 'android' : 'browser';
  let active: (() => void) | null = null;
  /** The phone's recogniser must have stopped before it starts again. */
  let stopped: Promise<unknown> = Promise.resolve();

  // Returns a function that cancels silently, with a `finish` on it that asks for the words. When
  // refused, the caller gets a function that does nothing and has no `finish`, so it can't end the
  // other recording by mistake.
  function capture(language: string, tell: VoiceReport): StopCapture {
    if (active || globalThis.__zarlenActiveAudioCapture) {
      tell('error', 'Another recording is already active. Stop it first.', voiceFailure('CAPTURE_FAILED'));
      return () => {};
    }
    let isOver = false;
    let engine: Engine | null = null;
    let stopLimit = () => {};

    // `isOver` is set before the engine is released, so events set off by the release are dropped.
    // The global is cleared only if it still holds this take's own stop.
    function stop(): void {
      if (isOver) return;
      isOver = true;
      stopLimit();
      engine?.release();
      active = null;
      if (globalThis.__zarlenActiveAudioCapture === stop) globalThis.__zarlenActiveAudioCapture = null;
    }

    // Stops before telling: by the time the caller hears the outcome, the slot is free and it may
    // start another recording from within its report.
    const end: VoiceReport = (...report) => {
      if (isOver) return;
      stop();
      tell(...report);
    };

    const take: Take = {
      locales: localesFor(language),
      report: (...report) => {
        if (!isOver) tell(...report);
      },
      limit(ms, code) {
        stopLimit();
        stopLimit = timers.after(ms, () => take.fail(code));
      },
      unlimited: () => stopLimit(),
      // Checks after the wait, not before, because the take can end while the answer is under way.
      // A rejection passes through unchanged.
      async still(answer) {
        const given = await answer;
        if (isOver) throw OVER;
        return given;
      },
      // Blank words are reported as `nothing`, not as an error. Overlong words fail as a whole and
      // aren't cut, since a shortened entry could mean something else.
      hear(words) {
        const heard = words.trim();
        if (heard.length > LONGEST_INSTRUCTION) take.fail('TRANSCRIPTION_FAILED');
        else if (heard) end('heard', heard);
        else end('nothing', 'No speech recognized.');
      },
      fail(failure) {
        const known = typeof failure === 'string' ? voiceFailure(failure, environment) : failure;
        end('error', known.message, known);
      },
    };

    async function run(): Promise<void> {
      // Roman Urdu has no locales and ends here, before any permission is asked for.
      if (take.locales.length === 0) return take.fail('LANGUAGE_UNSUPPORTED');
      if (!phone && !globalThis.isSecureContext) return take.fail('INSECURE_CONTEXT');
      take.report('checking', 'Checking speech availability…');
      take.limit(START_MS, 'CAPTURE_START_TIMEOUT');
      // Kept in `capture` so that stop and finish can reach the recogniser; until this is called
      // there is nothing to release.
      const use = (made: Engine) => {
        engine = made;
      };
      if (phone?.speech) await listenOnPhone(take, phone.speech, use);
      else if (phone) take.fail('CAPTURE_UNSUPPORTED');
      else await listenInBrowser(take, use);
    }

    // Claimed before `run` starts, so a second call in the same tick is already refused.
    active = stop;
    globalThis.__zarlenActiveAudioCapture = stop;
    // The caller gets its stop before the first report.
    Promise.resolve()
      .then(run)
      .catch(async (error) => {
        // The take may end while the failure is being worked out; `fail` goes through `end`, which
        // checks once more.
        if (!isOver) take.fail(await permissionFailure(error, phone !== null));
      });
    return Object.assign(stop, {
      // Before the recogniser is handed over there are no words to wait for, so the take fails as
      // interrupted. Otherwise it stays open, under a fresh limit, until the recogniser answers.
      finish() {
        if (isOver) return;
        take.report('processing', 'One moment…');
        take.limit(START_MS, 'CAPTURE_START_TIMEOUT');
        try {
          if (engine) engine.stop();
          else take.fail('CAPTURE_INTERRUPTED');
        } catch {
          take.fail('CAPTURE_INTERRUPTED');
        }
      },
    });
  }

  async function listenOnPhone(take: Take, speech: SpeechRecogniser, use: (engine: Engine) => void): Promise<void> {
    // Waits until the stop of the previous take has settled, within the start limit.
    await take.still(stopped);
    if (!(await take.still(speech.available()))) return take.fail('CAPTURE_UNSUPPORTED');
    // The person reads the reason first, and takes as long as it needs.
    take.report('requesting');
    take.unlimited();
    // Without the permission service the answer is `denied`, so the recogniser isn't started.
    const permission = await take.still(
      globalThis.ZarlenPermissions?.ensurePermission('microphone') ?? Promise.resolve('denied'),
    );
    if (permission !== 'granted') {
      return take.fail(permission === 'blocked' ? 'PERMISSION_BLOCKED' : 'PERMISSION_DENIED');
    }
    take.report('checking', 'Checking speech language…');
    take.limit(START_MS, 'CAPTURE_START_TIMEOUT');
    // An empty or failed list means the languages are unknown, and the first locale is tried. With
    // a list, the first match wins regardless of case: for Urdu, a phone that knows only "ur-in"
    // gets `ur-IN`.
    const known = (await take.still(speech.languages().catch(() => []))).map((locale) => locale.toLowerCase());
    const locale = take.locales.find((one) => known.length === 0 || known.includes(one.toLowerCase()));
    if (!locale) return take.fail('LANGUAGE_UNSUPPORTED');

    use({
      stop: () => void speech.stop().catch(() => take.fail('CAPTURE_INTERRUPTED')),
      // Joins the stop to the chain that the next take awaits. The catch keeps one failed stop
      // from failing the takes after it.
      release() {
        stopped = stopped.then(() => speech.stop()).catch(() => {});
      },
    });
    take.limit(LISTEN_MS, 'CAPTURE_TIMEOUT');
    take.report('listening', locale, { engine: 'Android speech service; availability depends on this device' });
    // Settles only when the phone has finished listening. An answer with a status is thrown, so
    // that `permissionFailure` finds the code from its message.
    const answer = await take.still(speech.start(locale));
    if ('status' in answer) throw new Error(answer.message || 'Native transcription failed');
    const [words] = answer.matches;
    if (typeof words === 'string') take.hear(words);
    else take.fail('TRANSCRIPTION_FAILED');
  }

  async function listenInBrowser(take: Take, use: (engine: Engine) => void): Promise<void> {
    const Recognition = globalThis.SpeechRecognition ?? globalThis.webkitSpeechRecognition;
    const [locale = ''] = take.locales;
    if (!Recognition) return take.fail('CAPTURE_UNSUPPORTED');
    // Asks whether the speech can be understood on the device. A browser not on the list, one
    // without `available` and a failed question all count as no, and then a connection is
    // required.
    const local = hasOwnSpeech(browser)
      ? Recognition.available?.({ langs: [locale], processLocally: true }).catch(() => '')
      : undefined;
    const isLocal = (await take.still(local ?? Promise.resolve(''))) === 'available';
    if (!isLocal && !network.online()) return take.fail('NETWORK_FAILURE');

    // Closing is part of the awaited chain, so the stream is closed even when permission comes
    // after the take has ended.
    if (browser.mediaDevices?.getUserMedia) {
      take.report('requesting');
      take.limit(START_MS, 'PERMISSION_TIMEOUT');
      // Opened only to settle the permission: the recogniser opens it again.
      await take.still(openMicrophone().then(closeStream));
    }
    take.report('checking', 'Starting speech recognition…');
    take.limit(START_MS, 'CAPTURE_START_TIMEOUT');
    const recogniser = new Recognition();
    Object.assign(recogniser, { lang: locale, interimResults: true, continuous: false });
    if (isLocal) recogniser.processLocally = true;
    // Handed over before the start, so that a take ended from here on can abort the recogniser.
    use({
      stop: () => recogniser.stop(),
      release() {
        try {
          recogniser.abort();
        } catch {
          // It had ended already.
        }
      },
    });
    // The listeners are in place before `start`, or an early event could be missed.
    followBrowser(take, recogniser, locale, isLocal);
    recogniser.start();
  }

  // Both handlers look up `active` when they run, so they serve whichever take is under way and do
  // nothing between takes.
  onRelease(page, 'screen', () => active?.());
  listen(page, 'visibilitychange', () => {
    if (page.document.visibilityState === 'hidden') active?.();
  });

  return {
    open: createVoiceReview(platform, capture),
    capture,
    microphone: openMicrophone,
    localesFor,
    failure: voiceFailure,
    permissionFailure,
  };
}

export function installVoiceInput(platform: Platform): void {
  const { open } = publish('ZarlenVoiceInput', createVoiceInput(platform));
  offerFieldMicrophones(platform, open);
}

/**
 * The plain error thrown here contains the word "microphone", from which `permissionFailure`
 * derives `CAPTURE_FAILED`.
 */
async function openMicrophone(): Promise<MediaStream> {
  if (globalThis.ZarlenPermissions) return globalThis.ZarlenPermissions.openMicrophone();
  throw new Error('The microphone doesn’t work here.');
}

/**
 * Anything that is neither "roman" nor begins with "ur" gets the English locales. The browser uses
 * only the first of the list, while the phone picks the first it knows.
 */
function localesFor(language: string): readonly string[] {
  if (language === 'roman') return [];
  return /^ur/i.test(language) ? ['ur-PK', 'ur-IN', 'ur'] : ['en-US', 'en-IN', 'en-PK'];
}

/**
 * Codes missing here end as `TRANSCRIPTION_FAILED`, apart from `no-speech` and `not-allowed`,
 * which are handled before the lookup.
 */
const ERRORS: Readonly<Record<string, VoiceFailureCode>> = {
  network: 'NETWORK_FAILURE',
  'audio-capture': 'CAPTURE_FAILED',
  'language-not-supported': 'LANGUAGE_UNSUPPORTED',
  'service-not-allowed': 'CAPTURE_UNSUPPORTED',
};

function followBrowser(take: Take, recogniser: BrowserRecogniser, locale: string, isLocal: boolean): void {
  let words = '';
  // An `end` event follows an error, and may come while `permissionFailure` is still waiting.
  // Without this flag it would report that nothing was heard and hide the refusal.
  let hasFailed = false;
  recogniser.addEventListener('start', () => {
    // The listening time counts from the recogniser's own start event; until then the start limit
    // applies.
    take.limit(LISTEN_MS, 'CAPTURE_TIMEOUT');
    const engine = isLocal
      ? 'Your device listens. Nothing is sent'
      : 'Browser speech; may use the browser’s online service';
    take.report('listening', locale, { engine });
  });
  recogniser.addEventListener('result', (event) => {
    const { results } = event as Event & { results: Results };
    const parts = Array.from(results, (result) => ({ text: result[0]?.transcript, isFinal: result.isFinal !== false }));
    if (parts.length === 0 || parts.some(({ text }) => typeof text !== 'string')) {
      return take.fail('TRANSCRIPTION_FAILED');
    }
    const join = (some: typeof parts) =>
      some
        .map(({ text }) => text)
        .join(' ')
        .trim();
    // The results hold the whole session, so both texts are rebuilt and not appended to. With a
    // final "Paid Bilal" and an unsettled "2000", the report shows "Paid Bilal 2000" while `words`
    // holds "Paid Bilal".
    const soFar = join(parts);
    if (soFar.length > LONGEST_INSTRUCTION) return take.fail('TRANSCRIPTION_FAILED');
    words = join(parts.filter(({ isFinal }) => isFinal));
    if (parts.some(({ isFinal }) => !isFinal)) take.report('text', soFar);
  });
  recogniser.addEventListener('error', async (event) => {
    hasFailed = true;
    const { error } = event as Event & { error: string };
    if (error === 'no-speech') take.hear('');
    else if (error === 'not-allowed') take.fail(await permissionFailure(event, false));
    else take.fail(ERRORS[error] ?? 'TRANSCRIPTION_FAILED');
  });
  // Final words are handed over only here, once no more can come; if none were settled, `hear`
  // reports `nothing`.
  recogniser.addEventListener('end', () => {
    if (!hasFailed) take.hear(words);
  });
}

/**
 * Stops each track, which lets go of the microphone.
 */
export function closeStream(stream: MediaStream): void {
  for (const track of stream.getTracks()) track.stop();
}
