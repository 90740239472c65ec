import { CodedError } from '../../packages/shared/coded-error.ts';
import { type PermissionName, runsOnPhone } from '../platform/phone-bridge.ts';
import type { Platform } from '../platform/platform.ts';
import { listen, send } from '../shared/events.ts';
import { publish } from '../shared/publish.ts';
import { askForPermission } from './settings/permissions-dialog.ts';
import { keepPermissionRows } from './settings/permissions-rows.ts';
import { STRINGS } from './settings/permissions-texts.ts';

/** Files come through the system's own picker, so they are never asked for. */
export type PermissionType = PermissionName | 'files';

/** `denied` may be asked again; `blocked` only the settings can change. */
export type PermissionState = 'granted' | 'prompt' | 'denied' | 'blocked' | 'unavailable' | 'not-needed';

export type PermissionAnswer = 'granted' | 'denied' | 'blocked';

/**
 * The only way to the camera and the microphone. They are asked for when the person taps what needs them, with the reason
 * first. Whoever asks keeps another way open: typing always works.
 */
export interface Permissions {
  status(type: PermissionType): Promise<PermissionState>;
  checkAll(): Promise<Record<PermissionType, PermissionState>>;
  /** The reason is one sentence; without it the usual one is shown. */
  ensurePermission(type: PermissionType, reason?: string): Promise<PermissionAnswer>;
  /** Fails with a code that begins with `PERMISSION_` and a message that names the other way. */
  openCamera(video?: MediaTrackConstraints | boolean, reason?: string): Promise<MediaStream>;
  openMicrophone(reason?: string): Promise<MediaStream>;
  /** False when there are none, as in a browser. */
  openAppSettings(): Promise<boolean>;
  /** Keeps the list of permissions in a settings screen until the returned function is called or the screen goes. */
  renderSettings(host: HTMLElement): () => void;
  readonly STRINGS: typeof STRINGS;
}

declare global {
  var ZarlenPermissions: Permissions | undefined;
}

/** What the browser offers; old ones lack either. */
type Media = Partial<Pick<Navigator, 'mediaDevices' | 'permissions'>>;

interface Outcome {
  answer: PermissionAnswer;
  stream?: MediaStream;
}

const ON_PHONE: Readonly<Record<string, PermissionState>> = {
  granted: 'granted',
  'prompt-with-rationale': 'denied',
  denied: 'blocked',
};
/** A browser remembers a refusal for the site. */
const IN_BROWSER: Readonly<Record<string, PermissionState>> = { granted: 'granted', denied: 'blocked' };

const NO_DEVICE = ['NotFoundError', 'OverconstrainedError'];
const NOT_ALLOWED = ['NotAllowedError', 'SecurityError'];

export function createPermissions({ page, phone }: Platform, media: Media = navigator): Permissions {
  const isPhone = phone !== null || runsOnPhone();
  const asked = new Map<PermissionName, Promise<PermissionAnswer>>();

  async function status(type: PermissionType): Promise<PermissionState> {
    if (!isDeviceType(type)) return 'not-needed';
    if (isPhone) {
      const states = await phone?.permissions?.check().catch(() => undefined);
      return states ? (ON_PHONE[states[type]] ?? 'prompt') : 'unavailable';
    }
    if (!media.mediaDevices?.getUserMedia) return 'unavailable';
    // Some browsers can't tell. Then the person is asked, and the browser decides.
    const found = await media.permissions?.query({ name: type }).catch(() => undefined);
    return IN_BROWSER[found?.state ?? ''] ?? 'prompt';
  }

  async function checkAll() {
    const [camera, microphone] = await Promise.all([status('camera'), status('microphone')]);
    return { camera, microphone, files: 'not-needed' } as const;
  }

  /** Asks the person, then lets `proceed` raise the system's own question. */
  async function ask(type: PermissionName, reason: string, proceed: () => Promise<Outcome>): Promise<Outcome> {
    const state = await status(type);
    if (state === 'granted') return { answer: 'granted' };
    if (state === 'unavailable') return { answer: 'denied' };
    if (state === 'blocked') return { answer: await sendToSettings(type) };
    const isWilling = await askForPermission({ title: STRINGS[type].ask, body: reason, primary: STRINGS.continue });
    if (!isWilling) return { answer: 'denied' };
    try {
      return await proceed();
    } finally {
      send(page, 'zarlen:permissions-changed');
    }
  }

  async function sendToSettings(type: PermissionName): Promise<PermissionAnswer> {
    let isGranted = false;
    const goes = await askForPermission({
      title: STRINGS[type].blocked,
      body: isPhone ? STRINGS.settingsHow : STRINGS.browserSettingsHow,
      note: STRINGS[type].fallback,
      primary: isPhone ? STRINGS.openSettings : STRINGS.continue,
      watch: (agree) =>
        listen(page, 'zarlen:permissions-changed', async () => {
          if ((await status(type)) !== 'granted') return;
          isGranted = true;
          agree();
        }),
    });
    if (isGranted) return 'granted';
    if (goes) await openAppSettings();
    return 'blocked';
  }

  async function openAppSettings(): Promise<boolean> {
    return (await phone?.permissions?.openSettings().catch(() => false)) ?? false;
  }

  /** The system's own question, without opening the device for good. */
  async function askSystem(type: PermissionName): Promise<Outcome> {
    try {
      if (isPhone) {
        const state = await phone?.permissions?.request(type);
        return { answer: answerFor(ON_PHONE[state ?? '']) };
      }
      const stream = await openDevice(type, true);
      for (const track of stream.getTracks()) track.stop();
      return { answer: 'granted' };
    } catch (error) {
      return { answer: isPhone || isNamed(error, NO_DEVICE) ? 'denied' : await refusalOf(type) };
    }
  }

  const refusalOf = async (type: PermissionName) => ((await status(type)) === 'blocked' ? 'blocked' : 'denied');

  function openDevice(type: PermissionName, constraints: MediaTrackConstraints | boolean): Promise<MediaStream> {
    if (!media.mediaDevices?.getUserMedia) throw new CodedError('UNAVAILABLE', STRINGS.unavailable);
    return media.mediaDevices.getUserMedia(type === 'camera' ? { video: constraints } : { audio: constraints });
  }

  /** In a browser the stream itself is the question, so it is asked for once and kept. */
  async function open(
    type: PermissionName,
    constraints: MediaTrackConstraints | boolean,
    reason: string = STRINGS[type].reason,
  ): Promise<MediaStream> {
    const { answer, stream } = await ask(type, reason, async () => {
      if (isPhone) return askSystem(type);
      try {
        return { answer: 'granted', stream: await openDevice(type, constraints) };
      } catch (error) {
        if (!isNamed(error, NOT_ALLOWED)) throw error;
        return { answer: await refusalOf(type) };
      }
    });
    if (stream) return stream;
    if (answer === 'granted') return openDevice(type, constraints);
    throw new CodedError(`PERMISSION_${answer.toUpperCase()}`, STRINGS[type].fallback);
  }

  async function ensurePermission(type: PermissionType, reason?: string): Promise<PermissionAnswer> {
    if (!isDeviceType(type)) return 'granted';
    const running =
      asked.get(type) ??
      ask(type, reason ?? STRINGS[type].reason, () => askSystem(type))
        .then(({ answer }) => answer)
        .finally(() => asked.delete(type));
    asked.set(type, running);
    return running;
  }

  // The person may be coming back from the settings.
  listen(page, 'visibilitychange', () => {
    if (page.document.visibilityState === 'visible') send(page, 'zarlen:permissions-changed');
  });

  return {
    status,
    checkAll,
    ensurePermission,
    openCamera: (video = true, reason) => open('camera', video, reason),
    openMicrophone: (reason) => open('microphone', true, reason),
    openAppSettings,
    renderSettings: (host) => keepPermissionRows(page, host, { isPhone, checkAll, ensurePermission, openAppSettings }),
    STRINGS,
  };
}

export const installPermissions = (platform: Platform) => publish('ZarlenPermissions', createPermissions(platform));

function isDeviceType(type: PermissionType): type is PermissionName {
  if (type === 'camera' || type === 'microphone') return true;
  if (type === 'files') return false;
  throw new Error(`Unknown permission: ${type}`);
}

const answerFor = (state: PermissionState | undefined): PermissionAnswer =>
  state === 'granted' || state === 'blocked' ? state : 'denied';

const isNamed = (error: unknown, names: readonly string[]) => error instanceof Error && names.includes(error.name);
