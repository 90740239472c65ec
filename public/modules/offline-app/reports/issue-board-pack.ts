/*
 * Makes a PDF of the month on the screen and delivers it, provided that month, its figures and the
 * note are still the same. The state is read once at the start; isCurrent compares it with a fresh
 * reading and is handed to the authorization, the letterhead and the delivery. A failure leads to
 * a message, to another try with the new figures, or to silence if the person has gone elsewhere.
 */
import { calendarShift, monthDays } from '../../../../packages/shared/calendar-day.ts';
import { monthIn } from '../../../core/messages.ts';
import { say, speechIn } from '../../../core/phrases.ts';
import { deliverPdf, documentLease, documentPlatform, shareOrDownload } from '../../../services/document-delivery.ts';
import {
  type BoardPackContent,
  type BoardPackWords,
  boardPackPapers,
} from '../../../services/papers/board-pack-paper.ts';
import { renderBoardPackPdf } from '../../../services/papers/board-pack-pdf.ts';
import { issueDocument } from '../../../services/papers/issue-document.ts';
import { withPdfIdentity } from '../../../services/papers/letterhead.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { Shell } from '../context.ts';
import type { BoardPackState } from './board-pack-page.ts';

/** The pack on the screen as one PDF, for somebody who reads English or Urdu, whatever this person's language is. */
export async function issueBoardPack(
  shell: Shell,
  language: 'en' | 'ur',
  stateNow: () => BoardPackState,
  triesLeft = 2,
): Promise<void> {
  const { S, platform, tenantGeneration } = shell;
  const seen = stateNow();
  const { month, pack, note } = seen;
  // Covers a pack that is still being read, which has no reason of its own and gets "no figures".
  if (!pack?.ok) {
    shell.toast(['Board pack unavailable: {reason}', { reason: say(pack?.reason ?? 'no figures') }]);
    return;
  }
  // Taken before the first await, so that the delivery is tied to the business that was open when
  // the person asked.
  const generation = tenantGeneration();
  const lease = documentLease(platform.page);
  const owner = businessOwner(() => [S.cur, globalThis.ZarlenUploader]);
  const isHere = () => lease() && owner.holds() && shell.shownPage() === 'boardpack';
  const figures = figuresOf(seen);
  // The figures may have changed since the person saw them.
  const isCurrent = () => isHere() && figuresOf(stateNow()) === figures;

  try {
    await issueDocument({
      as: 'file',
      authorize: (actions) => shell.authorizeShellReport('board', actions, isCurrent),
      async prepare() {
        // English needs no pack to be loaded. For Urdu a missing ZarlenI18n counts as a failed
        // load and ends in the error below.
        const hasWords = language === 'en' || (await globalThis.ZarlenI18n?.loadPack(language));
        if (!hasWords) throw new Error('Urdu labels are unavailable');
        const { identity, note: about } = await shell.confirmedLetterhead(isCurrent);
        const speech = speechIn(language);
        const words: BoardPackWords = {
          ...speech,
          month: monthIn(language, month),
          monthBefore: monthIn(language, calendarShift(`${month}-01`, -1).slice(0, 7)),
          date: monthDays(month)?.end ?? month,
          currency: S.cur,
          amount: shell.majorOf,
        };
        // Built from the state seen at the start, not from a new reading, so the paper matches the
        // figures that isCurrent checks.
        const content: BoardPackContent = {
          pack: pack.value,
          remarks: seen.remarks,
          note,
        };
        const papers = boardPackPapers(content, words, S.tenant).map((paper) => ({
          ...withPdfIdentity(paper, identity),
          notes: [paper.notes, about && speech.say(about)].filter(Boolean).join(' '),
        }));
        return renderBoardPackPdf(papers, speech);
      },
      issue: (bytes) => {
        const name = `board-pack-${month}${language === 'ur' ? '-ur' : ''}.pdf`;
        const delivery = documentPlatform(platform);
        return deliverPdf(bytes, name, {
          platform: delivery,
          generation,
          isCurrent,
          action: shareOrDownload(delivery),
        });
      },
    });
  } catch (error) {
    // With figures unchanged the error itself is told. If they changed, two further tries are
    // allowed, three runs in all, and only for the same month; after that the person is asked to
    // check.
    if (isCurrent()) {
      shell.toast(['Board pack PDF unavailable: {reason}', { reason: say(reasonOf(error, 'export failed')) }]);
    } else if (isHere()) {
      // In a busy shop something is sold while the paper is drawn: it leaves with what the screen says now of this month.
      if (triesLeft > 0 && stateNow().month === month) return issueBoardPack(shell, language, stateNow, triesLeft - 1);
      shell.toast('The figures changed while this was being prepared. Check the report and try again.');
    }
  }
}

/**
 * One string to compare two states by. The replacer is needed because JSON.stringify throws on a
 * bigint. The note is part of it, so typing during the export counts as a change, too.
 */
const figuresOf = ({ month, pack, note }: BoardPackState) =>
  JSON.stringify([month, pack, note], (_, value) => (typeof value === 'bigint' ? String(value) : value));
