import { html, safeHtml, type TrustedMarkup } from '../../core/markup.ts';
import { inMarkup } from '../../core/phrases.ts';
import type { ItemCategory } from '../../shared/shell-records.ts';

const UNSORTED = 'General';

/** What nobody has sorted stands under our own word, unless the business has a category of that name itself. */
export function categoryMarkup(name = UNSORTED, categories: readonly ItemCategory[] = []): TrustedMarkup {
  const isOurWord = name === UNSORTED && !categories.some(({ n }) => n === UNSORTED);
  return isOurWord ? inMarkup(UNSORTED) : safeHtml(html`<bdi data-no-i18n>${name}</bdi>`);
}
