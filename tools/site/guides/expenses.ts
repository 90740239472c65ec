import type { Guide } from '../guides.ts';

export const expenses: Guide = {
  slug: 'tracking-shop-expenses',
  published: '2026-12-30',
  modified: '2026-12-30',
  en: {
    topic: 'Expenses',
    title: 'Writing down what the shop spends',
    description: 'Rent, electricity, tea: what is left after them is your profit.',
    body: `
      <p>Enter each expense on the day on which you pay it, and say where the money came from: the drawer or the bank.</p>
      <p>Profit &amp; Loss then shows what is left.</p>`,
  },
};
