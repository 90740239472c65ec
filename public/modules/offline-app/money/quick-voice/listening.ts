/*
 * Runs one speech capture at a time and turns its reports into states of the sheet. A tap begins a
 * capture or asks the running one to finish; its reports reach `follow` only while `counts` holds,
 * and heard words go into the box and on to `keep`. Every halt raises `turn`, which outdates
 * whatever an earlier capture still reports.
 */
import { type Phrase, tell } from '../../../../core/phrases.ts';
import { type Capture, type CaptureSource, startCapture } from '../../../../services/commands/shell-qv-listen.ts';
import type { VoiceReport } from '../../../../shared/voice-services.ts';
import type { Shell } from '../../context.ts';
import { isActive, isWaiting, type VoiceFace } from './face.ts';

const ENGINES: Readonly<Record<CaptureSource, string>> = {
  device: 'Device / browser speech; support depends on device and language.',
  external: 'The server listens and writes it down, if that is switched on.',
};

/** What the sheet listens to. */
export interface VoiceListening {
  /** Rises with everything that the person begins anew: what was asked before counts no more. */
  turn(): number;
  isListening(): boolean;
  /** A tap on the microphone: begins, or ends it with what was heard. */
  toggle(): void;
  halt(): void;
}

export function voiceListening(
  { $, platform }: Shell,
  face: VoiceFace,
  keep: (words: string) => unknown,
): VoiceListening {
  const [status, engine] = [$('#qvStatus'), $('#qvEngine')];
  let turn = 0;
  let capture: Capture | null = null;

  function halt(): void {
    // Raised before the cancelling, so that a report sent from within `cancel` is already out of
    // date.
    turn += 1;
    const halted = capture;
    capture = null;
    try {
      halted?.cancel();
    } catch {
      // It had ended already.
    }
    if (face.state() !== 'idle') face.show('idle');
  }

  function begin(): void {
    if (isWaiting(face.state())) return;
    halt();
    const mine = turn;
    const generation = globalThis.ZarlenTenantSession?.generation();
    // A report is dropped once a newer turn has begun, the sheet has closed or the session has
    // changed, so late words can't land in another entry or session.
    const counts = () => turn === mine && face.isOpen() && globalThis.ZarlenTenantSession?.generation() === generation;
    face.label('started');
    face.show('requesting', ASKING);
    const from: CaptureSource = face.source?.value === 'external' ? 'external' : 'device';
    tell(engine, ENGINES[from]);
    const started = startCapture(platform, from, face.language, (...report) => {
      if (counts()) follow(...report);
    });
    // Some are over before they have begun.
    if (counts() && isActive(face.state())) capture = started;
  }

  const follow: VoiceReport = (kind, value, detail) => {
    const text = String(value ?? '');
    if (kind === 'checking') face.show('requesting', text);
    else if (kind === 'requesting') face.show('requesting', ASKING);
    else if (kind === 'processing') face.show('processing', 'Processing speech…');
    else if (kind === 'text') tell(status, ['Recognising: {words}', { words: text }]);
    else if (kind === 'listening') {
      face.show('recording', 'Recording… Tap the microphone to stop.');
      if (detail?.engine) tell(engine, detail.engine);
    } else if (kind === 'heard') {
      capture = null;
      // Has to come before the writing: the label depends on whether the box already held words,
      // and afterwards it would always speak of earlier ones.
      face.label('heard');
      face.write([face.words(), text].filter(Boolean).join('\n'));
      // Setting the value from code fires no `input` event, so the words must be kept explicitly
      // here.
      keep(face.box?.value ?? '');
      face.show('success', 'Recording transcribed. Review the words and draft.');
    } else if (kind !== 'level') {
      capture = null;
      face.label('failed');
      // Any kind not handled above, except `level`, ends the capture as a failure, and the kind
      // itself becomes the error code when the report brings none.
      face.show('error', text || 'No speech recognised. Retry or type.', detail?.code ?? kind);
    }
  };

  return {
    turn: () => turn,
    isListening: () => capture !== null,
    toggle() {
      if (globalThis.ZarlenBusinessAccess?.may('POST', '/ai-entry/transcribe') === false) {
        face.show('error', 'Speaking is switched off for this business or role. You can type.');
      } else if (face.state() !== 'recording') {
        begin();
      } else if (!capture?.finish()) {
        // Reached when there is no capture or it can't finish; otherwise the sheet waits for its
        // further reports.
        halt();
        face.show('idle', 'Stopped. Previous input is kept; retry or type.');
      }
    },
    halt,
  };
}

const ASKING: Phrase = 'Requesting microphone access…';
