import { rowAction, serveActions } from '../../components/actions.ts';
import type { Place } from '../../components/page.ts';
import { inMarkup } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { readRows, recordOf } from '../../services/answers/answer-reading.ts';
import { unlessWithheld } from '../../services/api/unless-off.ts';

/** What has left with a customer's order and isn't invoiced yet. */
interface WaitingGoods {
  readonly id: string;
  readonly order_no: string;
  readonly product_id: string;
  readonly product_name: string;
  readonly qty: string;
}

/** Call it after every change of the form. `whose` is its customer or place: `customer_id=…`; empty where nobody is chosen. */
type FollowForm = (whose: string, products: readonly string[]) => void;

/**
 * Tells in `host` which goods of a form have left with orders and wait for their invoice, and leads to those orders. `sentence`
 * has {goods} and {order}. Nothing depends on it: without an answer nothing is said. `changed` follows what is done there.
 */
export function tellWaiting(page: Place, host: HTMLElement, sentence: string, changed = async () => {}): FollowForm {
  let waiting: readonly WaitingGoods[] = [];
  let asked = '';
  let meant: readonly string[] = [];
  let drawn = '';

  async function read(): Promise<void> {
    const own = asked;
    waiting = [];
    const ask = () => page.get(`/customer-pos/waiting?${own}`);
    const answer = own && (await unlessWithheld('/customer-pos', ask).catch(() => undefined));
    if (own !== asked || !Array.isArray(answer)) return;
    waiting = readRows(answer, readWaiting);
    draw();
  }

  function draw(): void {
    const shown = waiting.filter(({ product_id }) => meant.includes(product_id));
    const notes = [...new Set(shown.map(({ id }) => id))].map((id) => {
      const goods = shown.filter((one) => one.id === id);
      const names = goods.map(({ qty, product_name }) => `${fmt.qty(qty)} × ${product_name}`).join(', ');
      return html`<p class="note" data-record="${id}">${inMarkup([sentence, { goods: names, order: String(goods[0]?.order_no) }])}
        ${safeHtml(rowAction('open-order', 'Open the order'))}</p>`;
    });
    // What didn't change isn't said again, and keeps its focus.
    if (drawn === notes.join('')) return;
    drawn = notes.join('');
    host.innerHTML = drawn;
  }

  serveActions(page, host, {
    async 'open-order'(id) {
      const { openCustomerPODetail } = await import('./order-detail.ts');
      await openCustomerPODetail(page, id, () => Promise.all([read(), changed()]));
    },
  });
  return (whose, products) => {
    meant = products;
    if (whose !== asked) {
      asked = whose;
      void read();
    }
    draw();
  };
}

const text = (value: unknown) => String(value ?? '');
const readWaiting = recordOf(
  { id: text, order_no: text, product_id: text, product_name: text, qty: text },
  'The goods of this order are unavailable',
);
