/*
 * Holds the guide on recording what a shop spends, as English text with buttons in square brackets
 * for withNames. It has no `ur`, so guides.ts makes one page of it, without a link to another
 * language, and leaves it out of the Urdu cards. An Urdu text added here would bring all three
 * without a change elsewhere.
 */
import type { Guide } from '../guides.ts';

/**
 * The order of the steps differs between phone and computer, so both ways are named. The text
 * keeps two things out of the expenses: goods count as a cost on the day they are sold, and what
 * the owner takes home doesn't lower the profit. If goods for 1000 were entered as an expense as
 * well, that 1000 would be taken off twice.
 */
export const expenses: Guide = {
  slug: 'tracking-shop-expenses',
  published: '2026-12-30',
  modified: '2026-12-31',
  en: {
    topic: 'Expenses',
    title: 'Writing down what the shop spends',
    description: 'Rent, electricity, tea: only what is left after them is yours.',
    body: `
      <p>A good day at the till isn’t a good month yet. Rent, electricity and wages come out of it, and so does the tea.</p>
      <h2>Write it down when you pay</h2>
      <ol>
        <li>At Home tap [Shop expense], on a computer [More], [Expenses], [Add Expense].</li>
        <li>Choose what kind it is, and enter what it was for and the amount.</li>
        <li>Say whether it came from the drawer or the bank, and tap [Add Expense].</li>
      </ol>
      <p>Small things need no entry each. Put the day’s tea and rickshaws together in the evening.</p>
      <h2>What isn’t an expense</h2>
      <ul>
        <li><strong>Goods that you sell.</strong> Enter them with [Buy stock], on a computer [More], [Purchases], [New Purchase]. They cost you something on the day on which they are sold.</li>
        <li><strong>What you take home.</strong> That is [Money out], on a computer under [More], then [Owner withdrawal]. The shop earned no less because you bought vegetables.</li>
      </ul>
      <p>Keep these two apart, and your profit is right.</p>
      <h2>If it was wrong</h2>
      <p>Open [More], [Expenses], tap [Reverse] beside it and enter it anew.</p>
      <h2>At the end of the month</h2>
      <ol>
        <li>Open [More], [Expenses]. You see what each kind has cost.</li>
        <li>Look at the largest one. Is there a cheaper way?</li>
        <li>Tap [Earned today] at Home, on a computer [More], [Reports], [Profit & Loss], then [This Month]: there is what was left.</li>
      </ol>`,
  },
};
