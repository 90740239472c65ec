import type { Guide } from '../guides.ts';

export const stock: Guide = {
  slug: 'stock-management-for-small-shops',
  published: '2026-12-30',
  modified: '2026-12-30',
  en: {
    topic: 'Stock',
    title: 'Stock in a small shop',
    description: 'Know what is there and what runs low.',
    body: `
      <p>Enter each product with its cost, its price and how much there is. Sales and purchases keep the count from then on.</p>
      <p>The list of what runs low tells you what to order.</p>`,
  },
};
