import { type Phrase, say } from '../../../core/phrases.ts';
import { documentLease } from '../../../services/document-delivery.ts';
import type { DocumentContent } from '../../../services/merchant-document-actions.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { Uploader } from '../../../shared/uploader.ts';
import type { Shell } from '../context.ts';

/**
 * Papers of one customer or supplier: shared, saved or printed from what stands in a part of their page.
 *
 *   shell.issuePartyPaper(place, {
 *     as: 'share',
 *     read: async ({ get }) => ({
 *       content: quotationContent(await get(`/quotations/${id}`), { id, partyId, party }),
 *       fileName: 'quotation-QUO-000012.pdf',
 *     }),
 *     failed: 'Quotation PDF unavailable: {reason}',
 *     changed: 'Quotation PDF not downloaded: it changed while the PDF was being prepared. Download it again.',
 *   });
 */
export interface PartyPaperFunctions {
  /** Ends when the paper has left, or the person was told why it hasn't. One at a time leaves each place. Never fails. */
  issuePartyPaper(place: HTMLElement, paper: PartyPaper): Promise<void>;
}

export interface PartyPaper {
  readonly as: PaperWay;
  /** The report whose rights it needs, by its name in `DOCUMENT_SOURCES`. */
  readonly report?: string;
  /** What it says comes from the device's own book: it leaves without a connection too. */
  readonly isOnDevice?: boolean;
  /** Reads the record anew, and refuses what is no longer what the person saw. */
  read(server: Uploader): Promise<{ readonly content: DocumentContent; readonly fileName: string }>;
  /** What is said when it fails, with a slot for the `{reason}`. */
  readonly failed: string;
  /** Said when the place shows something else by now, and nothing has left. */
  readonly changed: Phrase;
}

export type PaperWay = 'share' | 'download' | 'print';

declare module '../context.ts' {
  interface ShellFunctions extends PartyPaperFunctions {}
}

/** A number as it may stand in the name of a file. */
export const fileNumber = (number: unknown): string => String(number).replace(/[^A-Za-z0-9-]/g, '');

export function installPartyPapers(shell: Shell): PartyPaperFunctions {
  const { S, platform, DAILY_STATE } = shell;
  const leaving = new WeakSet<HTMLElement>();

  return {
    async issuePartyPaper(place, paper) {
      if (leaving.has(place)) return;
      leaving.add(place);
      const lease = documentLease(platform.page);
      const owner = businessOwner(() => [S.cur, globalThis.ZarlenUploader, DAILY_STATE.dailySelectedParty]);
      const shown = place.textContent;
      const isHere = () => lease() && owner.holds() && shell.shownPage() === 'party';
      const isCurrent = () => isHere() && place.isConnected && place.textContent === shown;
      try {
        const { issuePaper } = await import('./issue-paper.ts');
        await issuePaper(shell, paper, isCurrent);
      } catch (error) {
        if (isCurrent()) shell.toast([paper.failed, { reason: say(reasonOf(error, 'export failed')) }]);
        else if (isHere()) shell.toast(paper.changed);
      } finally {
        leaving.delete(place);
      }
    },
  };
}
