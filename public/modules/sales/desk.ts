import type { Filters } from '../../components/filters.ts';
import type { Page } from '../../components/page.ts';
import type { Listed } from '../../components/register.ts';
import { inMarkup } from '../../core/phrases.ts';

/** What the sales desk lends to each of its lists. */
export interface Desk {
  readonly page: Page;
  filters(): Filters;
  /** Writes under the title how many there are. */
  tellCount(list: Listed<unknown> | undefined, one: string, many: string): void;
}

export const PAGE_SIZE = '30';

export const customerOf = ({ customer }: { readonly customer: string }) => customer || inMarkup('Walk-in customer');
