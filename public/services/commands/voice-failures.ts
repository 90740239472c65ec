/*
 * Turns codes and thrown errors from speech capture into one failure shape: a code, a sentence for
 * the person and whether a retry makes sense. voiceFailure looks up a code that is already known.
 * permissionFailure first finds the code, going from the most exact sign to the vaguest: the
 * error's own code, its name, then patterns in its text. It is asynchronous because a refusal in
 * the browser may need a look at the permission's status.
 */
import type { VoiceFailure } from '../../shared/voice-services.ts';

/**
 * The keys of the messages are the codes, so a new code comes with its sentence.
 */
export type VoiceFailureCode = keyof typeof MESSAGES;

const MESSAGES = {
  PERMISSION_DENIED: 'Microphone access was denied. Tap the microphone to retry, or type.',
  PERMISSION_BLOCKED:
    'Microphone access is blocked. Enable it in this site’s browser permissions, then return and tap the microphone to retry, or type.',
  CAPTURE_UNSUPPORTED: 'Speaking doesn’t work here. Type instead.',
  INSECURE_CONTEXT: 'Microphone access requires HTTPS or a trusted local app. Open the HTTPS app, or type.',
  LANGUAGE_UNSUPPORTED: 'This device doesn’t understand this language. You can type, Roman Urdu too.',
  NETWORK_FAILURE: 'The speech service could not be reached. Check your connection, retry, or type.',
  TRANSCRIPTION_FAILED: 'Speech could not be transcribed. Retry or type; your previous input is kept.',
  CAPTURE_FAILED: 'The microphone could not record. Retry or type.',
  PERMISSION_TIMEOUT:
    'Microphone permission did not finish. Close any permission prompt, then retry, or type. No recording was accepted.',
  CAPTURE_START_TIMEOUT: 'The speech service did not start. Check device speech availability, then retry, or type.',
  CAPTURE_TIMEOUT: 'That took too long. Your earlier words are kept: try again, or type.',
  MICROPHONE_UNAVAILABLE: 'No microphone is available. Connect one, then retry, or type.',
  CAPTURE_INTERRUPTED: 'Recording was interrupted. Retry or type; your previous input is kept.',
} as const;

/**
 * Takes the place of the blocked message on a phone, where the setting lies in the system and not
 * in the browser.
 */
const BLOCKED_ON_PHONE =
  'Microphone access is blocked. Enable it in Android Settings → Apps → Zarlen → Permissions → Microphone, then return here.';

/**
 * Trying again can't help with these, so `retry` is false for them and true for any other code,
 * unknown ones included.
 */
const FINAL: readonly string[] = [
  'PERMISSION_BLOCKED',
  'CAPTURE_UNSUPPORTED',
  'INSECURE_CONTEXT',
  'LANGUAGE_UNSUPPORTED',
];

/**
 * An unknown code is kept as it came but borrows the transcription message: `AI_NOT_CONFIGURED`
 * returns with that code, the sentence of `TRANSCRIPTION_FAILED` and `retry` true.
 */
export function voiceFailure(code: string, environment: 'android' | 'browser' = 'browser'): VoiceFailure {
  // `Object.hasOwn` keeps inherited names such as `toString` from passing as codes.
  const known = Object.hasOwn(MESSAGES, code) ? (code as VoiceFailureCode) : 'TRANSCRIPTION_FAILED';
  const isPhoneBlocked = code === 'PERMISSION_BLOCKED' && environment === 'android';
  return { code, message: isPhoneBlocked ? BLOCKED_ON_PHONE : MESSAGES[known], retry: !FINAL.includes(code) };
}

const BY_NAME: Readonly<Record<string, VoiceFailureCode>> = {
  NotFoundError: 'MICROPHONE_UNAVAILABLE',
  AbortError: 'CAPTURE_INTERRUPTED',
};

/**
 * The first match wins, so the order counts: a text with both "server" and "audio" becomes
 * `NETWORK_FAILURE`.
 */
const BY_TEXT: readonly (readonly [pattern: RegExp, code: VoiceFailureCode])[] = [
  [/network|server|connection/i, 'NETWORK_FAILURE'],
  [/language/i, 'LANGUAGE_UNSUPPORTED'],
  [/audio|microphone/i, 'CAPTURE_FAILED'],
];

/** What an error of the microphone or of the recogniser means. */
export async function permissionFailure(error: unknown, isPhone: boolean): Promise<VoiceFailure> {
  const environment = isPhone ? 'android' : 'browser';
  // `Object` turns null or undefined into an empty object, which can be taken apart without
  // throwing.
  const { code, name = '', message, error: reason }: Partial<Record<string, unknown>> = Object(error);
  if (code === 'PERMISSION_BLOCKED' || code === 'PERMISSION_DENIED') return voiceFailure(code, environment);
  const known = BY_NAME[String(name)];
  if (known) return voiceFailure(known, environment);
  // Keeps the code `CAPTURE_FAILED` but says more than its usual message, as the name tells that
  // the device couldn't be opened.
  if (name === 'NotReadableError') {
    const sentence = 'The microphone could not open. Close any other app using it, then retry, or type.';
    return { ...voiceFailure('CAPTURE_FAILED', environment), message: sentence };
  }
  // A recognition error event may have an empty message; its `error`, such as "not-allowed", is
  // read then.
  const text = String(message || reason || error);
  if (name === 'NotAllowedError' || /permission|denied|not.allowed/i.test(text)) {
    // Only the browser is asked whether the refusal is lasting. On a phone, or when the status
    // can't be had, it counts as denied, which leaves a retry open.
    const status = isPhone ? '' : await globalThis.ZarlenPermissions?.status('microphone').catch(() => '');
    return voiceFailure(status === 'blocked' ? 'PERMISSION_BLOCKED' : 'PERMISSION_DENIED', environment);
  }
  const [, found = 'TRANSCRIPTION_FAILED'] = BY_TEXT.find(([pattern]) => pattern.test(text)) ?? [];
  return voiceFailure(found, environment);
}
