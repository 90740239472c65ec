import { monthIn } from '../../core/messages.ts';
import { plainDigits } from '../../shared/search-text.ts';

/** What stood in a field when somebody went to it. */
const before = new WeakMap<HTMLInputElement, string>();

/** Firefox and Safari have no field for months on a computer: it takes any text there, which is read before a page hears of it. */
export function serveMonthFields(): void {
  document.addEventListener('focusin', ({ target }) => {
    if (isText(target)) before.set(target, target.value);
  });
  const read = ({ target }: Event) => {
    if (!isText(target) || !target.value.trim()) return;
    target.value = readMonth(target.value, globalThis.ZarlenI18n?.language()) || (before.get(target) ?? '');
    before.set(target, target.value);
  };
  // Before the page's own listeners.
  document.addEventListener('change', read, true);
}

const isText = (target: EventTarget | null): target is HTMLInputElement =>
  target instanceof HTMLInputElement && target.getAttribute('type') === 'month' && target.type === 'text';

/** "12/2026", "2026-12" and "Dec 2026", also in the language of the screen, as 2026-12. Empty where it is none of them. */
export function readMonth(typed: string, language = 'en'): string {
  const text = plainDigits(typed).toLowerCase();
  const year = /(?<!\d)\d{4}(?!\d)/.exec(text)?.[0];
  if (!year) return '';
  const name = text.replace(year, '').replace(/^[\s/.,-]+|[\s/.,-]+$/g, '');
  const isMeant = (month: string) =>
    /^\d+$/.test(name)
      ? Number(name) === Number(month.slice(-2))
      : name.length >= 3 && [language, 'en'].some((code) => monthIn(code, month).toLowerCase().startsWith(name));
  const [month, another] = MONTHS.map((number) => `${year}-${number}`).filter(isMeant);
  return another ? '' : (month ?? '');
}

const MONTHS = Array.from({ length: 12 }, (_, at) => String(at + 1).padStart(2, '0'));
