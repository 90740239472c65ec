import { fmt } from '../../core/fmt.ts';

/** When something was kept on this device, in the words of the screen. A text that names no time stays as it is. */
export function savedTime(iso: string, more: Intl.DateTimeFormatOptions = {}): string {
  const at = new Date(iso);
  if (Number.isNaN(at.getTime())) return iso;
  if ((globalThis.ZarlenI18n?.language() ?? 'en') !== 'en') return fmt.moment(at.toISOString());
  const parts: Intl.DateTimeFormatOptions = { day: 'numeric', month: 'short', hour: '2-digit', minute: '2-digit' };
  return new Intl.DateTimeFormat(undefined, { ...parts, ...more }).format(at);
}
