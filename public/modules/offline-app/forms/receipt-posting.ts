import type { PriceMode } from '../../../../packages/accounting-core/calculators/purchase-line.ts';
import { isRecord } from '../../../../packages/shared/record.ts';
import { part } from '../../../core/part.ts';
import { type Phrase, say } from '../../../core/phrases.ts';
import type { ExactAmount } from '../../../services/forms/shell-form-runtime.ts';
import { BY_LOT, medicineIn } from '../../../services/offline/offline-stock-policy.ts';
import { asksOfCount, countAnswerIn } from '../../../services/reviews/count-question.ts';
import { afterReceipt } from '../../../services/stock/stock-receipt.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import type { PurchaseDraft } from '../../../shared/document-posting.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import { makerOf, putAhead } from '../../../shared/put-off.ts';
import { onRelease } from '../../../shared/release-events.ts';
import type { Party, StockItem } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';
import { askForEarlier } from './earlier-entry.ts';
import { finishSave } from './finish-save.ts';
import type { PurchaseTaxes } from './purchase-taxes.ts';

/** Goods as the person entered them. */
export interface Receipt {
  supplier: Party;
  item: StockItem;
  quantity: { scaled: bigint; text: string };
  price: ExactAmount;
  priceMode: PriceMode;
  ratePpm: number;
  /** Undefined: as the rate makes it. */
  claimedTax: bigint | undefined;
}

/** The id under which a purchase is posted, and its terms. */
interface Ticket {
  readonly id: string;
  readonly terms: string;
}

/** Posts goods that came in as a purchase, once however often Save is pressed. */
export interface ReceiptPosting {
  /** Call it whenever the form is opened: until then, each Save means the same purchase. */
  begin(): void;
  /** False when nothing was posted, and the person knows why. */
  post(receipt: Receipt): Promise<boolean>;
}

export function receiptPosting(shell: Shell, taxes: PurchaseTaxes): ReceiptPosting {
  const { D } = shell;
  /** Kept while the form is open: pressed again, Save reaches the same purchase. */
  let ticket: string | undefined;
  /** A purchase that the book holds although its saving failed. Entered again, it must not be bought again. */
  let unconfirmed: Ticket | undefined;
  onRelease(shell.platform.page, 'session', () => {
    unconfirmed = undefined;
  });

  async function post(receipt: Receipt): Promise<boolean> {
    const owner = businessOwner();
    await shell.sendFirst(receipt.supplier, receipt.item);
    const isMedicine = await isMedicineNow(shell, receipt.item);
    if (!owner.holds()) return false;
    if (isMedicine) {
      shell.toast([BY_LOT, { name: receipt.item.n }]);
      return false;
    }
    await askForEarlier(shell, '/purchases');
    if (!owner.holds()) return false;
    const terms = termsOf(receipt, shell.isoToday());
    ticket ??= unconfirmed?.terms === terms ? unconfirmed.id : shell.newUid();
    const id = ticket;
    const bill = recordOf(receipt, id);
    const answer = await shell.writeThroughPurchase(bill, receipt.supplier);
    if (!answer.ok) await answer.draftSave;
    if (!owner.holds()) return false;
    if (!answer.ok) {
      if (isInBook(id)) unconfirmed = { id, terms };
      if (asksOfCount(part(document, '#formBody'), answer.refusal)) return false;
      shell.toast(['The purchase was not saved: {reason}', { reason: shell.refusalText(answer.reason) }]);
      return false;
    }
    if (unconfirmed?.id === id) unconfirmed = undefined;
    const posted = isRecord(answer.result) ? answer.result : {};
    const owed = postedAmount(shell, posted.total);
    Object.assign(
      bill,
      { v6: true, uid: answer.id ?? id },
      owed !== null && { amt: shell.majorOf(owed), amtm: String(owed) },
    );
    // One that could only be stored at a later try may have come from the device book, with its goods.
    const isListed = !makerOf(D, 'bills') && D.bills.some(({ uid }) => uid === bill.uid);
    if (!isListed) {
      takeIn(shell, receipt, postedAmount(shell, posted.inventory_cost));
      if (!putAhead(D, 'bills', bill)) D.bills.unshift(bill);
    }
    finishSave(shell, { page: 'grn', added: ['grn', receipt.item.c] });
    shell.toast(say(savedMessage(shell, bill.no, receipt, owed)) + shell.keptByPage());
    return true;
  }

  function recordOf(receipt: Receipt, uid: string): PurchaseDraft & { uid: string } {
    const { supplier, item, quantity, price, priceMode, ratePpm, claimedTax } = receipt;
    const taxCode = taxes.codeOf(item);
    return {
      no: shell.nextNo('grn', 'GRN'),
      party: supplier.n,
      sup: supplier.c,
      dt: shell.isoToday(),
      due: shell.today(),
      st: 'Open',
      res: 'purchase',
      priceMode,
      taxRatePpm: ratePpm,
      ...(taxCode !== 'ZERO' && { taxCode }),
      ...(claimedTax !== undefined && { taxMinor: String(claimedTax) }),
      ln: [{ c: item.c, n: item.n, q: quantity.text, r: price.major }],
      src: 'grn',
      fresh: true,
      uid,
      durable: true,
      keepsCount: countAnswerIn(part(document, '#formBody')),
    };
  }

  return {
    begin() {
      ticket = undefined;
    },
    post,
  };
}

/** Two receipts with the same terms are the same goods, entered twice. */
function termsOf({ supplier, item, quantity, price, priceMode, ratePpm, claimedTax }: Receipt, day: string): string {
  const goods = [supplier.uid, item.uid, quantity.text, price.major];
  return JSON.stringify([day, goods, priceMode, ratePpm, String(claimedTax ?? '')]);
}

/** Medicines come in by their lots, with the server. Of goods that are new it is asked once more. */
async function isMedicineNow({ S }: Shell, { uid = '' }: StockItem): Promise<boolean> {
  const sales = globalThis.__ZarlenOfflineSales;
  // Without an answer, what this device knows holds.
  if (S.online && sales?.needsServer([uid])) await sales.refreshStockPolicy().catch(() => undefined);
  const book = globalThis.__ZARLEN_V6_LOCAL__;
  return book ? medicineIn({ items: [{ product_id: uid }] }, book) !== undefined : false;
}

/** Whether the device book holds the purchase, also one whose saving failed. */
function isInBook(id: string): boolean {
  const book = globalThis.__ZARLEN_V6_LOCAL__;
  return book?.raw().get('SELECT 1 FROM purchases WHERE id = ?', [id]) !== undefined;
}

/** An amount of the book in minor units; null when the book doesn't say it exactly. */
function postedAmount({ S }: Shell, value: unknown): bigint | null {
  try {
    const minor = globalThis.Money ? documentMoney.major(value, globalThis.Money, S.cur) : -1n;
    return minor < 0n ? null : minor;
  } catch {
    return null;
  }
}

/** Raises the stock in the lists of this device, until the server tells what it has. */
function takeIn(shell: Shell, { item, quantity }: Receipt, cost: bigint | null): void {
  try {
    if (cost === null) throw new Error('The cost of the goods is unavailable');
    const unitCost = () => postedAmount(shell, item.k ?? 0) ?? unreadable();
    const after = afterReceipt(item, unitCost, { quantity: quantity.scaled, cost });
    item.s = documentMoney.quantityText(after.stock);
    item.k = shell.majorOf(after.unitCost);
  } catch {
    delete item.k;
    try {
      item.s = documentMoney.quantityText(documentMoney.signedQuantity(item.s ?? 0) + quantity.scaled);
    } catch {
      delete item.s;
    }
  }
}

function unreadable(): never {
  throw new Error('The cost of the item is unavailable');
}

function savedMessage(shell: Shell, no: string, { item, quantity, price }: Receipt, owed: bigint | null): Phrase {
  if (owed === null) return 'The purchase is saved. Sync to see its amount.';
  const grouped = (minor: bigint) => documentMoney.amount(shell.majorOf(minor));
  const value = shell.extendMinor(quantity.scaled, price.minor);
  const goods = { no, quantity: quantity.text, name: item.n, price: price.major, value: grouped(value) };
  const message = '{no} · {quantity} × {name} at {price} = {value} · owed {owed}';
  return [owed === value ? message : `${message} with tax`, { ...goods, owed: grouped(owed) }];
}
