/*
 * Lays out a sale with very large amounts on a page 360 pixels wide, once for each writing
 * direction, and measures the result in the browser. openScreen puts the markup on an application
 * page, so the application's own styles decide whether the elements fit.
 */
import { expect } from 'vitest';
import { test } from './harness.ts';
import { openScreen } from './screen-kit.ts';

/**
 * Long names and amounts are chosen to strain the layout. The table sits in a wrapper of its own,
 * which matters for the measurement below.
 */
const sale = `<div class="page-head">
  <div><h1 class="page-title">New Sale</h1></div>
  <div class="page-head__actions"><button class="btn">Preview draft</button><a class="btn btn--ghost" href="#/sales">Cancel</a></div>
</div>
<div class="sale-grid">
  <section class="card">
    <div class="toolbar"><div class="search"><input type="search"></div><button class="icon-btn">×</button></div>
    <div class="tiles"><button class="tile"><b>Basmati rice</b><span class="num">Rs 1,348,250.75</span></button></div>
    <div class="table-wrap"><table class="table"><tr>
      <td>Al-Madina General Store</td><td class="num">Rs 1,348,250.75</td><td class="num">Rs 1,348,250.75</td>
      <td><div class="row-actions"><button class="mini-btn">Pay</button></div><span class="sr-only">Actions of the row</span></td>
    </tr></table></div>
  </section>
  <section class="card">
    <div class="grid2"><label class="f">Date<input type="date"></label><label class="f">Due<input type="date"></label></div>
    <div class="cart-row">
      <div class="cart-row__name"><b>Biryani masala, extra hot double pack</b></div>
      <input class="rate-in num" value="125000.00">
      <div class="stepper"><button>−</button><input class="num" value="12.5"><button>+</button></div>
      <b class="cart-row__total num">Rs 154,320,975.00</b>
      <button class="icon-btn rm">×</button>
    </div>
    <div class="totals__row totals__row--total"><span>Total</span><span class="num">Rs 1,548,250,975.25</span></div>
    <div class="seg seg--wide"><button class="seg__btn on">Cash</button><button class="seg__btn">Bank</button></div>
    <button class="btn btn--primary btn--wide">Save Invoice</button>
  </section>
</div>`;

test.for(['ltr', 'rtl'])('a sale of millions fits a small phone and a thumb, written %s', async (dir, { shop }) => {
  const page = await openScreen(shop, sale, { width: 360 });
  const faults = await page.evaluate((direction) => {
    document.documentElement.dir = direction;
    const view = document.getElementById('view');
    // What lies inside the table wrapper may reach past the edge, but the wrapper itself is still
    // checked. Text for screen readers is left out because it is not meant to be seen.
    const shown = [...(view?.querySelectorAll('.sale-grid :not(.table-wrap *, .sr-only)') ?? [])];
    const outside = shown.filter((element) => {
      const { left, right } = element.getBoundingClientRect();
      return left < 0 || right > innerWidth;
    });
    // Both sides must measure at least 44 pixels, so a button of 120 by 40 would be reported.
    // Controls inside the table count here.
    const small = [...(view?.querySelectorAll('button, a, input') ?? [])].filter((element) => {
      const { width, height } = element.getBoundingClientRect();
      return width < 44 || height < 44;
    });
    const wide = document.documentElement.scrollWidth > innerWidth;
    return {
      wide,
      outside: outside.map((element) => element.outerHTML),
      small: small.map((element) => element.outerHTML),
    };
  }, dir);
  // The markup of the elements is compared instead of a count, so a failure names what is too
  // small or sticks out.
  expect(faults).toEqual({ wide: false, outside: [], small: [] });
});
