import { isRecord } from '../../../packages/shared/record.ts';
import { isDocumentId } from '../document-identity.ts';
import type { CommandDrafts } from './command-drafts.ts';

/** A sale that is about to be posted without the server. Amounts come back as decimal text. */
export interface OfflineSaleDraft {
  /** What is posted. */
  body: { id: string; currency: string; [field: string]: unknown };
  cart: readonly unknown[];
  /** The prices that the person saw. */
  preview: unknown;
  method?: unknown;
  tender?: unknown;
  taxInput?: unknown;
  customerName?: unknown;
  locationName?: unknown;
  uncertain?: unknown;
  /** The server definitely refused the sale, for this reason, and nothing was posted. */
  draft_only?: boolean;
  refusal?: string;
}

/** Keeps the one ticket whose offline save isn't confirmed, so that a crash neither loses nor doubles the sale. */
export interface OfflineSaleDrafts {
  /** Refused while another ticket is kept. */
  saveOfflineSaleDraft(ticket: OfflineSaleDraft): Promise<void>;
  loadOfflineSaleDraft(): Promise<OfflineSaleDraft | undefined>;
  clearOfflineSaleDraft(id: string): Promise<void>;
}

const DRAFT = 'offline-sale-draft';

export function createOfflineSaleDrafts(drafts: CommandDrafts): OfflineSaleDrafts {
  async function loadOfflineSaleDraft(): Promise<OfflineSaleDraft | undefined> {
    const ticket = await drafts.loadCommandState(DRAFT);
    if (ticket === undefined || isTicket(ticket)) return ticket;
    throw new Error('The saved offline ticket is invalid. Nothing was reposted.');
  }

  return {
    async saveOfflineSaleDraft(ticket) {
      if (!isTicket(ticket)) throw new Error('The offline ticket cannot be saved as a recoverable draft.');
      // Copied before the wait: the form goes on.
      const copy: OfflineSaleDraft = JSON.parse(JSON.stringify(ticket, bigintAsText));
      const stored = await loadOfflineSaleDraft();
      if (stored && stored.body.id !== copy.body.id) {
        throw new Error('Reconcile the earlier offline ticket before starting another.');
      }
      await drafts.saveCommandState(DRAFT, copy, copy.body.id);
    },
    loadOfflineSaleDraft,
    async clearOfflineSaleDraft(id) {
      if (!isDocumentId(id)) throw new Error('The original ticket identity is required.');
      await drafts.discardCommandState(DRAFT, id);
    },
  };
}

function isTicket(value: unknown): value is OfflineSaleDraft {
  if (!isRecord(value) || !isRecord(value.body)) return false;
  const { body, cart, preview } = value;
  return isDocumentId(body.id) && typeof body.currency === 'string' && Array.isArray(cart) && Boolean(preview);
}

const bigintAsText = (_: string, value: unknown) => (typeof value === 'bigint' ? String(value) : value);
