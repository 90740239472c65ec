import { named } from '../../core/by-name.ts';

const AMOUNT_INPUT = 'input:is([inputmode="decimal"], [type="number"])';
export const FULL_VALUE = '[data-financial-full-value]';

/** What has such a line in it breaks its row before it. */
const HOLDER = 'holds-full-value';

/** Longer than any figure that fits: not worth measuring. */
const LONGEST_MEASURED = 80;

interface FullValues {
  /** Shows the whole value below each amount input that cuts it off. */
  show(root: Element): void;
  clear(root: Element): void;
}

/** The lines below amount inputs. Each is a copy of what the input holds, character by character. */
export function createFullValues(): FullValues {
  const lines = new WeakMap<HTMLInputElement, HTMLElement>();
  const inputs = new WeakMap<Element, HTMLInputElement>();
  let pen: CanvasRenderingContext2D | null | undefined;

  function isCutOff(input: HTMLInputElement): boolean {
    const { value } = input;
    if (!value || !isRendered(input)) return false;
    if (pen === undefined) pen = document.createElement('canvas').getContext('2d');
    if (!pen) return false;
    if (value.length > LONGEST_MEASURED) return true;
    const style = getComputedStyle(input);
    const room = input.clientWidth - Number.parseFloat(style.paddingLeft) - Number.parseFloat(style.paddingRight);
    // To measure each digit takes longer, and hardly any figure needs it: none is wider than its font is high.
    if (value.length * Number.parseFloat(style.fontSize) <= room && style.letterSpacing === 'normal') return false;
    return widthOf(value, style, pen) > room + 1;
  }

  function showFor(input: HTMLInputElement): void {
    let line = lines.get(input);
    if (!isCutOff(input)) {
      if (line) remove(line);
      return;
    }
    if (!line?.isConnected) {
      line = newLine();
      lines.set(input, line);
      inputs.set(line, input);
      (input.closest('.stepper, .input-wrap, .voice-wrap') ?? input).after(line);
      line.parentElement?.classList.add(HOLDER);
    }
    if (line.textContent !== input.value) line.textContent = input.value;
  }

  return {
    show(root) {
      for (const line of named(FULL_VALUE)) {
        const input = inputs.get(line);
        if (!input || !root.contains(input)) remove(line);
      }
      for (const input of named<HTMLInputElement>('input')) {
        if (input.matches(AMOUNT_INPUT) && root.contains(input)) showFor(input);
      }
    },
    clear(root) {
      for (const line of root.querySelectorAll(FULL_VALUE)) remove(line);
    },
  };
}

function remove(line: Element): void {
  const holder = line.parentElement;
  line.remove();
  if (!holder?.querySelector(`:scope > ${FULL_VALUE}`)) holder?.classList.remove(HOLDER);
}

/** What a closed group holds isn't laid out only for the answer. */
export const isRendered = (element: Element): boolean =>
  element.checkVisibility?.() !== false && element.getClientRects().length > 0;

function newLine(): HTMLElement {
  const line = document.createElement('span');
  line.setAttribute('data-financial-full-value', '');
  line.setAttribute('data-no-i18n', '');
  line.setAttribute('aria-hidden', 'true');
  return line;
}

/** In the input's own font, whose digits may all be as wide as its widest. */
function widthOf(text: string, style: CSSStyleDeclaration, pen: CanvasRenderingContext2D): number {
  pen.font = `${style.fontStyle} ${style.fontWeight} ${style.fontSize} ${style.fontFamily}`;
  const width = (part: string) => pen.measureText(part).width;
  const digit = Math.max(...Array.from('0123456789', width));
  const characters = [...text];
  const spacing = Math.max(0, Number.parseFloat(style.letterSpacing) || 0) * (characters.length - 1);
  const sum = characters.reduce(
    (total, character) => total + (/\d/.test(character) ? digit : width(character)),
    spacing,
  );
  return Math.max(sum, width(text));
}
