import { isRecord } from '../../../packages/shared/record.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import { financialDate } from '../../services/financial-summary.ts';
import { addCalendarDays, fiscalToday } from '../../services/fiscal-date.ts';
import { ownedKeys } from '../../shared/storage-keys.ts';

/** The days of the reports, both ends included, and whether what came in is shown by day or by month. */
export interface ReportRange {
  readonly from: string;
  readonly to: string;
  readonly g: 'day' | 'month';
}

/** In the order of their buttons. `today` is the business's. */
export const RANGE_PRESETS = {
  Today: (today) => ({ from: today, to: today, g: 'day' }),
  '7 Days': (today) => ({ from: addCalendarDays(today, -6), to: today, g: 'day' }),
  'This Month': (today) => ({ from: `${today.slice(0, 7)}-01`, to: today, g: 'day' }),
  'This Year': (today) => ({ from: `${today.slice(0, 4)}-01-01`, to: today, g: 'month' }),
  'Since 2000': (today) => ({ from: '2000-01-01', to: today, g: 'month' }),
} as const satisfies Readonly<Record<string, (today: string) => ReportRange>>;

export type RangePreset = keyof typeof RANGE_PRESETS;

/** A preset is remembered by its name: this month is another one next month. */
export interface ChosenRange {
  readonly preset?: RangePreset | undefined;
  readonly range: ReportRange;
}

export const isPreset = (name: unknown): name is RangePreset =>
  typeof name === 'string' && Object.hasOwn(RANGE_PRESETS, name);

export const presetRange = (preset: RangePreset): ChosenRange => ({
  preset,
  range: RANGE_PRESETS[preset](fiscalToday()),
});

/** Days that somebody typed. Undefined unless both are real, in their order. */
export function typedRange(from: unknown, to: unknown): ChosenRange | undefined {
  if (!isDay(from) || !isDay(to) || from > to) return undefined;
  return { range: { from, to, g: 'day' } };
}

/** What this person looked at last, on this device. */
export function rememberedRange(): ChosenRange | undefined {
  const key = keyOfPerson();
  const kept = key && browserPlatform().storage.local.readJson(key);
  if (!isRecord(kept)) return undefined;
  return isPreset(kept.preset) ? presetRange(kept.preset) : typedRange(kept.from, kept.to);
}

export function rememberRange({ preset, range: { from, to } }: ChosenRange): void {
  const key = keyOfPerson();
  if (key) browserPlatform().storage.local.write(key, JSON.stringify(preset ? { preset } : { from, to }));
}

function keyOfPerson(): string | undefined {
  const { tenantId, userId } = globalThis.ZarlenTenantSession?.context() ?? {};
  return tenantId && userId ? ownedKeys.reportsRange({ tenantId, userId }) : undefined;
}

function isDay(value: unknown): value is string {
  try {
    return typeof value === 'string' && financialDate(value) === value;
  } catch {
    return false;
  }
}
