/*
 * Prints, downloads or shares a party's paper through issueDocument, which is given the steps to
 * authorize, prepare and issue it. Preparing reads the content and the letterhead and builds the
 * model, and issuing takes what was prepared. The check isCurrent goes along through the steps, so
 * that a paper that is out of date fails instead of being handed out.
 */
import { deliverPdf, documentPlatform, shareOrDownload } from '../../../services/document-delivery.ts';
import { brandedCommitmentModel } from '../../../services/merchant-document-actions.ts';
import { renderAccountingPdf } from '../../../services/papers/accounting-pdf.ts';
import { issueDocument } from '../../../services/papers/issue-document.ts';
import { printAccountingDocumentModel } from '../../../services/papers/print-statement.ts';
import { reviewedDocumentIdentity } from '../../../services/papers/reviewed-letterhead.ts';
import type { Shell } from '../context.ts';
import type { PartyPaper } from './party-papers.ts';

/** What a paper needs besides its words. It is fetched with the first one, because it draws PDF files. */
export async function issuePaper(
  { S, platform, tenantGeneration, authorizeShellReport, toast }: Shell,
  { as, report, isOnDevice = false, read }: PartyPaper,
  isCurrent: () => boolean,
): Promise<void> {
  const server = globalThis.ZarlenUploader;
  // Taken before the first wait, so the delivery gets the generation in which the paper was asked
  // for.
  const generation = tenantGeneration();
  const verify = () => {
    if (!isCurrent()) throw new Error('The document changed during export');
  };
  await issueDocument({
    as: as === 'print' ? 'print' : 'file',
    authorize: async (actions) => (report ? authorizeShellReport(report, actions, isCurrent) : verify),
    async prepare() {
      const isConnected = S.online && server?.isAuthenticated() === true;
      // The uploader has to be there even for a paper from the device, because `read` is handed
      // it.
      if (!server || !(isConnected || isOnDevice)) {
        throw new Error('Connect and sign in to this business for a verified backup');
      }
      const { content, fileName } = await read(server);
      // Reading may take long. An outdated paper stops here, before its letterhead is looked up.
      verify();
      const getSettings = () => server.get('/settings');
      const offline = !isConnected;
      const { identity, note } = await reviewedDocumentIdentity({ isCurrent, getSettings, platform, offline });
      // A hint for the person who sends the paper. It doesn't stand on it.
      if (note) toast(note);
      const model = brandedCommitmentModel(content, identity);
      return { model, identity, fileName, pdf: as === 'print' ? null : await renderAccountingPdf(model) };
    },
    async issue({ model, identity, fileName, pdf }) {
      // No PDF was drawn for printing, and that alone tells the two ways apart here.
      if (!pdf) return printAccountingDocumentModel(model, identity);
      const delivery = documentPlatform(platform);
      await deliverPdf(pdf, fileName, {
        platform: delivery,
        generation,
        isCurrent,
        action: as === 'share' ? shareOrDownload(delivery) : 'download',
      });
    },
  });
}
