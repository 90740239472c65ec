import { withPdfIdentity } from '../../../services/papers/letterhead.ts';
import { type ReviewedIdentity, reviewedDocumentIdentity } from '../../../services/papers/reviewed-letterhead.ts';
import type { AccountingDocumentModel } from '../../../shared/accounting-document.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import type { Shell } from '../context.ts';

/** The letterhead of every document that the shell makes. */
export interface DocumentLetterheadFunctions {
  /** The document under the confirmed letterhead of the business. Fails when it is no longer the one that was asked for. */
  withLetterhead(model: AccountingDocumentModel, isCurrent?: () => boolean): Promise<AccountingDocumentModel>;
  /** The confirmed letterhead by itself. */
  confirmedLetterhead(isCurrent?: () => boolean): Promise<ReviewedIdentity>;
}

declare module '../context.ts' {
  interface ShellFunctions extends DocumentLetterheadFunctions {}
}

export function installDocumentLetterhead(shell: Shell): DocumentLetterheadFunctions {
  const { S, platform } = shell;

  async function getSettings(): Promise<unknown> {
    const uploader = globalThis.ZarlenUploader;
    if (!uploader?.isAuthenticated()) throw new Error('Business identity needs a signed-in connection');
    return uploader.get('/settings');
  }

  async function confirmedLetterhead(isCurrent = () => true): Promise<ReviewedIdentity> {
    const owner = businessOwner(() => [globalThis.ZarlenUploader]);
    const isOurs = () => owner.holds() && isCurrent();
    const verify = () => {
      if (!isOurs()) throw new Error('The document changed during export');
    };
    verify();
    const review = { isCurrent: isOurs, getSettings, offline: !S.online, platform };
    const reviewed = await reviewedDocumentIdentity(review);
    verify();
    return reviewed;
  }

  return {
    confirmedLetterhead,
    async withLetterhead(model, isCurrent) {
      const { identity, note } = await confirmedLetterhead(isCurrent);
      // A hint for the person who sends the paper. It doesn't stand on it.
      if (note) shell.toast(note);
      return withPdfIdentity(model, identity);
    },
  };
}
