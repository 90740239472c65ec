import { WAY_NAMES } from '../../../../packages/accounting-core/ways-to-pay.ts';
import type { Quote } from '../../../services/values/shell-calc.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import { nextBill } from '../../../shared/counter-state.ts';
import type { PosCartLine } from '../../pos/ticket.ts';
import { handOverBill } from '../../sales/new-sale/handed-bill.ts';
import type { Shell } from '../context.ts';

/** Medicines lie in lots, which the server alone knows. While it is there, the form of a sale sells them. */
export interface ServerSaleFunctions {
  /** Something on the bill can't be sold by this device, and the server is there. */
  billNeedsServer(): boolean;
  /** Opens the form of a sale with the bill in it. `id` is that of the draft that was kept of it. */
  sellByServer(quote: Quote, id: string | undefined): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends ServerSaleFunctions {}
}

export function installServerSale(shell: Shell): ServerSaleFunctions {
  const { $, S, COUNTER_STATE: bill } = shell;

  function lineOf(code: string, qty: string): PosCartLine {
    const item = shell.item(code);
    const { uid = '', n: name = code, p, t } = item ?? {};
    const stock = documentMoney.quantityText(shell.stockForSale(item));
    const unit_price = shell.majorOf(shell.toMinor(p) ?? 0);
    return { product_id: uid, name, unit: '', stock, unit_price, zero_rated: t === 0, qty };
  }

  return {
    billNeedsServer() {
      if (!S.online || !globalThis.ZarlenUploader?.isAuthenticated()) return false;
      const products = bill.cart.flatMap(({ c }) => shell.item(c)?.uid ?? []);
      return globalThis.__ZarlenOfflineSales?.needsServer(products) ?? false;
    },

    sellByServer({ discountMinor }, id) {
      const customer = bill.pay === 'account' ? shell.cust(bill.cust) : undefined;
      const placeId = shell.tillLocation();
      handOverBill({
        id,
        ticket: {
          cart: bill.cart.map(({ c, q }) => lineOf(c, q)),
          date: shell.isoToday(),
          customerId: customer?.uid ?? '',
          discount: shell.majorOf(discountMinor),
          method: bill.pay === 'account' ? 'Credit' : WAY_NAMES[bill.pay],
          tender: customer ? '0' : shell.majorOf(shell.posTenderMinor() ?? 0n),
          ...(placeId && { placeId }),
          notes: '',
          tax: null,
        },
        taken() {
          Object.assign(bill, nextBill());
          // An undone step would put what is sold there on the next bill.
          globalThis.ZarlenUndo?.clear('pos');
          shell.posAll();
        },
      });
      // The bill goes along, or waits here: there is nothing to ask.
      const page = $('#p-pos');
      if (page) globalThis.ZarlenDismissal?.markClean(page);
      shell.forgetMountedModules('salesnew');
      shell.go('salesnew');
    },
  };
}
