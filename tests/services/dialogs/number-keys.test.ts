// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { installNumberKeys } from '../../../public/services/dialogs/number-keys.ts';

test('Urdu digits are read as a number, also those that a keyboard hands over at the end', () => {
  // The keys are installed before the field exists, so the handling may not depend on the fields
  // found at that moment.
  installNumberKeys();
  document.body.innerHTML = '<input inputmode="decimal">';
  const field = document.querySelector('input') as HTMLInputElement;
  const read: string[] = [];
  // This listener sits on the field itself, so it sees the Western digits only if they were put in
  // before its turn comes.
  field.addEventListener('input', () => read.push(field.value));
  const type = (value: string, event: Event) => {
    field.value = value;
    field.dispatchEvent(event);
  };
  type('۱٬۵۰۰٫۵', new InputEvent('input', { bubbles: true }));
  // While the keyboard is still composing, the text must stay as it is. The end of composing then
  // converts it, and the third reading shows that an input event follows, since this listener
  // hears no other kind.
  type('۲۰', new InputEvent('input', { bubbles: true, isComposing: true }));
  type('۲۰', new CompositionEvent('compositionend', { bubbles: true }));
  expect(read).toEqual(['1,500.5', '۲۰', '20']);
});

/** What stands in a field after each text, once the field is left. */
function leftAs(markup: string, event: string, texts: readonly string[]): string[] {
  document.body.innerHTML = markup;
  const field = document.querySelector('input') as HTMLInputElement;
  // The texts go through one and the same field in turn, and the value is read as soon as the
  // event has been handled.
  return texts.map((text) => {
    field.value = text;
    field.dispatchEvent(new Event(event, { bubbles: true }));
    return field.value;
  });
}

test('a copied amount loses the commas between its thousands when its field is left', () => {
  // Groups of three and the South Asian 1,25,000 both count as thousands. In 12,50 the comma can't
  // stand between thousands, so the text is kept rather than turned into 1250.
  const left = leftAs('<input inputmode="decimal">', 'change', ['1,250.50', '1,25,000', '12,50']);
  expect(left).toEqual(['1250.50', '125000', '12,50']);
});

test('whoever stops at "12." means 12, and who begins with the point means none before it', () => {
  for (const event of ['change', 'focusout']) {
    // A lone point and "a." hold no number to complete, so they stay as typed. "1,250." loses both
    // its comma and its point.
    const left = leftAs('<input inputmode="decimal">', event, ['12.', '1,250.', '.5', '.', 'a.']);
    expect(left).toEqual(['12', '1250', '0.5', '.', 'a.']);
  }
  // Without the decimal input mode the field holds ordinary text, and its final point belongs
  // there.
  expect(leftAs('<input>', 'change', ['Co.'])).toEqual(['Co.']);
});

// With three decimals 4,750 could be either 4750 or 4.750, so the person is told. With two
// decimals three digits after the comma can only be thousands, while 1,5 is no grouping at all. An
// empty text means that no message appears.
test.for([
  ['BHD', 3, '4,750', '4,750 is read as 4750. For 4.750, type a point.'],
  ['BHD', 3, '4,750.000', ''],
  ['PKR', 2, '4,750', ''],
  ['PKR', 2, '1,5', 'For 1.5, type a point.'],
] as const)(
  'who types a comma that may be meant as a point hears how it is read: %s',
  ([currency, decimals, typed, told]) => {
    vi.stubGlobal('ZarlenTenantSession', { context: () => ({ currency }) });
    vi.stubGlobal('Money', { currencyExponent: () => decimals });
    leftAs('<div id="toasts"></div><input inputmode="decimal">', 'change', [typed]);
    expect(document.getElementById('toasts')?.textContent).toBe(told);
    vi.unstubAllGlobals();
  },
);

test('a year of two digits is one of this century', () => {
  // Typing 26 as the year gives a date field the year 0026, which becomes 2026. A year written in
  // full, such as 1999, is left alone.
  const left = leftAs('<input type="date">', 'focusout', ['0026-12-29', '2026-12-29', '1999-12-29']);
  expect(left).toEqual(['2026-12-29', '2026-12-29', '1999-12-29']);
});
