import { answerOf } from '../../core/answer-of.ts';
import { element } from '../../core/element.ts';
import { type Phrase, tell } from '../../core/phrases.ts';
import type { Platform } from '../../platform/platform.ts';
import { listen } from '../../shared/events.ts';
import { publish } from '../../shared/publish.ts';
import { localKeys } from '../../shared/storage-keys.ts';
import { fiscalToday } from '../fiscal-date.ts';

/** Says when the device has another day than the server: whatever is sold and entered there is saved under it. */
export interface DeviceDate {
  /** Takes in the time that an answer of the server bears. */
  noteAnswer(answer: Response): void;
}

declare global {
  var ZarlenDeviceDate: DeviceDate | undefined;
}

/** Few clocks are quite right, and an answer takes its time: around midnight that is no wrong date. */
const TOLERATED_MS = 45 * 60_000;
const KEPT_EVERY_MS = 60 * 60_000;

export function createDeviceDate({ clock, page, storage: { local } }: Platform): DeviceDate {
  let keptTime = Number(local.read(localKeys.serverTimeLast)) || 0;
  /** The days that were last compared aloud: nobody reads it twice. */
  let told = '';
  let notice: HTMLDialogElement | undefined;

  function judge(isWrong: boolean, time: number, message: string): void {
    // Mostly nothing is wrong, and at the sign-in a browser's first calendar costs as much as the answer.
    const [shown, right] = isWrong ? [fiscalToday(clock.now()), fiscalToday(time)] : ['', ''];
    const days = shown !== right ? `${shown} ${right}` : '';
    if (days === told) return;
    told = days;
    notice?.close();
    notice = days ? sayWrongDate([message, { shown, right }]) : undefined;
  }

  // After a power cut some devices begin years ago, and without a connection nothing sets them right.
  listen(page, 'zarlen:book-ready', () => {
    if (keptTime - clock.now() > TOLERATED_MS) judge(true, keptTime, SET_BACK);
  });

  return {
    noteAnswer({ headers }) {
      // A page of a network in between has a clock of its own.
      const time = headers.get('content-type')?.includes('application/json')
        ? Date.parse(headers.get('date') ?? '')
        : NaN;
      if (Number.isNaN(time)) return;
      if (Math.abs(time - keptTime) > KEPT_EVERY_MS) {
        keptTime = time;
        local.write(localKeys.serverTimeLast, String(time));
      }
      judge(Math.abs(time - clock.now()) > TOLERATED_MS, time, WRONG);
    },
  };
}

export const installDeviceDate = (platform: Platform) => publish('ZarlenDeviceDate', createDeviceDate(platform));

const WRONG = 'By this device’s clock today is {shown}, but it is {right}.';
const SET_BACK = 'By this device’s clock today is {shown}, but it has been {right} already.';

function sayWrongDate(message: Phrase): HTMLDialogElement {
  const text = element('p', { id: 'deviceDateText' });
  tell(
    text,
    message,
    'Sales and entries are saved under the device’s day. Set its date, time and time zone right first.',
  );
  const title = element('h2', { id: 'deviceDateTitle' });
  tell(title, 'This device has a wrong date');
  const close = element('button', { class: 'btn btn--primary' });
  tell(close, 'Close');
  const form = element(
    'form',
    { class: 'dialog', method: 'dialog' },
    title,
    text,
    element('div', { class: 'dialog__actions' }, close),
  );
  const dialog = element(
    'dialog',
    { role: 'alertdialog', tabindex: '-1', 'aria-labelledby': title.id, 'aria-describedby': text.id },
    form,
  );
  void answerOf(dialog);
  // On the button, the Enter of a scanner would close it unread.
  dialog.focus();
  return dialog;
}
