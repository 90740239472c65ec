/*
 * Opens a dialog that takes barcodes from the camera or from a text field and hands both on
 * through the same function. Each start of the camera has its own abort controller; switching,
 * failing or closing ends it, and work that was waiting for that camera checks it before going on.
 * The status line has a resting phrase, which a found code covers for a moment. When the camera
 * can't be used the dialog stays open for typing.
 */
import { addStyle } from '../core/add-style.ts';
import type { Modal } from '../core/modal.ts';
import { part } from '../core/part.ts';
import { type PersonsPlace, personsPlace } from '../core/persons-place.ts';
import { inMarkup, type Phrase, say, tell } from '../core/phrases.ts';
import { html, icons, safeHtml, ui } from '../core.ts';
import { browserPlatform } from '../platform/browser-platform.ts';
import { documentLease } from '../services/document-delivery.ts';
import { type BarcodeReader, barcodeReader, stopTracks } from '../services/till/shell-pos-scanner.ts';
import { reasonOf } from '../shared/reason-of.ts';
import { onRelease } from '../shared/release-events.ts';
import look from '../styles/camera-scanner.css';

declare global {
  // The lamp of a phone's camera, which the browsers' own list of constraints leaves out.
  interface MediaTrackConstraintSet {
    torch?: boolean;
  }
}

export interface CameraScanner {
  readonly title?: string;
  /** Gets each code that was read or typed, without blanks around it. */
  onScan?(code: string): unknown;
}

type Tone = 'plain' | 'found' | 'problem';

/**
 * The shortest time between two looks at the picture. The loop itself runs with the frames of the
 * screen.
 */
const LOOK_EVERY_MS = 300;
/** One thing that lies before the camera isn't counted twice at once. */
const REST_AFTER_FIND_MS = 1200;
/**
 * A little shorter than the 1200 + 300 ms before the next look, so the invitation to scan is back
 * by then.
 */
const SHOW_FOUND_MS = 1400;

const UNAVAILABLE = 'Camera barcode scanning is unavailable here. Type the barcode below.';
/** What a browser says in its own English, by the name of the failure. */
const REASONS: Readonly<Record<string, string>> = {
  NotFoundError: 'This device has no camera',
  NotReadableError: 'Another app is using the camera',
};

/**
 * Reads barcodes by camera, or typed, one after the other until the person closes it. Opens nothing, and answers nothing,
 * while the book is locked.
 */
export function openCameraBarcodeScanner({
  title = 'Camera Barcode Scanner',
  onScan,
}: CameraScanner = {}): Modal | undefined {
  const isCurrent = documentLease();
  if (!isCurrent()) return undefined;
  addStyle(look);
  const { timers, clock } = browserPlatform();
  const closed = new AbortController();
  const dialog = ui.modal(markup(title), {
    small: true,
    // The signal goes first: whatever wakes up while the camera stops already finds the dialog
    // closed.
    onClose() {
      closed.abort();
      stopCamera();
    },
  });
  const { el, close } = dialog;
  // The listener ends with the dialog, through the same signal.
  onRelease(window, 'screen', close, { signal: closed.signal });

  const video = part<HTMLVideoElement>(el, 'video');
  const status = part(el, '[role="status"]');
  const torch = part<HTMLButtonElement>(el, '[data-torch]');
  const typed = part<HTMLInputElement>(el, 'input');
  const isOpen = () => !closed.signal.aborted && isCurrent();

  let facing: 'environment' | 'user' = 'environment';
  // Kept as a promise, so that switching the camera doesn't prepare the reader again.
  let reader: Promise<BarcodeReader> | undefined;
  let stream: MediaStream | undefined;
  /** Ends with each stop of the camera, and with it whatever still waits for that camera. */
  let run = new AbortController();
  // What the status line returns to after a found code.
  let rests: readonly [Phrase, Tone] = ['', 'plain'];
  let stopShowingFound = () => {};

  // Cancels the timer of an earlier find first, or it would soon replace the new phrase with an
  // old one.
  function show(phrase: Phrase, tone: Tone = 'plain'): void {
    stopShowingFound();
    status.dataset.tone = tone;
    tell(status, phrase);
  }

  function rest(phrase: Phrase, tone?: Tone): void {
    rests = [phrase, tone ?? 'plain'];
    show(...rests);
  }

  // For when the camera is out of reach: the reason stays in the status line, a touch keyboard is
  // allowed, and the person is led to the field.
  function typeInstead(place: PersonsPlace, phrase: Phrase, tone?: Tone): void {
    rest(phrase, tone);
    showKeyboard();
    place.leadTo(typed);
  }

  // May be called at any time, also with no camera running. It leaves the aborted controller in
  // place, and the next start makes a new one.
  function stopCamera(): void {
    run.abort();
    stopTracks(stream);
    stream = undefined;
    video.srcObject = null;
    torch.hidden = true;
    torch.ariaPressed = 'false';
  }

  async function startCamera(): Promise<void> {
    if (!isOpen()) return;
    stopCamera();
    run = new AbortController();
    // Taken now, because run is replaced by the next start. This start has to go by its own
    // signal, or it would take itself for the newer one after a wait.
    const { signal } = run;
    const isOver = () => signal.aborted || !isOpen();
    const place = personsPlace();
    rest('Starting camera...');
    try {
      reader ??= barcodeReader();
      const detector = await reader.catch(() => undefined);
      if (isOver()) return;
      const permissions = globalThis.ZarlenPermissions;
      if (!detector || !permissions) {
        // A failed reader is forgotten, so the next start tries afresh.
        reader = undefined;
        return typeInstead(place, UNAVAILABLE);
      }
      const size = { width: { ideal: 1280 }, height: { ideal: 720 } };
      const opened = await permissions.openCamera({ facingMode: { ideal: facing }, ...size });
      // The dialog may have closed or the camera been switched during the question for permission.
      // This stream isn't in the shared variable yet, so nobody else could stop it and the camera
      // would stay on.
      if (isOver()) return stopTracks(opened);
      // Stored before playing begins, so that stopCamera reaches it if that fails.
      stream = opened;
      video.srcObject = opened;
      await video.play();
      if (isOver()) return;
      rest('Camera active · Align barcode');
      torch.hidden = !hasTorch(opened);
      watch(detector, isOver);
    } catch (error) {
      // Stopping the camera can itself make a pending play fail. That is no news to the person.
      if (isOver()) return;
      stopCamera();
      // Such a refusal brings a message that is shown as it is, without the words about an
      // unavailable camera.
      const isRefused = error instanceof Error && 'code' in error && String(error.code).startsWith('PERMISSION_');
      if (isRefused) return typeInstead(place, error.message, 'problem');
      const { name = '', message = '' } = error instanceof Error ? error : {};
      // The known names come first, then the error's own message. What has no message, or isn't an
      // Error, is called a denied permission.
      const reason = REASONS[name] ?? ((message && reasonOf(error)) || 'Permission denied');
      typeInstead(place, ['Camera unavailable: {reason}', { reason: say(reason) }], 'problem');
    }
  }

  // Looks for codes until its run is over. The next frame is asked for only after a look has
  // ended, so two never overlap.
  function watch(detector: BarcodeReader, isOver: () => boolean): void {
    let next = 0;
    const lookAgain = async () => {
      if (isOver()) return;
      const now = clock.elapsed();
      if (now >= next && !video.paused && !video.ended) {
        // Counted from the beginning of the look. One that starts at 1000 and takes 400 ms is
        // followed by the next frame at once, since 1300 has passed.
        next = now + LOOK_EVERY_MS;
        // A picture that can't be read is followed by the next one.
        const [found] = await detector.detect(video).catch(() => []);
        // The camera may have been stopped during the look, and its last code is then dropped.
        if (isOver()) return;
        if (found) {
          handOver(found.rawValue);
          // After a find at 5000 the next look comes at 6500 at the earliest.
          next = clock.elapsed() + REST_AFTER_FIND_MS + LOOK_EVERY_MS;
        }
      }
      timers.nextFrame(lookAgain);
    };
    timers.nextFrame(lookAgain);
  }

  // Both ways of entering a code end here. Blank text is ignored, and so is anything that arrives
  // after closing or locking.
  function handOver(text: string): void {
    const code = text.trim();
    if (!isOpen() || !code) return;
    beep();
    show(['Scanned: {code}', { code }], 'found');
    // Set after show, which would otherwise cancel it. With a camera running the line then invites
    // the next scan; without one it returns to the resting phrase, such as why there is no camera.
    stopShowingFound = timers.after(SHOW_FOUND_MS, () => {
      if (!isOpen()) return;
      if (stream) rest('Align barcode to scan another item');
      else show(...rests);
    });
    // Comes last, so the sound and the status line don't wait for the receiver. Its result isn't
    // awaited.
    onScan?.(code);
  }

  async function switchTorch(): Promise<void> {
    const [track] = stream?.getVideoTracks() ?? [];
    // The button's pressed state is the only record of the lamp.
    const isWanted = torch.ariaPressed !== 'true';
    try {
      await track?.applyConstraints({ advanced: [{ torch: isWanted }] });
      // If the camera was switched during the wait, its track has ended and stopCamera has already
      // reset the button. It must not be set again for a lamp that is gone.
      if (track?.readyState === 'live') torch.ariaPressed = String(isWanted);
    } catch {
      // The camera keeps its lamp as it is, and so does the button.
    }
  }

  // The field has the focus for scanners that type. Only whoever touches it wants a phone's keyboard over the picture.
  const showKeyboard = () => typed.setAttribute('inputmode', 'text');
  typed.addEventListener('pointerdown', showKeyboard);
  part(el, 'form').addEventListener('submit', (event) => {
    event.preventDefault();
    const code = typed.value;
    // Emptied at once, so that a scanner that types can begin with the next code.
    typed.value = '';
    handOver(code);
  });
  part(el, '[data-switch]').addEventListener('click', () => {
    // The side is only an ideal in the request, so a device with a single camera can still open
    // that one.
    facing = facing === 'user' ? 'environment' : 'user';
    void startCamera();
  });
  torch.addEventListener('click', () => void switchTorch());

  // A scanner that types is heard at once, also after the question for the camera.
  typed.focus();
  // Not awaited: the caller gets the dialog while the camera is still starting.
  void startCamera();
  return dialog;
}

/**
 * Not every browser can tell what a track is able to do. Without an answer the button stays
 * hidden.
 */
function hasTorch(stream: MediaStream): boolean {
  const abilities = stream.getVideoTracks()[0]?.getCapabilities?.() ?? {};
  return 'torch' in abilities && Boolean(abilities.torch);
}

/**
 * A quiet tone of 880 Hz for 0.12 seconds. The audio context is closed when it ends, or each scan
 * would leave one open.
 */
function beep(): void {
  try {
    const sound = new AudioContext();
    const tone = sound.createOscillator();
    const volume = sound.createGain();
    tone.frequency.value = 880;
    volume.gain.value = 0.1;
    tone.connect(volume).connect(sound.destination);
    tone.addEventListener('ended', () => void sound.close());
    tone.start();
    tone.stop(sound.currentTime + 0.12);
  } catch {
    // The code is on the screen as well.
  }
}

/**
 * The script finds its parts by the data attributes, the status role and the element names, so
 * these have to stay. The text field starts with inputmode "none", which keeps a phone's keyboard
 * down although the field has the focus.
 */
const markup = (title: string) => html`<div class="dialog">
  <header class="dialog__head">
    <h2>${safeHtml(icons.camera)} ${inMarkup(title)}</h2>
    <button type="button" class="icon-btn" data-close aria-label="${say('Close')}">${safeHtml(icons.x)}</button>
  </header>
  <div class="scanner"><video playsinline muted></video></div>
  <p class="scanner__status" role="status">${inMarkup('Position physical barcode inside the target box')}</p>
  <div class="scanner__ways">
    <button type="button" class="btn" data-switch title="${say('Switch Front/Back Camera')}">${safeHtml(icons.swap)}${inMarkup('Switch Camera')}</button>
    <button type="button" class="btn" data-torch hidden aria-pressed="false" title="${say('Toggle Flashlight')}">${safeHtml(icons.sun)}${inMarkup('Torch')}</button>
  </div>
  <form class="scanner__typed" autocomplete="off">
    <label class="f">${inMarkup('Or Enter Barcode Manually')}<input name="code" inputmode="none" autocomplete="off" data-no-voice data-no-draft
      placeholder="${say('Type or scan with USB scanner...')}"></label>
    <button type="submit" class="btn btn--primary">${inMarkup('Submit')}</button>
  </form>
</div>`;
