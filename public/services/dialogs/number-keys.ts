import { toast } from '../../core/toast.ts';
import { plainNumber } from '../../shared/search-text.ts';
import { commaAsPoint, typedNumber, ungrouped } from '../exact-input.ts';

const AMOUNTS = 'input:is([inputmode="decimal"], [inputmode="numeric"], [type="number"])';
const NUMBERS = 'input:is([inputmode="decimal"], [inputmode="numeric"], [type="tel"])';

/**
 * Urdu and Arabic keyboards write numbers with digits and signs of their own. In fields for numbers they become, as they
 * are typed, those that every reader of numbers knows. Commas between thousands, as in a copied 1,250.00, go once the field is
 * left: before that, more digits may follow. Whoever taps on a number types another one over it: beside a 1, 20 would become 201.
 * And whoever types 26 as the year of a date means 2026, though the browser takes it
 * for the year 26.
 */
export function installNumberKeys(): void {
  let focused: Element | null = null;
  const noteFocus = () => {
    focused = document.activeElement;
  };
  document.addEventListener('pointerdown', noteFocus, { capture: true });
  // The next tap sets the caret, for whoever wants to change one digit.
  document.addEventListener('click', ({ target }) => target !== focused && selectNumber(target), { capture: true });
  // Before whoever reads the field.
  for (const event of ['input', 'compositionend']) document.addEventListener(event, writePlainly, { capture: true });
  document.addEventListener('change', endNumber, { capture: true });
  // A number that was written plainly meanwhile has no change to tell.
  document.addEventListener('focusout', complete, { capture: true });
  // Enter may send the form while the field still has the focus.
  document.addEventListener('keydown', (event) => event.key === 'Enter' && complete(event), { capture: true });
}

function selectNumber(target: EventTarget | null): void {
  if (!(target instanceof HTMLInputElement) || !target.matches(AMOUNTS)) return;
  // Unless the person has marked a part of the number.
  if (target.selectionStart === target.selectionEnd) target.select();
}

function complete(event: Event): void {
  endNumber(event);
  completeYear(event);
}

function completeYear({ target }: Event): void {
  if (!(target instanceof HTMLInputElement) || target.type !== 'date' || !target.value.startsWith('00')) return;
  target.value = target.value.replace('00', '20');
  for (const type of ['input', 'change']) target.dispatchEvent(new Event(type, { bubbles: true }));
}

/** An amount that can be read in two ways: where a currency has thousandths, 4,750 may be meant as 4.750. */
const MAYBE_DECIMAL = /^-?\d{1,3},\d{3}$/;

function endNumber({ target, type }: Event): void {
  if (!(target instanceof HTMLInputElement) || !target.matches('[inputmode="decimal"], .num')) return;
  const typed = target.value.trim();
  const plain = ungrouped(typedNumber(typed)).replace(/^\.(?=\d+$)/, '0.');
  const comma = commaAsPoint(plain);
  // A bill says it itself of its quantities.
  if (type === 'change' && comma && !target.closest('.stepper')) toast(comma, 'warn');
  if (plain === typed) return;
  if (MAYBE_DECIMAL.test(typed) && hasThousandths()) {
    toast(
      ['{typed} is read as {plain}. For {small}, type a point.', { typed, plain, small: typed.replace(',', '.') }],
      'warn',
    );
  }
  target.value = plain;
  target.dispatchEvent(new Event('input', { bubbles: true }));
}

/** Whether amounts of the business have three decimals. */
export function hasThousandths(): boolean {
  const currency = globalThis.ZarlenTenantSession?.context()?.currency;
  return currency !== undefined && globalThis.Money?.currencyExponent(currency) === 3;
}

function writePlainly(event: Event): void {
  const { target } = event;
  if (!(target instanceof HTMLInputElement) || !target.matches(NUMBERS)) return;
  // The keyboard still holds the text, and tells when it lets go.
  if (event instanceof InputEvent && event.isComposing) return;
  const plain = plainNumber(target.value);
  if (plain === target.value) return;
  const { selectionStart, selectionEnd } = target;
  target.value = plain;
  target.setSelectionRange(selectionStart, selectionEnd);
  if (event.type === 'compositionend') target.dispatchEvent(new Event('input', { bubbles: true }));
}
