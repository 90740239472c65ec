/*
 * Holds the guide to keeping stock, as plain data and in English only. It follows the goods: a
 * purchase brings them in, a minimum warns before they run out, an adjustment settles what the
 * shelf says otherwise, and a weekly count keeps it so.
 */
import type { Guide } from '../guides.ts';

/**
 * The warning comes at the minimum itself, not below it: with a minimum of five, the sale that
 * takes six pieces down to five already puts the item on the list. The weekly round counts one
 * shelf at a time, so two months cover a shop of about eight shelves. Paths are given twice
 * wherever the phone and the computer begin differently.
 */
export const stock: Guide = {
  slug: 'stock-management-for-small-shops',
  published: '2026-12-30',
  modified: '2026-12-31',
  en: {
    topic: 'Stock',
    title: 'Knowing what is on the shelf',
    description: 'What came, what is left and what to order, without counting the whole shop.',
    body: `
      <p>Each sale takes its goods off the stock by itself. You only enter what comes in, and look now and then whether the shelf agrees.</p>
      <h2>When goods come in</h2>
      <ol>
        <li>At Home tap [Buy stock], on a computer [More], [Purchases], [New Purchase].</li>
        <li>Choose the supplier and the goods. What is new gets its name and price on the way.</li>
        <li>Enter how many came and what one costs, and tap [Save Purchase].</li>
      </ol>
      <p>Now you owe the supplier. When you pay, tap [Money out], on a computer under [More], then [Supplier payment].</p>
      <h2>Before something runs out</h2>
      <p>Open [More], [Stock], tap [Edit] beside an item and enter the [Minimum stock], say five. Once there are only five left, Home says so, and [What to order], on a computer [Low Stock] in the menu, lists it. Do this for the ten things that customers come for.</p>
      <h2>When the shelf says something else</h2>
      <ol>
        <li>At Home tap [What to order], on a computer [Low Stock] in the menu, then [Full Inventory].</li>
        <li>Tap [Adjust stock] beside the item.</li>
        <li>Say whether there are more or fewer, how many, and why: torn, lost, taken home.</li>
      </ol>
      <p>The missing piece costs you what you paid for it, and the books say so.</p>
      <h2>A little each week</h2>
      <ol>
        <li>Monday: count one shelf, not the shop.</li>
        <li>Put right what doesn’t agree.</li>
        <li>Look at what runs low before you call the supplier.</li>
      </ol>
      <p>In two months you have counted everything once, and never closed for it.</p>`,
  },
};
