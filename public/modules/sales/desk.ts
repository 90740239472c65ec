import type { Filters } from '../../components/filters.ts';
import type { Page } from '../../components/page.ts';
import type { recordTable } from '../../components/record-table.ts';
import { type Listed, openRegister, type Register, unavailable } from '../../components/register.ts';
import type { IconName } from '../../core/icons.ts';
import { inMarkup } from '../../core/phrases.ts';
import { pagedList } from '../../services/response-validators.ts';

/** What the sales desk lends to each of its lists. */
export interface Desk {
  readonly page: Page;
  filters(): Filters;
  /** Writes under the title how many there are. */
  tellCount(list: Listed<unknown> | undefined, one: string, many: string): void;
}

interface DeskList<Row extends { readonly id: string }> {
  readonly path: string;
  readonly read: (row: unknown) => Row;
  readonly table: ReturnType<typeof recordTable<Row>>;
  readonly empty: { readonly icon: IconName; readonly title: string; readonly hint: string };
  /** How the list is counted: with one record, and with more. */
  readonly count: readonly [one: string, many: string];
  /** The filter that holds the state of its records, if they have any. */
  readonly state?: string;
  /** What the buttons of a row do. `reload` belongs after whatever changes the record. */
  readonly actions: Readonly<Record<string, (row: Row, reload: () => Promise<void>) => unknown>>;
}

const PAGE_SIZE = '30';

/** One of the desk's lists: all are searched, filtered and paged alike. */
export function openDeskList<Row extends { readonly id: string }>(
  { page, filters, tellCount }: Desk,
  host: HTMLElement,
  { path, read, table, empty, count, state = '', actions }: DeskList<Row>,
): Register {
  const register: Register = openRegister(page, host, {
    async read(number) {
      const { q = '', from = '', to = '', [state]: status = '' } = filters();
      const asked = new URLSearchParams({ q, from, to, status, page: String(number), pageSize: PAGE_SIZE });
      return pagedList(await page.get(`${path}?${asked}`), `GET ${path}`, read);
    },
    draw: table.draw,
    empty: () => empty,
    failure: unavailable('receipt', 'Sales data unavailable'),
    about: (list) => tellCount(list, ...count),
    actions: Object.fromEntries(
      Object.entries(actions).map(([name, act]) => [name, (row: Row) => act(row, register.reload)]),
    ),
  });
  return register;
}

export const customerOf = ({ customer }: { readonly customer: string }) => customer || inMarkup('Walk-in customer');
