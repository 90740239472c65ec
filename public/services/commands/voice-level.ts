import type { Platform } from '../../platform/platform.ts';

/** How loud it is at the microphone, and whether somebody has spoken. */
export interface Level {
  /** True as well where the loudness can't be told: then everything is worth writing down. */
  heardVoice(): boolean;
  end(): void;
}

interface Listener {
  /** Tells the loudness, from 0 to 1, ten times a second. */
  tell(level: number): void;
  /** The person has finished, or says nothing. */
  stop(): void;
}

const EVERY_MS = 100;
const SAMPLES = 512;
const VOICE = 0.12;
const PAUSE_MS = 1_600;
const FIRST_WORD_MS = 8_000;
/** A meter that reads nothing at all for so long is paused by the browser. */
const DEAF_MS = 1_200;

export function followLevel({ clock, timers }: Platform, stream: MediaStream, { tell, stop }: Listener): Level {
  const startedAt = clock.elapsed();
  let heardVoice = false;
  let quietSince: number | undefined;
  let loudest = 0;
  let audio: AudioContext | undefined;
  let stopTimer = () => {};

  function look(analyser: AnalyserNode, samples: Uint8Array<ArrayBuffer>): void {
    analyser.getByteTimeDomainData(samples);
    const level = loudness(samples);
    const now = clock.elapsed();
    tell(level);
    loudest = Math.max(loudest, level);
    if (loudest === 0 && now - startedAt > DEAF_MS) {
      heardVoice = true;
      stopTimer();
    } else if (level > VOICE) {
      heardVoice = true;
      quietSince = undefined;
    } else if (heardVoice) {
      quietSince ??= now;
      if (now - quietSince > PAUSE_MS) stop();
    } else if (now - startedAt > FIRST_WORD_MS) {
      stop();
    }
  }

  try {
    audio = new AudioContext();
    const analyser = audio.createAnalyser();
    analyser.fftSize = SAMPLES;
    audio.createMediaStreamSource(stream).connect(analyser);
    const samples = new Uint8Array(SAMPLES);
    stopTimer = timers.every(EVERY_MS, () => look(analyser, samples));
  } catch {
    heardVoice = true;
  }
  return {
    heardVoice: () => heardVoice,
    end() {
      stopTimer();
      void audio?.close().catch(() => {});
    },
  };
}

function loudness(samples: Uint8Array): number {
  const squares = samples.reduce((sum, sample) => sum + ((sample - 128) / 128) ** 2, 0);
  return Math.min(1, Math.sqrt(squares / samples.length) * 6);
}
