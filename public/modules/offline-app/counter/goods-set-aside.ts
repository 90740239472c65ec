import { isRecord } from '../../../../packages/shared/record.ts';
import { panelRead } from '../../../services/reports/panel-read.ts';
import { enabledModules } from '../../../services/session/enabled-modules.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import { listen } from '../../../shared/events.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import { onRelease } from '../../../shared/release-events.ts';
import type { StockItem } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';

/**
 * What of the goods on hand the till may sell. Of medicines that are expired, quarantined or recalled only the server knows. They
 * stay in the stock and its value, so the items themselves say nothing of it.
 */
export interface GoodsSetAsideFunctions {
  /** In ten-thousandths. Fails where nobody can read what there is. */
  stockForSale(item: StockItem | undefined): bigint;
  /** Somebody opens the till: asks the server, in a pharmacy. */
  askForGoodsSetAside(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends GoodsSetAsideFunctions {}
}

export function installGoodsSetAside(shell: Shell): GoodsSetAsideFunctions {
  const { S, platform } = shell;
  const { signedQuantity } = documentMoney;
  /** By the product's id. */
  let setAside: ReadonlyMap<unknown, bigint> = new Map();
  onRelease(platform.page, 'identity', () => {
    setAside = new Map();
  });

  const mayAsk = () =>
    enabledModules()?.includes('pharmacy') === true &&
    S.online &&
    globalThis.ZarlenUploader?.isAuthenticated() === true;

  const panel = panelRead(platform, {
    isShown: () => shell.shownPage() === 'pos' && mayAsk(),
    owner: () => businessOwner(() => [shell.tillLocation()]),
    ask: async () => {
      const place = shell.tillLocation();
      const at = place ? `&location=${encodeURIComponent(place)}` : '';
      const answer = await globalThis.ZarlenUploader?.get(`/products?fields=set-aside${at}`);
      const goods = Array.isArray(answer) ? answer.filter(isRecord) : [];
      return new Map(goods.map(({ id, quantity }) => [id, signedQuantity(String(quantity))]));
    },
    tell(outcome) {
      const before = setAside;
      // Without an answer all is offered: the server refuses what can't be sold.
      setAside = outcome.ok ? outcome.value : new Map();
      if (String([...before]) !== String([...setAside])) shell.redrawPage('pos');
    },
  });
  // Whoever came in without a connection has the till open already when the server can be asked.
  for (const event of ['zarlen:server-write', 'zarlen:remote-change', 'zarlen:online-session-ready'] as const)
    listen(platform.page, event, panel.soon);

  return {
    stockForSale: (item) => signedQuantity(item?.s) - (setAside.get(item?.uid) ?? 0n),
    askForGoodsSetAside() {
      if (mayAsk()) void panel.now();
    },
  };
}
