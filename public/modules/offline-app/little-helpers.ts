import { html } from '../../core/markup.ts';
import { say } from '../../core/phrases.ts';
import { csvCell, toCSV } from '../../shared/csv-cell.ts';
import type { Party, StockItem } from '../../shared/shell-records.ts';
import type { Shell } from './context.ts';

/** Pickers, new codes, date lines, sizes and CSV. */
export interface LittleHelperFunctions {
  /** Markup of the options of a picker: every party that isn't archived. */
  partyOptions(list: readonly Party[] | undefined): string;
  /** The items that aren't archived. */
  liveItems(): StockItem[];
  /** The next code after the highest one in the list: "CUST-013". */
  nextCode(list: readonly { c: string }[], prefix: string): string;
  /** "28 Dec", as documents of this device keep it. */
  today(): string;
  longToday(): string;
  /** As the language of the screen writes it. */
  spokenToday(): string;
  monthLabel(): string;
  renderDateLines(): void;
  fmtBytes(bytes: number | null | undefined): string;
  csvCell(value: unknown): string;
  toCSV(header: readonly unknown[], rows: readonly (readonly unknown[])[]): string;
}

declare module './context.ts' {
  interface ShellFunctions extends LittleHelperFunctions {}
}

const MONTHS = [
  'January',
  'February',
  'March',
  'April',
  'May',
  'June',
  'July',
  'August',
  'September',
  'October',
  'November',
  'December',
];
const WEEKDAYS = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday'];
const SIZES = ['B', 'KB', 'MB', 'GB'];

export function installLittleHelpers(shell: Shell): LittleHelperFunctions {
  const { $, D, S } = shell;

  /** The business's own day, as its documents have it. */
  function calendar() {
    const day = new Date(`${shell.isoToday()}T00:00:00Z`);
    const month = MONTHS[day.getUTCMonth()] ?? '';
    return {
      date: `${day.getUTCDate()} ${month.slice(0, 3)}`,
      day: day.getUTCDate(),
      weekday: WEEKDAYS[day.getUTCDay()] ?? '',
      month,
      year: day.getUTCFullYear(),
    };
  }

  const today = () => calendar().date;
  function longToday(): string {
    const { weekday, date, year } = calendar();
    return `${weekday}, ${date} ${year}`;
  }

  function spokenToday(): string {
    const speech = globalThis.ZarlenI18n;
    if (!speech || speech.language() === 'en') return longToday();
    return `${say(calendar().weekday)}، ${speech.formatDate(shell.isoToday())}`;
  }

  function renderDateLines(): void {
    const date = $('#dashDate');
    if (date) date.textContent = [spokenToday(), S.cur].filter(Boolean).join(' · ');
  }

  return {
    partyOptions: (list = []) =>
      list
        .filter(({ arch }) => !arch)
        .map((party) => html`<option value="${party.c}">${shell.partyLabel(list, party)}</option>`)
        .join(''),
    liveItems: () => D.items.filter(({ arch }) => !arch),

    nextCode(list, prefix) {
      // Of a longer number the next one can't be told, and two records would get the same code.
      const numberOf = (code: string) => Number(/^[A-Z]+-(\d{1,15})$/.exec(code)?.[1] ?? 0);
      const highest = list.reduce((high, { c }) => Math.max(high, numberOf(c)), 0);
      return prefix + String(highest + 1).padStart(3, '0');
    },

    today,
    longToday,
    spokenToday,
    monthLabel() {
      const { month, year } = calendar();
      return `${say(month)} ${year}`;
    },

    renderDateLines,

    fmtBytes(bytes) {
      if (!bytes) return '0 B';
      const step = Math.min(SIZES.length - 1, Math.max(0, Math.floor(Math.log(bytes) / Math.log(1024))));
      const size = bytes / 1024 ** step;
      return `${size < 10 ? Math.round(size * 10) / 10 : Math.round(size)} ${SIZES[step]}`;
    },

    csvCell,
    toCSV,
  };
}
