import { isTextEntry } from '../../shared/text-entry.ts';
import { takeTogether } from './scanned-keys.ts';

/** What the keys of a till reach. */
export interface TillByKeys {
  readonly search: HTMLInputElement;
  /** The bill can be changed, and nothing lies over it. */
  isAtWork(): boolean;
  /** Puts on the bill what this text names. The field may not show it yet. */
  addTyped(text: string): unknown;
  /** Changes the quantity of the line that was changed last. False when there is none. */
  stepLastLine(step: 1 | -1): boolean;
  focusFirstTile(): unknown;
  /** Enter was pressed in another field: perhaps by a scanner, while an amount was being typed. */
  enterIn(field: HTMLInputElement): unknown;
  /** Goes on to the cash, and from there to the finished sale. */
  goOn(): unknown;
}

interface HearingOptions {
  readonly signal?: AbortSignal;
  readonly capture?: boolean;
  /** Somebody else takes what is typed there. By default that is a field. */
  readonly isTaken?: (target: EventTarget | null) => boolean;
}

/** A scanner has typed the rest of a code within this time. */
const GOES_ON_MS = 500;

/**
 * The first part of a code that was being scanned when its hearer ended: the till had opened, or saved a sale. Whoever hears the
 * rest puts it before that: half a code may be that of other goods.
 */
let begun = { text: '', at: 0 };

function takeBegun({ timeStamp }: Event): string {
  const { text, at } = begun;
  begun = { text: '', at: 0 };
  return timeStamp - at < GOES_ON_MS ? text : '';
}

/** Hears the codes that a scanner types where no field takes them. */
export function hearScans(
  where: Document | HTMLElement,
  scanned: (code: string) => void,
  { isTaken = isTextEntry, signal, capture = false }: HearingOptions = {},
): void {
  let typed = '';
  let lastAt = 0;
  const leave = () => {
    if (typed) begun = { text: typed, at: lastAt };
    typed = '';
  };
  signal?.addEventListener('abort', leave, { once: true });
  const hear = (event: Event) => {
    if (!(event instanceof KeyboardEvent)) return;
    const { key, ctrlKey, metaKey, altKey, target } = event;
    if (ctrlKey || metaKey || altKey) return;
    if (isTaken(target)) return leave();
    typed ||= takeBegun(event);
    lastAt = event.timeStamp;
    if (key.length === 1 && key !== ' ') typed += key;
    if (key !== 'Enter' || !typed) return;
    event.preventDefault();
    const code = typed;
    typed = '';
    scanned(code);
  };
  where.addEventListener('keydown', hear, { capture, ...(signal && { signal }) });
}

/** The lengths of the barcodes on goods, the longest first. */
const BARCODE_DIGITS = [14, 13, 12, 8];

/**
 * A till without a mouse. What is typed or scanned goes into the search field wherever the focus is: a scanner types the
 * code and Enter, and must never press the tile that was tapped last.
 *
 *  - Enter puts the item on the bill, by its code, its barcode, or a name that only it has.
 *  - Up and Down, with nothing typed, change the quantity of the last item; with something typed, Down goes to the goods.
 *  - Ctrl+Enter goes on to the cash, and from there completes the sale.
 */
export function bindTillKeys(till: TillByKeys, options: { signal?: AbortSignal } = {}): void {
  const { search } = till;
  const scanned = takeTogether(search);
  // On the field itself: its text is whole before anybody else reads it.
  search.addEventListener('keydown', scanned.hear, options);

  document.addEventListener(
    'keydown',
    (event) => {
      const { key, ctrlKey, metaKey, altKey, target } = event;
      // Each of a scanner's digits comes by here: what is just typed has to wait for nothing.
      const isJustTyped = key.length === 1 && !ctrlKey && !metaKey && isTextEntry(target);
      if (isJustTyped || event.isComposing || event.defaultPrevented || !till.isAtWork()) return;
      if (key === 'Enter' && (ctrlKey || metaKey)) {
        event.preventDefault();
        till.goOn();
      } else if (ctrlKey || metaKey || altKey) {
        return;
      } else if (target === search) {
        SEARCH_KEYS[key]?.(scanned.take().trim(), event);
      } else if (key === 'Enter' && target instanceof HTMLInputElement) {
        till.enterIn(target);
      } else if (key === 'Enter') {
        const code = takeBegun(event);
        if (code) add(code, event);
      } else if (key.length === 1 && key !== ' ' && !isTextEntry(target)) {
        // The character itself arrives after this, in place of what stood there.
        search.focus();
        search.select();
      }
    },
    options,
  );

  const SEARCH_KEYS: Readonly<Record<string, (text: string, event: Event) => void>> = {
    Enter: (text, event) => add(takeBegun(event) + text, event),
    ArrowUp: (text, event) => step(text, event, 1),
    ArrowDown(text, event) {
      if (!text) return step(text, event, -1);
      event.preventDefault();
      till.focusFirstTile();
    },
  };

  function add(text: string, event: Event): void {
    event.preventDefault();
    if (text) till.addTyped(text);
  }

  function step(text: string, event: Event, by: 1 | -1): void {
    if (!text && till.stepLastLine(by)) event.preventDefault();
  }

  // The focus comes here after every sale. Only whoever touches the field wants a phone's keyboard over half the till.
  const showsKeyboard = (isWanted: boolean) => search.setAttribute('inputmode', isWanted ? 'search' : 'none');
  showsKeyboard(false);
  search.addEventListener('pointerdown', () => showsKeyboard(true));
  search.addEventListener('click', () => showsKeyboard(true));
  search.addEventListener('blur', () => showsKeyboard(false));
}

/** The codes that a scanner may have typed behind an amount, the likeliest first. Amounts have no letters. */
export const barcodesAtEnd = (text: string): string[] => [
  ...(/\p{L}.*$/u.exec(text) ?? []),
  ...BARCODE_DIGITS.filter((length) => length <= text.length)
    .map((length) => text.slice(-length))
    .filter((digits) => /^\d+$/.test(digits)),
];

/** Most goods bear an EAN of 13 digits. That of a carton is the rarest of all. */
const isOfCarton = (code: string) => /^\d{14}$/.test(code);

/** An amount and what was scanned behind it, where nobody can say which goods there are: no till takes in so many digits. */
export function withoutBarcodes(text: string): { amount: string; codes: string[] } {
  const code = barcodesAtEnd(text).find((one) => !isOfCarton(one));
  if (!code) return { amount: text, codes: [] };
  const { amount, codes } = withoutBarcodes(text.slice(0, -code.length));
  return { amount, codes: [...codes, code] };
}
