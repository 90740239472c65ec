import { isRecord } from '../../../../packages/shared/record.ts';
import { say } from '../../../core/phrases.ts';
import { isKeptByPageOnly } from '../../../shared/device-book.ts';
import { plainly } from '../../../shared/reason-of.ts';
import { seriesOf, tillIn, tillNumber, unknownTill } from '../../../shared/receipt-number.ts';
import type { DocumentCounters } from '../../../shared/shell-records.ts';
import { ownedKeys } from '../../../shared/storage-keys.ts';
import { lastReceipt } from '../book/last-receipt.ts';
import type { Shell } from '../context.ts';

/** Documents that only this device has so far: their numbers, and what is said of them. */
export interface LocalDocumentFunctions {
  /** The next number of a kind in the series of this till: "INV-1043". It is used up, whatever becomes of the document. */
  nextNo(kind: keyof DocumentCounters, prefix: string): string;
  /** Whether this till has a series of its own, which the server tells when somebody signs in. */
  hasSeries(): boolean;
  /**
   * The end of a sentence about a document that still has to be sent: whether this device keeps it, or this page alone.
   * `kept` takes the place of the usual words where it does.
   */
  savedHere(kept?: string): string;
  /** The end of the sentence that says that a record is saved: without a PIN, only this page has what still waits. */
  keptByPage(): string;
  /** Why the engine took no sale, for the person. */
  saleRefusalText(reason: string | undefined): string;
  /** Why the engine took no purchase or payment, for the person. */
  refusalText(reason: string | undefined): string;
}

declare module '../context.ts' {
  interface ShellFunctions extends LocalDocumentFunctions {}
}

/** What records mean that only this device has: documents name those that the server knows. */
const notYet = (whatOf: string) =>
  `${whatOf} has not reached the server yet. Connect, wait until nothing is waiting under Sync, then try again. Nothing was saved.`;
const REFUSED: Readonly<Record<string, string>> = {
  'supplier-not-yet-on-server': notYet('this supplier'),
  'customer-not-yet-on-server': notYet('this customer'),
  'party-not-yet-on-server': notYet('this name'),
  'product-not-yet-on-server': notYet('an item'),
  MISSING_PARTY:
    "this name has not reached this phone's book yet. Wait for the download to finish (Sync shows it), then try again. Nothing was saved.",
};

export const PERIOD_IS_CLOSED = 'The books of that month are closed. Choose another date.';
const REFUSED_ENTRY: Readonly<Record<string, string>> = { ...REFUSED, 'period-closed': PERIOD_IS_CLOSED };

/** What the engine's words for a refusal mean at the counter. */
const REFUSED_SALE: Readonly<Record<string, string>> = {
  ...REFUSED,
  NO_PRODUCT:
    "an item in this sale has not reached this phone's book yet. Wait for the download to finish (Sync shows it), then try again. Nothing was saved.",
  NO_WAREHOUSE:
    "this business has not reached this phone's book yet. Wait for the download to finish (Sync shows it), then try again. Nothing was saved.",
  INSUFFICIENT_STOCK: 'the book has less in stock than this bill sells. Sell less of it, or receive the stock first.',
  TOO_FEW_LINES: 'the bill comes to 0, so there is nothing to post. Give it a price, or take the goods out of stock.',
};

const KEEP_OPEN = 'waiting to upload: keep this page open';

export function installLocalDocuments(shell: Shell): LocalDocumentFunctions {
  const { SEQ } = shell;
  const { local } = shell.platform.storage;

  /** A receipt may be in a customer's hands whose sale this browser kept only while its page was open. */
  function givenNumbers(): Record<string, unknown> {
    const tenantId = globalThis.ZarlenTenantSession?.context()?.tenantId;
    const given = tenantId && local.readJson(ownedKeys.documentNumbers(tenantId));
    return isRecord(given) ? given : {};
  }

  const textOf = (meaning: string | undefined, reason = '') =>
    meaning ? `${say(meaning)} (${reason})` : say(plainly(reason) || 'the books on this device aren’t open yet');

  return {
    hasSeries: () => Boolean(givenNumbers().till),
    nextNo(kind, prefix) {
      const given = givenNumbers();
      const till = tillIn(given) || unknownTill(shell.platform.random);
      const series = seriesOf(prefix, till);
      const last = kind === 'inv' ? lastReceipt(series) : 0;
      SEQ[kind] = Math.max(Number(given[kind]) || 0, SEQ[kind] || 0, last) + 1;
      const tenantId = globalThis.ZarlenTenantSession?.context()?.tenantId;
      const numbers = { ...given, till, [kind]: SEQ[kind] };
      if (tenantId) local.write(ownedKeys.documentNumbers(tenantId), JSON.stringify(numbers));
      return tillNumber(series, SEQ[kind]);
    },
    savedHere(kept = 'saved on this phone, waiting to upload') {
      return ` · ${say(isKeptByPageOnly() ? KEEP_OPEN : kept)}`;
    },
    keptByPage: () => (isKeptByPageOnly() && shell.pendingCount() !== 0 ? ` · ${say(KEEP_OPEN)}` : ''),
    saleRefusalText: (reason) => textOf(REFUSED_SALE[reason ?? ''], reason),
    refusalText: (reason) => textOf(REFUSED_ENTRY[reason ?? ''], reason),
  };
}
