import { codeIn } from '../../shared/scanned-code.ts';
import { isTextEntry } from '../../shared/text-entry.ts';
import { endsCode, scansIntoAmounts, takeTogether } from './scanned-keys.ts';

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
  /** Puts on the bill what was scanned into the price of a new item, whose name and price stay as they are typed. */
  addBeside(code: string): unknown;
  /** Goes on to the cash, and from there to the finished sale. */
  goOn(): unknown;
}

/** Said of a code that was scanned into a price. */
export const NO_PRICE = 'That was a barcode, not a price, and no goods here have it: {code}';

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
    if (!typed || !endsCode(key, typed)) return;
    event.preventDefault();
    const code = typed;
    typed = '';
    scanned(code);
  };
  where.addEventListener('keydown', hear, { capture, ...(signal && { signal }) });
}

/**
 * A till without a mouse. What is typed or scanned goes into the search field wherever the focus is: a scanner types the
 * code and Enter, and must never press the tile that was tapped last.
 *
 *  - Enter puts the item on the bill, by its code, its barcode, or a name that only it has.
 *  - What is scanned into an amount goes on the bill, too, and the amount stays as it was typed.
 *  - Up and Down, with nothing typed, change the quantity of the last item; with something typed, Down goes to the goods.
 *  - Ctrl+Enter goes on to the cash, and from there completes the sale.
 *
 * People read of them in the list of `services/dialogs/keyboard-shortcuts.ts`.
 */
export function bindTillKeys(till: TillByKeys, options: { signal?: AbortSignal } = {}): void {
  const { search } = till;
  const scanned = takeTogether(search);
  // On the field itself: its text is whole before anybody else reads it.
  search.addEventListener('keydown', scanned.hear, options);
  const amounts = scansIntoAmounts();

  document.addEventListener(
    'keydown',
    (event) => {
      const { key, ctrlKey, metaKey, altKey, target } = event;
      // Each of a scanner's digits comes by here: what is just typed has to wait for nothing.
      const isJustTyped = key.length === 1 && !ctrlKey && !metaKey && isTextEntry(target);
      if (isJustTyped && target !== search) amounts.hear(event);
      if (isJustTyped || event.isComposing || event.defaultPrevented || !till.isAtWork()) return;
      // "New Item" was pressed, and its form is on its way: what is typed is for that.
      if (target instanceof Element && target.matches('[data-act][aria-busy="true"]')) return;
      if (key === 'Enter' && (ctrlKey || metaKey)) {
        event.preventDefault();
        till.goOn();
      } else if (ctrlKey || metaKey || altKey) {
        return;
      } else if (target === search) {
        SEARCH_KEYS[scanned.ends(key) ? 'Enter' : key]?.(scanned.take().trim(), event);
      } else if ((key === 'Enter' || key === 'Tab') && target instanceof HTMLInputElement) {
        if (target.inputMode === 'decimal') enterIn(target, event);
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

  function enterIn(amount: HTMLInputElement, event: KeyboardEvent): void {
    const code = amounts.take(amount, event);
    if (!code) return;
    event.preventDefault();
    if (amount.form) return void till.addBeside(code);
    search.focus();
    till.addTyped(code);
  }

  function add(text: string, event: Event): void {
    event.preventDefault();
    if (text) till.addTyped(codeIn(text) || text);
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
