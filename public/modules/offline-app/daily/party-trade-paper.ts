/*
 * Shows one invoice or bill from the server in the place of the party's lists, and later prints,
 * saves or shares it. The paper that was drawn is kept in one variable, which links the steps:
 * drawing sets it, issuing compares against it, and forgetting clears it. Before a paper goes out
 * the document is read again, so that what leaves matches what was seen. The caller supplies the
 * place and has to call forget when something else is drawn there.
 */
import { refuse, sameJson } from '../../../services/answers/answer-reading.ts';
import type { TradeSelection } from '../../../services/papers/trade-document.ts';
import { isOnServer } from '../../../shared/on-server.ts';
import type { Shell } from '../context.ts';
import { paperMarkup, type ShownPaper } from './party-document-markup.ts';
import { fileNumber, type PaperWay } from './party-papers.ts';

/** The place of the lists, where the paper is shown. */
interface Lists {
  /**
   * Null when there is no such place at the moment; issue then does nothing.
   */
  place(): HTMLElement | null;
  show(draw: (place: HTMLElement) => unknown): Promise<void>;
  /** Reads and draws what stands there once more. */
  drawAgain(place: HTMLElement): void;
}

/** One invoice or bill of a party, whole. */
export interface PartyTradePaper {
  renderDailyDocumentDetail(id: string): Promise<void>;
  /** Prints, saves or shares it, unless it has changed since it was drawn. */
  issue(way: string): Promise<void>;
  /** Lets go of the paper: something else stands in its place. */
  forget(): void;
}

export function partyTradePaper(shell: Shell, lists: Lists): PartyTradePaper {
  const { S, dailyButton } = shell;
  // Set after a successful read, together with the selection it was read by, so issue can ask for
  // the same document without looking at the open party again.
  let paper: ShownPaper | undefined;

  async function renderDailyDocumentDetail(id: string): Promise<void> {
    const party = shell.dailyParty();
    const { uid, n } = party?.party ?? {};
    // Name and uid are both needed, since the selection carries them to tradePaper along with the
    // answer. The check comes before the lists are touched, so they stay as they are when it
    // fails.
    if (!party || !uid || !n || !isOnServer(party.party)) {
      shell.toast('This needs the internet, and a name that is uploaded');
      return;
    }
    const kind = party.isSupplier ? 'bill' : 'invoice';
    const selection: TradeSelection = { kind, id, partyId: uid, party: n, currency: S.cur };
    const offline = 'This needs the internet, and a name that is uploaded';
    await lists.show((place) =>
      shell.fillFromServer(place, {
        offline,
        signedOut: offline,
        instead: dailyButton('Back to documents', 'documents', 'documents'),
        loading: 'Loading…',
        failed: 'Document unavailable',
        // The document and the two modules are fetched side by side. If one of the three fails,
        // the whole read fails and nothing is drawn.
        async read(server) {
          // What draws papers is fetched with the first one.
          const [answer, { tradePaper }, { reviewedDocumentBody }] = await Promise.all([
            server.get(pathOf(selection)),
            import('../../../services/papers/trade-document.ts'),
            import('../../../services/merchant-document-actions.ts'),
          ]);
          const shown = tradePaper(answer, selection);
          return { ...shown, selection, body: reviewedDocumentBody(shown.content) };
        },
        draw(document) {
          paper = document;
          place.innerHTML = paperMarkup(shell, document);
        },
      }),
    );
  }

  async function issue(way: string): Promise<void> {
    const place = lists.place();
    if (!paper || !place) return;
    // Taken out of the shared variable at the press: a redraw during the reading below can replace
    // the paper, but not the content this export is compared with.
    const { selection, number, content: seen } = paper;
    const { kind } = selection;
    await shell.issuePartyPaper(place, {
      as: way as PaperWay,
      report: kind === 'bill' ? 'pur-sum' : 'sale-sum',
      async read(server) {
        const { tradePaper } = await import('../../../services/papers/trade-document.ts');
        const { content } = tradePaper(await server.get(pathOf(selection)), selection);
        // The whole content is compared, not just a number or total. When it differs, the place is
        // redrawn first and then the export is refused, so the user gets to see the new state and
        // can decide again.
        if (!sameJson(content, seen)) {
          lists.drawAgain(place);
          refuse('The document changed during export');
        }
        return { content, fileName: `${kind}-${fileNumber(number)}.pdf` };
      },
      failed: way === 'print' ? 'Print unavailable: {reason}' : 'Document PDF unavailable: {reason}',
      changed: 'Document PDF not downloaded: it changed while the PDF was being prepared. Download it again.',
    });
  }

  return {
    renderDailyDocumentDetail,
    issue,
    // From here on issue returns at once, until another document has been drawn.
    forget() {
      paper = undefined;
    },
  };
}

/**
 * The kind in the plural is the path: an invoice with the id "a/b" gives "/invoices/a%2Fb". The
 * encoding keeps such an id within one segment.
 */
const pathOf = ({ kind, id }: TradeSelection) => `/${kind}s/${encodeURIComponent(id)}`;
