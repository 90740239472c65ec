/*
 * Prepares goods that come back on a posted sale or purchase. `goodsBack` builds both preparers
 * from a `Direction`, which holds all that differs between customers and suppliers. Its `prepare`
 * settles the party first, then the document, then the lines against the goods of that document,
 * so that each answer narrows the next question. It yields the draft and the posting together, or
 * nothing while something is open.
 */
import type { Operation } from '../../../public/shared/instructions/workflows.ts';
import { findDocument } from '../documents.ts';
import { PURCHASES } from '../purchases/purchases.ts';
import { linesOfPurchase, linesOfSale, type ReturnableLine } from '../sales/returnable.ts';
import { SALES } from '../sales/sales.ts';
import { findNamed, type Named } from './names.ts';
import { wordsFor } from './payments.ts';
import type { Kind, Preparation, Preparer } from './preparation.ts';
import { findParty } from './records.ts';
import { LATEST, posted, postedSale } from './reversals.ts';

type Call = Preparation['call'];
interface Asked {
  readonly party?: string | undefined;
  readonly q?: string;
}

/** A sale or purchase from which goods can come back. */
interface Origin extends Named {
  /**
   * Null where the document names no party; it goes into the draft as it is.
   */
  readonly party: string | null;
}

interface Direction {
  readonly type: 'customer' | 'supplier';
  readonly kind: Kind;
  readonly path: '/returns' | '/purchase-returns';
  /**
   * Asked with `q` for the documents that a reference finds, and without it for the latest.
   */
  readonly origins: (call: Call, asked: Asked) => readonly Origin[];
  readonly goodsOf: (call: Call, id: string) => readonly ReturnableLine[];
  /**
   * Puts the document's id under the field name that the route of this direction expects.
   */
  readonly naming: (id: string) => object;
}

/** Goods that come back from customers, and go back to suppliers. */
export const RETURNS = {
  'sale.return': goodsBack({
    type: 'customer',
    kind: 'Sale',
    path: '/returns',
    // Without a party the spread adds no key, and the search runs over the sales of all customers.
    origins: (call, { party, ...asked }) =>
      SALES.rows(call, { ...asked, ...(party && { customer_id: party }), status: 'posted', limit: LATEST }).map(
        (sale) => ({ ...postedSale(sale), party: sale.customer_id ? String(sale.customer_id) : null }),
      ),
    // Where the document isn't found, an empty object stands in for it.
    goodsOf: (call, id) => linesOfSale(call, findDocument(call, 'sale', id) ?? {}),
    naming: (sale_id) => ({ sale_id }),
  }),
  'purchase.return': goodsBack({
    type: 'supplier',
    kind: 'Purchase',
    path: '/purchase-returns',
    origins: (call, { party, ...asked }) =>
      PURCHASES.rows(call, { ...asked, ...(party && { supplier_id: party }), status: 'posted', limit: LATEST }).map(
        ({ id, bill_no, purchase_date, total, supplier_id, supplier_name }) => ({
          ...posted(id, bill_no, purchase_date, total, supplier_name),
          party: supplier_id ? String(supplier_id) : null,
        }),
      ),
    goodsOf: (call, id) => linesOfPurchase(call, findDocument(call, 'purchase', id) ?? {}),
    naming: (purchase_id) => ({ purchase_id }),
  }),
} satisfies Partial<Record<Operation, Preparer>>;

function goodsBack({ type, kind, path, origins, goodsOf, naming }: Direction): Preparer {
  return {
    request: () => ['POST', path],
    prepare(preparation) {
      const { call, command, date } = preparation;
      const { reference, party_name, lines } = command;
      const party = party_name ? findParty(preparation, type) : undefined;
      // A party that was named but isn't settled stops the search here; going on would offer the
      // documents of everybody.
      if (party_name && !party) return undefined;
      const goodsIn = (id: string): Named[] =>
        goodsOf(call, id).map(({ productId, name }) => ({ id: productId, name }));
      // Every line must name something on the document. A return of sugar and tea keeps a sale
      // that has both and drops one that has only sugar. With no lines at all, every document
      // passes.
      const holdsAll = ({ id }: Named) => {
        const goods = goodsIn(id);
        return lines.every(({ item_name: said }) => said && findNamed(said, goods).likely.length > 0);
      };

      const asked = { party: party?.id };
      const named = reference ? origins(call, { ...asked, q: reference }) : [];
      // What the reference found already is left out, so that no document is offered twice.
      const latest = origins(call, asked).filter(({ id }) => !named.some((one) => one.id === id));
      // With a reference the latest are offered unsifted, in case its number is wrong. Without
      // one, only documents that hold all the named goods remain.
      const rows = [...named, ...(reference ? latest : latest.filter(holdsAll))];
      const origin = preparation.find<Origin>({
        key: 'document',
        kind,
        said: reference && wordsFor(reference, rows),
        rows,
        // Of several nobody can tell from which the goods are.
        usual: party && rows.length === 1 ? rows[0] : undefined,
      });
      if (!origin) return undefined;

      const goods = goodsIn(origin.id);
      // The missing goods are asked for only after the document is settled, since its goods are
      // the ones to choose from.
      if (lines.length === 0) return preparation.need('Say which product, and how much of it.');
      const items = lines.flatMap(({ item_name: said, quantity: count }, at) => {
        const item = preparation.find({ key: `line:${at}`, kind: 'Product', said, rows: goods });
        const qty = preparation.quantity(count, item);
        return item && qty ? [{ product_id: item.id, name: item.name, qty }] : [];
      });
      // A line that isn't settled is left out of `items`, so a shorter list means an open
      // question. Going on would return fewer goods than the person said.
      if (items.length < lines.length) return undefined;
      return {
        draft: {
          type,
          source_id: origin.id,
          source_reference: origin.name,
          party_id: origin.party,
          currency: call.tenant.currency,
          date,
          items,
        },
        posting: {
          path,
          body: {
            ...naming(origin.id),
            return_date: date,
            items: items.map(({ product_id, qty }) => ({ product_id, qty })),
          },
        },
      };
    },
  };
}
