import { afterQuiet } from '../../platform/after-quiet.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';

/** Between two keys of a scanner. A hand takes longer, but for a slip of two fingers. */
const SCANNER_MS = 35;

/** Whoever has typed an amount takes longer than this to scan something. */
const PAUSE_MS = 100;
/** From key to key, on average and up to Enter. No hand types a whole amount so quickly. */
const CODE_MS = 50;
/** Three figures are typed as quickly by a key for 000. */
const SHORTEST_CODE = 4;
/** Amounts of so many figures are rare, and no hand types one without a pause: here a slow scanner counts, too. */
const LONG_CODE = 8;

/** Whether a key ends what was scanned: behind a code, some scanners type Tab. */
export const endsCode = (key: string, code: string): boolean =>
  key === 'Enter' || (key === 'Tab' && code.length >= SHORTEST_CODE);

/**
 * Tells a code that was scanned into an amount from the figures before it. Their pace alone says which is which: 500 and the
 * twelve digits of a UPC read like 50 and thirteen.
 */
export function scansIntoAmounts() {
  let run = { code: '', began: 0, last: Number.NEGATIVE_INFINITY, undo(_: HTMLInputElement) {} };
  return {
    /** Hears each key that writes something, before it is written. */
    hear({ key, timeStamp, repeat, target }: KeyboardEvent): void {
      if (!(target instanceof HTMLInputElement)) return;
      if (repeat || timeStamp - run.last > PAUSE_MS) {
        const { value, selectionStart, selectionEnd } = target;
        // What was typed may have had the field drawn anew.
        const undo = (field: HTMLInputElement) => {
          field.value = value;
          field.setSelectionRange(selectionStart, selectionEnd);
          field.dispatchEvent(new Event('input', { bubbles: true }));
        };
        run = { code: '', began: timeStamp, last: timeStamp, undo };
      }
      run.code += key;
      run.last = timeStamp;
    },

    /** At its end: what was scanned, if anything. The amount stands there as it did before. */
    take(field: HTMLInputElement, { timeStamp }: KeyboardEvent): string {
      const { code, began, undo } = run;
      run.last = Number.NEGATIVE_INFINITY;
      const longest = code.length * (code.length < LONG_CODE ? CODE_MS : PAUSE_MS);
      if (code.length < SHORTEST_CODE || timeStamp - began > longest) return '';
      run.code = '';
      undo(field);
      return code;
    },
  };
}

/** What is typed into a field so quickly that only a scanner can do it. */
export interface ScannedKeys {
  /** Hears each key of the field, before anybody else reads it. */
  hear(event: KeyboardEvent): void;
  /** Whether a key ends what was typed here. */
  ends(key: string): boolean;
  /** The text of the field for whoever heard its end. What the scanner typed last is in it, and won't be written there any more. */
  take(): string;
}

/**
 * Writes what a scanner types into a field in one go: drawn digit by digit, a barcode would take a slow phone longer than all
 * that follows. Once Enter tells where it goes, mostly nobody has to write it at all.
 */
export function takeTogether(field: HTMLInputElement): ScannedKeys {
  const quiet = afterQuiet(browserPlatform(), SCANNER_MS, write);
  let lastAt = Number.NEGATIVE_INFINITY;
  let waiting = '';

  function forget(): string {
    quiet.stop();
    const text = waiting;
    waiting = '';
    return text;
  }

  /** The marked text, or the caret. */
  function place(): [start: number, end: number] {
    const { length } = field.value;
    return [field.selectionStart ?? length, field.selectionEnd ?? length];
  }

  function write(): void {
    const text = forget();
    if (!text) return;
    field.setRangeText(text, ...place(), 'end');
    field.dispatchEvent(new InputEvent('input', { bubbles: true, inputType: 'insertText', data: text }));
  }

  const ends = (key: string) => endsCode(key, waiting);

  return {
    ends,

    hear(event) {
      const { key, timeStamp, repeat, isComposing, ctrlKey, metaKey, altKey } = event;
      // A first digit may begin a code. Written and drawn at once, it would take a slow phone as long as all that follow.
      const mayBegin = field.value === '' && /^\d$/.test(key);
      const isQuick = (timeStamp - lastAt < SCANNER_MS || mayBegin) && !repeat;
      const isPlain = !isComposing && !ctrlKey && !metaKey && !altKey;
      lastAt = timeStamp;
      // Where nobody takes it, the timer writes it.
      if (ends(key) && isPlain) return;
      if (!isQuick || key.length !== 1 || !isPlain) return write();
      event.preventDefault();
      // Nobody behind the field has anything to do with it: to ask them all takes a slow phone as long as the scanner's next key.
      event.stopPropagation();
      waiting += key;
      quiet.wait();
    },

    take() {
      const [start, end] = place();
      const { value } = field;
      const text = forget();
      return text ? value.slice(0, start) + text + value.slice(end) : value;
    },
  };
}
