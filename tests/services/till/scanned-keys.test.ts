// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { scansIntoAmounts, takeTogether } from '../../../public/services/till/scanned-keys.ts';

test('the digits of a scanner come in one piece, between what a person types', () => {
  // Only these clocks are faked, so held digits wait until runAllTimers is called. The pace of the
  // keys comes from each event's own timeStamp.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  const field = document.createElement('input');
  // setRangeText in press fires no input event, so an entry here means that the hearer itself
  // wrote into the field.
  const written: string[] = [];
  field.addEventListener('input', () => written.push(field.value));
  const scanned = takeTogether(field);
  field.addEventListener('keydown', scanned.hear);
  let now = 1_000;
  const press = (key: string, after: number, modifiers = {}) => {
    now += after;
    const event = new KeyboardEvent('keydown', { key, cancelable: true, ...modifiers });
    Object.defineProperty(event, 'timeStamp', { value: now });
    // As the browser does with a key that nobody took.
    if (field.dispatchEvent(event) && key.length === 1)
      field.setRangeText(key, field.value.length, field.value.length, 'end');
  };

  press('a', 0);
  press('b', 120);
  for (const digit of '8961') press(digit, 4);
  // The digits came 4 ms apart and are held back: neither the field nor the input events show them
  // yet.
  expect([field.value, written]).toEqual(['ab', []]);
  press('Enter', 4);
  expect(scanned.take()).toBe('ab8961');
  vi.runAllTimers();
  expect([field.value, written]).toEqual(['ab', []]);

  // Enter may go elsewhere.
  for (const digit of '8961') press(digit, 4);
  // Nobody calls take() this time, so the timer puts all four digits in with a single input event.
  press('Enter', 4);
  vi.runAllTimers();
  expect([field.value, written]).toEqual(['ab8961', ['ab8961']]);

  // 200 ms is a person's pace, so c is written at once; d, 20 ms later, waits for the timer.
  press('c', 200);
  press('d', 20);
  expect(field.value).toBe('ab8961c');
  vi.runAllTimers();
  expect(field.value).toBe('ab8961cd');
  // A key with Ctrl is not held, however quick. The simulated browser still types its v, hence the
  // v in the text taken below.
  press('v', 5, { ctrlKey: true });
  expect(written).toHaveLength(2);

  // Some scanners type Tab behind a code. After a person's text it leads on.
  for (const digit of '8961') press(digit, 4);
  expect(scanned.ends('Tab')).toBe(true);
  press('Tab', 4);
  expect(scanned.take()).toBe('ab8961cdv8961');
  press('e', 200);
  expect(scanned.ends('Tab')).toBe(false);

  // What is scanned into the empty field is never written there. A digit that stays alone is, a moment later.
  field.value = '';
  press('8', 500);
  press('9', 4);
  press('Enter', 4);
  expect([scanned.take(), field.value]).toEqual(['89', '']);
  press('7', 500);
  vi.runAllTimers();
  press('5', 150);
  expect([field.value, written]).toEqual(['75', ['ab8961', 'ab8961cd', '7']]);
  vi.useRealTimers();
});

test.each([
  { typed: '500', scanned: '012345678905', gap: 12, amount: '500' },
  { typed: '500', scanned: '0012345678905', gap: 45, amount: '500' },
  { typed: '500', scanned: '8961006010010', gap: 90, amount: '500' },
  { typed: '', scanned: '8961', gap: 12, amount: '' },
  { typed: '5', scanned: '000', gap: 2, amount: '5000' },
  { typed: '', scanned: '1500', gap: 90, amount: '1500' },
])('$scanned behind "$typed", a key each $gap ms, leaves $amount', ({ typed, scanned, gap, amount }) => {
  const field = document.createElement('input');
  const amounts = scansIntoAmounts();
  let now = 1_000;
  const press = (key: string, after: number) => {
    now += after;
    const event = new KeyboardEvent('keydown', { key });
    // The event is never dispatched, so its target has to be set by hand.
    Object.defineProperties(event, { timeStamp: { value: now }, target: { value: field } });
    if (key === 'Enter') return amounts.take(field, event);
    amounts.hear(event);
    field.value += key;
    return '';
  };
  for (const key of typed) press(key, 150);
  now += 200;
  for (const key of scanned) press(key, gap);
  // An amount that ends in the scanned keys has kept them, so no code comes back: 5 and 000 make
  // 5000. Otherwise take() returns the whole code and the field goes back to what was typed.
  expect(press('Enter', gap)).toBe(amount.endsWith(scanned) ? '' : scanned);
  expect(field.value).toBe(amount);
});
