import { TAX_CLASSES, tellTaxClass } from '../../../../packages/accounting-core/offline-sales-context.ts';
import { isUntaxed, taxLocationOn } from '../../../../packages/accounting-core/tax-review.ts';
import type { LocalBook } from '../../../../packages/database/open-book.ts';
import { say } from '../../../core/phrases.ts';
import { type GoodsAhead, withGoodsAhead } from '../../../local/goods-ahead.ts';
import { attempt } from '../../../services/till/shell-pos/values.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import type { AuthorityResult, OutboxDrainResult } from '../../../shared/authority-result.ts';
import type {
  DocumentDependencies,
  DocumentPosting,
  PaymentDraft,
  PurchaseDraft,
  SaleDraft,
} from '../../../shared/document-posting.ts';
import { codeOf, reasonOf } from '../../../shared/reason-of.ts';
import type { BookDocument, Party } from '../../../shared/shell-records.ts';
import { unsentDocuments } from '../../../shared/unsent-documents.ts';
import type { Shell } from '../context.ts';

/**
 * Hands documents to the offline engine, and sends the engine's own queue. Once a document is posted, its record in the
 * shell's book is marked `v6` and carries the answer's id: the engine sends it then.
 */
export interface WriteThroughFunctions {
  writeThroughCreate(path: string, body: object): AuthorityResult;
  writeThroughJournal(spec: object): AuthorityResult;
  writeThroughSale(invoice: SaleDraft, customer: Party | null): AuthorityResult;
  writeThroughPurchase(bill: PurchaseDraft, supplier: Party | null): AuthorityResult | Promise<AuthorityResult>;
  writeThroughPayment(payment: PaymentDraft, party: Party): AuthorityResult;
  writeThroughPaymentDurable(payment: PaymentDraft, party: Party, owns: () => boolean): Promise<AuthorityResult>;
  writeThroughInvoice(body: object): AuthorityResult;
  writeThroughExpense(body: object): AuthorityResult;
  writeThroughInvoicePayment(saleId: string, body: object): AuthorityResult;
  /** What a posting needs to know, as it is now. */
  postingDependencies(): DocumentDependencies;
  /** The business's tax registration in force on that day; empty when there is none. */
  taxRegistrationOn(day: string): string;
  /** Never fails: what was not taken stays in the queue. */
  drainV6Outbox(say?: (message: string) => void): Promise<OutboxDrainResult>;
  /** Why operations of the engine's queue were not taken. */
  v6Reasons(result: OutboxDrainResult): string[];
}

declare module '../context.ts' {
  interface ShellFunctions extends WriteThroughFunctions {}
}

export const ROLE_LOST =
  'Not uploaded: your role was changed. Sell no more on this page, and keep it open until the owner has given you your role back.';

/** Tells whoever lost their role: every later upload would be refused, too, and what is entered here missed in the evening. */
export function tellLostRole({ toast }: Pick<Shell, 'toast'>, error: unknown): void {
  if (codeOf(error) === 'HOSTED_ACCESS_REQUIRED') toast(ROLE_LOST);
}

const NOT_LOADED: AuthorityResult = { ok: false, reason: 'no-bridge', engaged: false };

export function installWriteThrough(shell: Shell): WriteThroughFunctions {
  const { D, S, COUNTER_STATE } = shell;
  const authority = () => globalThis.__ZarlenWriteThrough;

  function post<Answer>(posting: (seam: DocumentPosting) => Answer): Answer | AuthorityResult {
    const seam = globalThis.DodevaVhellPosting;
    return seam ? posting(seam) : { ...NOT_LOADED };
  }

  const create = (path: string, body: object) => post((seam) => seam.create({ authority: authority() }, path, body));

  const taxRegistrationOn = (day: string) => taxLocationOn(S.taxLocationPolicy, day)?.registration_status ?? '';

  const postingDependencies = (): DocumentDependencies => ({
    authority: authority(),
    item: shell.item,
    toMinor: shell.toMinor,
    rateFor: shell.rateFor,
    ratePpm: shell.ratePpm,
    ensureUid: shell.ensureUid,
    wireMethod: shell.wireMethod,
    S,
    zeroTaxCode:
      globalThis.__zarlenZeroTaxCode === true && !isUntaxed(taxLocationOn(S.taxLocationPolicy, shell.isoToday())),
    tillLocation: shell.tillLocation,
    isoToday: shell.isoToday,
    closedPeriodFor: shell.closedPeriodFor,
  });

  /** As the lists have them: the first download brings all goods there before anything else. */
  function goodsOf({ ln = [] }: SaleDraft | PurchaseDraft): GoodsAhead[] {
    const items = new Set(ln.flatMap(({ c }) => shell.item(c) ?? []));
    return [...items].flatMap(({ uid, c, n, bc, p, k, t, s, fed, upto = 0, asOf = 0 }) => {
      const latest = Math.max(upto, asOf);
      // What can't be read says nothing of the stock, and stops no sale.
      const onHand = attempt(() => documentMoney.signedQuantity(s));
      if (!uid || !latest || onHand === undefined) return [];
      const prices = { selling_price_minor: shell.toMinor(p ?? 0) ?? 0, cost_price_minor: shell.toMinor(k ?? 0) ?? 0 };
      const terms = { currency: S.cur, track_stock: fed !== undefined, ...tellTaxClass(TAX_CLASSES[t ?? 1]) };
      const product = { id: uid, sku: c, name: n, barcode: bc ?? null, ...prices, ...terms };
      return [{ product, onHand, upto: latest }];
    });
  }

  function postGoods<Answer>(document: SaleDraft | PurchaseDraft, posting: (seam: DocumentPosting) => Answer) {
    const { __ZARLEN_V6_LOCAL__: book } = globalThis;
    const act = () => post(posting);
    return book ? withGoodsAhead(book, goodsOf(document), shell.tillLocation(), act) : act();
  }

  /** What the server has now may be replaced by its own copy, which has the document's final number. */
  function settleUploadedV6Docs(book: LocalBook, queued: readonly string[]): void {
    const status = queued.length > 0 && statusOf(book);
    if (!status) return;
    const left = new Set([...Object.keys(status.waiting), ...Object.keys(status.refused)]);
    const taken = new Set(queued.filter((id) => !left.has(id)));
    const isSettled = ({ fresh, uid = '' }: BookDocument) => fresh && taken.has(uid);
    const settled = [D.invoices, D.bills, D.payments].flatMap((list: BookDocument[]) =>
      unsentDocuments(list).filter(isSettled),
    );
    for (const document of settled) document.fresh = false;
    if (settled.length > 0) shell.persist(settled);
  }

  return {
    writeThroughCreate: create,
    writeThroughJournal: (spec) => post((seam) => seam.journal({ authority: authority() }, spec)),
    writeThroughSale: (sale, customer) => postGoods(sale, (seam) => seam.sale(postingDependencies(), sale, customer)),
    writeThroughPurchase: (bill, supplier) =>
      postGoods(bill, (seam) => seam.purchase(postingDependencies(), bill, supplier)),
    writeThroughPayment: (payment, party) => post((seam) => seam.payment(postingDependencies(), payment, party)),
    writeThroughPaymentDurable: async (payment, party, owns) =>
      post((seam) => seam.paymentDurable(postingDependencies(), payment, party, owns)),
    writeThroughInvoice: (body) => create('/sales', body),
    writeThroughExpense: (body) => create('/expenses', body),
    writeThroughInvoicePayment(saleId, body) {
      if (!saleId) return { ok: false, reason: 'missing-sale-id', engaged: true };
      return create(`/sales/${encodeURIComponent(saleId)}/pay`, body);
    },
    postingDependencies,
    taxRegistrationOn,

    async drainV6Outbox(onStatus) {
      const { __ZARLEN_V6_LOCAL__: book, ZarlenUploader: uploader } = globalThis;
      const seam = authority();
      if (!seam || !book || !uploader) return { uploaded: 0, failed: 0 };
      // This device may not have its own copy of that sale yet. After a reload somebody would enter it again.
      if (COUNTER_STATE.saleReview) return { uploaded: 0, failed: 0, held: 'counter-save-unconfirmed' };
      const queued = Object.keys(statusOf(book)?.waiting ?? {});
      try {
        const result = await seam.drainOutbox(book, (operations) => {
          onStatus?.(say(['Uploading {count}…', { count: operations.length }]));
          return uploader.pushRaw(operations).catch((error: unknown) => {
            tellLostRole(shell, error);
            throw error;
          });
        });
        settleUploadedV6Docs(book, queued);
        return result;
      } catch (error) {
        return { uploaded: 0, failed: Math.max(1, queued.length), error: reasonOf(error, String(error)) };
      }
    },

    v6Reasons({ failed, error, reasons = [] }) {
      if (!(failed > 0)) return [];
      const known = [...new Set([error, ...reasons])].flatMap((reason) => reason || []);
      return known.length > 0 ? known : ['The server didn’t take the sales of the till'];
    },
  };
}

/** Undefined when the book can't be read. */
function statusOf(book: LocalBook): ReturnType<LocalBook['syncStatus']> | undefined {
  try {
    return book.syncStatus();
  } catch {
    return undefined;
  }
}
