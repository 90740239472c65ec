import { isRecord } from '../../../../packages/shared/record.ts';
import { focusAgain } from '../../../core/keep-focus.ts';
import type { Platform } from '../../../platform/platform.ts';
import { getFromServer } from '../../../services/api.ts';
import { restoreDocumentId, stickyDocumentId } from '../../../services/document-identity.ts';
import { summaryCurrency } from '../../../services/financial-summary.ts';
import { fiscalToday } from '../../../services/fiscal-date.ts';
import { offlineSaleWasNotPosted } from '../../../services/offline/offline-sales-checks.ts';
import { createOfflineSaleDrafts, type OfflineSaleDraft } from '../../../services/recovery/offline-sale-draft.ts';
import { isOnlyTab } from '../../../services/recovery/only-tab.ts';
import { createSaleFormDraft, type SaleFormSnapshot } from '../../../services/sale-form-draft.ts';
import { hearScans } from '../../../services/till/till-keys.ts';
import { ApiError } from '../../../shared/api-error.ts';
import { atEnd } from '../../../shared/at-end.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import { awhile, hasOpenSale, leftSale, letWait, patiently } from '../../pos/left-sale.ts';
import type { TillPage } from '../../pos/page.ts';
import type { CartLine, NamedReceipt, OpenTicket, PosSaleIntent } from '../../pos/ticket.ts';

export interface SaleDrafts {
  /** A sale was sent before the page was closed, and nobody knows what became of it. */
  readonly isResumed: boolean;
  /** Fails while the sale that was sent may be in the books. */
  assertUnposted(): Promise<void>;
  /** Call it once the bill is made: it takes up what the storage answers only after the form has opened. */
  followUp(): Promise<void>;
}

type Stored = Partial<Record<'ticket' | 'ticketId' | 'form' | 'formId', string | undefined>>;

interface Left {
  readonly ticket: OfflineSaleDraft | undefined;
  readonly form: SaleFormSnapshot | undefined;
}

type Surroundings = Pick<Platform, 'locks' | 'page' | 'timers'>;

const OTHER_CURRENCY = 'The invoice that was kept here is in another currency. Finish it before you start another.';

const POSTED = 'The original sale is already posted locally. Check Sales and pending sync before creating another.';

const WAITS = 'An earlier invoice waits on this device. Finish this one, then open New Sale again.';

const NONE: SaleDrafts = { isResumed: false, assertUnposted: async () => undefined, followUp: async () => undefined };

/**
 * Keeps the open sale on this device, and gives the form what the last visit left: a sale that was sent and has no outcome
 * is offered again as it is, one that was not is there to be finished. Call it before the bill is made. `tell` hears whether
 * the sale is kept.
 */
export async function keepSale(
  page: TillPage,
  platform: Surroundings,
  tell: (isKept: boolean) => void,
): Promise<SaleDrafts> {
  const { review } = page;
  const { timers } = platform;
  const store = globalThis.ZarlenCommandDrafts;
  if (!store) return NONE;
  const forms = createSaleFormDraft(store);
  const tickets = createOfflineSaleDrafts(store);
  const owner = businessOwner();

  async function read(): Promise<Left | undefined> {
    if (!(await isOnlyTab(platform, 'zarlen-open-sale'))) return undefined;
    const ticket = await tickets.loadOfflineSaleDraft();
    if (ticket && ticket.body.currency !== summaryCurrency()) throw new Error(OTHER_CURRENCY);
    return { ticket, form: await forms.loadSaleFormDraft() };
  }
  const reading = patiently(read).catch((error: unknown) => {
    // What can't be read is never written over.
    page.toast(reasonOf(error), 'error');
    return undefined;
  });

  /** What is stored, as text. */
  const stored: Stored = {};
  let isResumed = false;
  let isKept = true;
  let saving: Promise<void> | undefined;

  async function keepTicket(): Promise<void> {
    const { intent } = review;
    const text = intent ? JSON.stringify(intent) : undefined;
    if (text === stored.ticket) return;
    // Before another one, that of a sale whose outcome is known goes.
    if (stored.ticketId && stored.ticketId !== intent?.body.id) {
      await tickets.clearOfflineSaleDraft(stored.ticketId);
      stored.ticketId = undefined;
    }
    if (intent) {
      await tickets.saveOfflineSaleDraft(asDraft(intent));
      stored.ticketId = intent.body.id;
    }
    stored.ticket = text;
  }

  async function keepForm(): Promise<void> {
    // What is sent stays as it was typed until the outcome is known.
    if (review.intent || review.busy) return;
    const open = review.openTicket?.();
    const snapshot = open?.cart.length ? snapshotOf(open, stickyDocumentId(review)) : undefined;
    const text = JSON.stringify(snapshot);
    if (text === stored.form) return;
    if (snapshot && stored.formId) await forms.moveSaleFormDraft(stored.formId, snapshot);
    else if (snapshot) await forms.saveSaleFormDraft(snapshot);
    else if (stored.formId) await forms.clearSaleFormDraft(stored.formId);
    Object.assign(stored, { form: text, formId: snapshot?.id });
  }

  /** One after the other: what changes meanwhile is kept after it. */
  async function save(): Promise<void> {
    // All that one tap changes is one change.
    await Promise.resolve();
    let before: string | undefined;
    do {
      before = JSON.stringify(stored);
      if (!owner.holds()) break;
      try {
        // A sold bill goes before its ticket: closed in between, the page asks once more for the same sale and sells no second.
        await keepForm();
        await keepTicket();
        await keepForm();
        isKept = true;
      } catch (error) {
        console.warn('[sales] the open sale could not be kept:', error);
        isKept = false;
      }
      tell(isKept);
    } while (isKept && JSON.stringify(stored) !== before);
    saving = undefined;
  }

  const keep = async () => {
    saving ??= save();
    await awhile(timers, saving);
  };

  function startKeeping({ ticket, form }: Left): void {
    Object.assign(stored, {
      ticket: JSON.stringify(ticket),
      ticketId: ticket?.body.id,
      form: JSON.stringify(form),
      formId: form?.id,
    });
    isResumed = ticket !== undefined && review.intent?.body.id === ticket.body.id;
    review.keep = keep;
    review.isKept = () => isKept && !saving && owner.holds();
    // Whoever asks the server first has the sale stored: the answer may be that the session has ended.
    const draft = { flush: keep };
    globalThis.DodevaValeDraft = draft;
    atEnd(page.signal, () => {
      if (globalThis.DodevaValeDraft === draft) globalThis.DodevaValeDraft = undefined;
    });
  }

  /** True when the form has to show the sale that was left. */
  function takeUp(left: Left): boolean {
    const { ticket, form } = left;
    const isOver = !ticket && form !== undefined && isPosted(form.id);
    const leftId = isOver ? undefined : (ticket?.body.id ?? form?.id);
    const isOpen = hasOpenSale(review);
    // Once it is kept, what is stored follows the form.
    const isFound = !review.keep && leftId !== undefined;
    if (isFound && isOpen && leftId !== (review.intent?.body.id ?? stickyDocumentId(review))) {
      letWait(page, WAITS);
      tell(false);
      return false;
    }
    const isRestored = isFound && !isOpen;
    if (isRestored && ticket) {
      // Given up by mistake and saved anew, it is still the same sale.
      restoreDocumentId(review, ticket.body.id);
      review.sentId = ticket.body.id;
      review.intent = intentOf(ticket);
    } else if (isRestored && form) {
      restoreDocumentId(review, form.id);
      review.sentId = form.id;
      const open = ticketOf(form);
      review.openTicket = () => open;
    } else if (isOver && !isOpen) {
      page.toast(POSTED, 'info');
    }
    startKeeping(left);
    return isRestored;
  }

  const answer = await leftSale(page, timers, reading);
  if (answer.isLate) tell(false);
  else if (answer.inTime) takeUp(answer.inTime);
  else return NONE;
  return {
    get isResumed() {
      return isResumed;
    },
    async followUp() {
      const left = await answer.late();
      if (!left) return;
      if (!takeUp(left)) return review.refresh?.();
      const { root } = page;
      const { parentElement: host } = root;
      const { activeElement: focused } = document;
      const shown = root.querySelector<HTMLElement>('.new-sale');
      // Nothing is put on the empty bill that goes: what is scanned meanwhile belongs on the one that comes.
      if (shown) shown.inert = true;
      const scans: string[] = [];
      const hearing = new AbortController();
      hearScans(document, (code) => scans.push(code), hearing);
      await page.redraw();
      hearing.abort();
      if (shown) shown.inert = false;
      const next = host?.querySelector('.new-sale')?.parentElement;
      if (focused && next) focusAgain(focused, root, next);
      for (const code of scans) typeCode(host?.querySelector('#prodSearch'), code);
    },
    async assertUnposted() {
      const id = review.intent?.body.id ?? '';
      const pending = await globalThis.ZarlenSubmissionRecovery?.pendingSubmissions();
      const isPending = pending?.some(({ path }) => path === '/sales') ?? true;
      if (isPending || isPosted(id) || !(await isUnknownToServer(id))) {
        throw new Error(
          'This sale may be saved already. Look for it under Sales and Pending submissions before you change it.',
        );
      }
    },
  };
}

/** As a scanner does, into the field for it. */
function typeCode(search: HTMLInputElement | null | undefined, code: string): void {
  if (!search) return;
  search.value = code;
  search.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }));
}

/** In the device book. Where there is none, the server's word counts. */
function isPosted(id: string): boolean {
  try {
    return !offlineSaleWasNotPosted(id);
  } catch {
    return false;
  }
}

async function isUnknownToServer(id: string): Promise<boolean> {
  try {
    await getFromServer(`/sales/${encodeURIComponent(id)}`);
    return false;
  } catch (error) {
    return error instanceof ApiError && error.status === 404;
  }
}

const asDraft = (intent: PosSaleIntent): OfflineSaleDraft => {
  const { body, preview, ticket } = intent;
  return { ...intent, body: { ...body, currency: preview.currency }, preview, cart: ticket.cart };
};

function intentOf({ cart: _, ...kept }: OfflineSaleDraft): PosSaleIntent {
  if (!isRecord(kept) || !('ticket' in kept) || !isRecord(kept.ticket)) {
    throw new Error('The saved offline ticket is invalid. Nothing was reposted.');
  }
  return { ...(kept as unknown as PosSaleIntent), uncertain: true };
}

/** Somebody has taken out the day that was proposed. An empty text is a day that follows the customer. */
const NO_DAY = 'none';

const snapshotOf = (ticket: OpenTicket, id: string): SaleFormSnapshot => ({
  version: 1,
  id,
  currency: summaryCurrency() ?? '',
  cart: ticket.cart,
  method: ticket.method,
  receipts: ticket.receipts ?? [],
  fields: {
    saleCustomer: ticket.customerId,
    saleLocation: ticket.placeId ?? '',
    // Whoever comes back on another day sells on that day.
    saleDate: ticket.date === fiscalToday() ? '' : ticket.date,
    saleDueDate: ticket.dueDate === '' ? NO_DAY : (ticket.dueDate ?? ''),
    saleDiscount: ticket.discount,
    saleTax: ticket.percent ?? '',
    saleTreatment: ticket.treatment ?? '',
    saleReceived: ticket.tender,
    saleNotes: ticket.notes,
  },
});

const ticketOf = ({ cart, method, receipts, fields }: SaleFormSnapshot): OpenTicket => ({
  // Only this form writes it.
  cart: cart as readonly CartLine[],
  method,
  receipts: receipts as readonly NamedReceipt[],
  customerId: fields.saleCustomer,
  placeId: fields.saleLocation,
  date: fields.saleDate || fiscalToday(),
  dueDate: fields.saleDueDate === NO_DAY ? '' : fields.saleDueDate || undefined,
  discount: fields.saleDiscount,
  percent: fields.saleTax,
  treatment: fields.saleTreatment,
  tender: fields.saleReceived,
  notes: fields.saleNotes,
  tax: null,
});
