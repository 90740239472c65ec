import { element } from '../../../core/element.ts';

interface Group {
  readonly id: string;
  readonly title: string;
  /** What the heading or the id of its cards says. */
  readonly about: RegExp;
}

/** In the order of the screen. The first group that fits takes a card. */
const GROUPS: readonly Group[] = [
  {
    id: 'business',
    title: 'Business & Preferences',
    about: /business|profile|appearance|currenc|regional|language|support|preferences|security/i,
  },
  {
    id: 'inventory',
    title: 'Products & Inventory',
    about: /product|inventory|retail|manufactur|service module|masters|till|stock/i,
  },
  { id: 'sales', title: 'Sales & Purchases', about: /invoice|sales|purchase|banking default/i },
  {
    id: 'tax',
    title: 'Accounting & Taxes',
    about: /tax|\bgst|compliance|withholding|account|costing|fiscal|period|opening|director/i,
  },
  { id: 'users', title: 'Users & Permissions', about: /user|role|permission|capabilit/i },
  {
    id: 'data',
    title: 'Data & Integrations',
    about: /data|backup|storage|import|export|integration|sync|fresh/i,
  },
];

/** Whatever else such a card is about, people look for it with the taxes. */
const TAX = /tax|\bgst|withholding|compliance|fiscal|costing/i;

/** The sections of a settings screen by their id. */
export type Areas = Map<string, HTMLDetailsElement>;

export const titleOf = (area: string) => GROUPS.find(({ id }) => id === area)?.title ?? 'Advanced';

export function groupAreas(): Areas {
  return new Map(GROUPS.map(({ id, title }) => [id, newArea(title, id === 'business')]));
}

export function newArea(title: string, open = false): HTMLDetailsElement {
  const area = element('details', { class: 'settings-area' }, element('summary', {}, title));
  area.open = open;
  return area;
}

const CARDS = ':scope > :is(.set, .card), :scope > .settings-grid > section';

/** Moves every card that isn't in a section yet into its own. */
export function groupCards(host: HTMLElement, areas: Areas): void {
  const cards = [...host.querySelectorAll<HTMLElement>(CARDS)];
  if (cards.length === 0) return;
  const inEnglish = englishTexts();
  for (const card of cards) {
    const heading = card.querySelector<HTMLElement>('h2, h3, h4');
    const shown = heading?.textContent.trim() ?? '';
    areas.get(groupFor(`${heading?.dataset.i18n ?? inEnglish.get(shown) ?? shown} ${card.id}`))?.append(card);
  }
  for (const grid of host.querySelectorAll(':scope > .settings-grid')) {
    if (grid.childElementCount === 0) grid.remove();
  }
}

export function groupFor(words: string): string {
  if (TAX.test(words)) return 'tax';
  return GROUPS.find(({ about }) => about.test(words))?.id ?? 'business';
}

/** The person may read the headings in another language already. */
function englishTexts(): ReadonlyMap<string, string> {
  const i18n = globalThis.ZarlenI18n;
  return new Map([...(i18n?.termsFor(i18n.language()) ?? [])].map(([english, shown]) => [shown, english]));
}
