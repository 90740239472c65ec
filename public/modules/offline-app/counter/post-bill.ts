import { personsPlace } from '../../../core/persons-place.ts';
import { say } from '../../../core/phrases.ts';
import { holdUploads } from '../../../local/unconfirmed-saves.ts';
import { counterPostedAmounts } from '../../../services/papers/shell-counter-receipt.ts';
import type { PostedSale } from '../../../services/shell-confirm-counter-sale-storage.ts';
import { NO_ZERO_RATE } from '../../../services/taxes/shell-tax-state.ts';
import { attempt } from '../../../services/till/shell-pos/values.ts';
import type { Quote } from '../../../services/values/shell-calc.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import type { AuthorityResult } from '../../../shared/authority-result.ts';
import type { SaleDraft } from '../../../shared/document-posting.ts';
import { OTHER_RATE } from '../../../shared/other-tax-rate.ts';
import { type OwnerSnapshot, ownerSnapshot } from '../../../shared/owner-snapshot.ts';
import { makerOf } from '../../../shared/put-off.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { Party } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';
import { itemWithOtherRate } from './line-changes.ts';
import { refusePosting } from './sale-checks.ts';
import { receiptOfBill, saleOfBill } from './sale-of-bill.ts';

const TOO_FEW =
  'only {quantity} of "{item}" in stock, less than this bill sells. Sell less of it, or receive the stock first.';

/** Who sells now, and for which business. A book that was closed and opened again is still theirs. */
export const sellerSnapshot = ({ S }: Shell): OwnerSnapshot =>
  ownerSnapshot(() => {
    const { tenantId, userId } = globalThis.ZarlenTenantSession?.context() ?? {};
    return [tenantId, userId, S.cur];
  });

/** Sells the open bill on this device: keeps it, posts it, and sees to it that the sale is stored. */
export async function postBill(shell: Shell, quote: Quote): Promise<void> {
  const { D, S, COUNTER_STATE: bill } = shell;
  const place = personsPlace();
  const no = shell.nextNo('inv', 'INV');
  const untaxed = itemWithoutTaxCode(shell);
  if (untaxed !== undefined) return void refusePosting(shell, say([NO_ZERO_RATE, { name: untaxed }]));

  const other = itemWithOtherRate(shell, bill.cart);
  if (other) return void refusePosting(shell, say([OTHER_RATE, { name: other.n }]));

  const customer = (bill.pay === 'account' && shell.cust(bill.cust)) || null;
  // A bill that was refused for lack of stock was kept as a draft. Its sale has the draft's id, even if the missing goods were
  // taken off the bill since: with another id, the draft could be sold once more.
  const uid = bill.draft?.id ?? shell.takeSaleId();
  // On disk before the sale can be: a power cut between the two would leave a sale of which nobody is told.
  const begun = { no, id: uid };
  const { holds: owns } = sellerSnapshot(shell);
  bill.saleReview = begun;
  await shell.keepBillOfSale(begun.id);
  if (bill.saleReview !== begun) return;
  bill.saleReview = null;
  if (!owns() || shell.bookLocked()) return;

  // Not before the wait, in which another tax rate or price may have come, and an earlier sale from the device book with its goods.
  const papers = shell.withReadCache(() => papersOfBill(shell, no, customer));
  if (papers?.receipt.totalMinor !== quote.totalMinor) {
    shell.forgetBillOfSale();
    // Draws the new total, and tells the person that it has changed.
    shell.posAll();
    return;
  }
  const sale = { ...papers.sale, uid };
  const stock = shell.counterStockSnapshot(bill.cart);
  const prepared = {
    no,
    cart: bill.cart,
    receipt: papers.receipt,
    sale,
    lowerStock() {
      shell.applyCounterStockSnapshot(stock);
      return stock.flatMap(({ product }) => product ?? []);
    },
    owns,
    place,
    busy: false,
  };
  const answer = handOver(shell, sale, customer);
  if (!answer.ok || !answer.id) {
    shell.forgetBillOfSale();
    // While the sale was being posted, the bill was drawn as one that can't be changed. Now it can.
    shell.posAll();
    if (answer.draftSave) bill.draft = { id: begun.id };
    return sayRefusal(shell, answer);
  }

  // It is sold. From here on nothing may fail before the counter knows it, or the bill would be sold again.
  const { id, result } = answer;
  const amounts = attempt(() => counterPostedAmounts(result, S.cur)) ?? null;
  Object.assign(sale, { v6: true, uid: id }, amounts?.fields);
  const lastListed = makerOf(D, 'invoices') ? null : D.invoices.at(-1);
  const review: PostedSale = { ...prepared, id, amounts, lastListed };
  bill.saleReview = review;
  holdUploads('sale', id);
  // A phone may drop the page as soon as the customer has gone.
  await shell.callIfThere('keepUnsent');
  await shell.confirmCounterSaleStorage(review);
}

/** What is posted of the open bill and what the customer gets: both by the same prices and taxes. Undefined if it has none now. */
function papersOfBill(shell: Shell, no: string, customer: Party | null) {
  const quote = attempt(() => shell.calc());
  return quote && { sale: saleOfBill(shell, no, quote, customer), receipt: receiptOfBill(shell, no, quote, customer) };
}

/** The server wants a tax code of its own for what isn't taxed. */
function itemWithoutTaxCode(shell: Shell): string | undefined {
  const needsCode = (shell.serverStdRate() ?? 0) > 0 && globalThis.__zarlenZeroTaxCode !== true;
  const items = needsCode ? shell.COUNTER_STATE.cart.flatMap(({ c }) => shell.item(c) ?? []) : [];
  return items.find((item) => shell.rateFor(item) === 0)?.n;
}

function handOver(shell: Shell, sale: SaleDraft, customer: Party | null): AuthorityResult {
  try {
    return shell.writeThroughSale(sale, customer);
  } catch (error) {
    // The engine answers a refusal, and never throws one. So this failed before it was asked, and nothing was sold.
    return { ok: false, reason: reasonOf(error, '') };
  }
}

async function sayRefusal(shell: Shell, answer: AuthorityResult): Promise<void> {
  const owner = globalThis.ZarlenTenantSession?.context();
  // The reason is written anew once the bill has been kept as a draft.
  await answer.draftSave;
  if (globalThis.ZarlenTenantSession?.context() !== owner) return;
  const scarce = answer.reason === 'INSUFFICIENT_STOCK' && scarceItem(shell);
  refusePosting(shell, scarce ? say([TOO_FEW, scarce]) : shell.saleRefusalText(answer.reason));
}

/** The first item of which the bill has more than there is, such as one that another till has sold meanwhile. */
function scarceItem(shell: Shell) {
  const { quantity, signedQuantity, quantityText } = documentMoney;
  for (const { c, q } of shell.COUNTER_STATE.cart) {
    const item = shell.item(c);
    const left = attempt(() => signedQuantity(item?.s));
    if (item && left !== undefined && quantity(q) > left) return { item: item.n, quantity: quantityText(left) };
  }
  return undefined;
}
