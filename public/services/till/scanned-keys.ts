import { afterQuiet } from '../../platform/after-quiet.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';

/** Between two keys of a scanner. A hand takes longer, but for a slip of two fingers. */
const SCANNER_MS = 35;

/** What is typed into a field so quickly that only a scanner can do it. */
export interface ScannedKeys {
  /** Hears each key of the field, before anybody else reads it. */
  hear(event: KeyboardEvent): void;
  /** The text of the field for whoever heard Enter. What the scanner typed last is in it, and won't be written there any more. */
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

  return {
    hear(event) {
      const { key, timeStamp, repeat, isComposing, ctrlKey, metaKey, altKey } = event;
      const isQuick = timeStamp - lastAt < SCANNER_MS && !repeat;
      const isPlain = !isComposing && !ctrlKey && !metaKey && !altKey;
      lastAt = timeStamp;
      // Where nobody takes it, the timer writes it.
      if (key === 'Enter' && isPlain) return;
      if (!isQuick || key.length !== 1 || !isPlain) return write();
      event.preventDefault();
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
