/*
 * Stores the words of an instruction as a draft, then routes them: online to the server's review,
 * offline to a form chosen from what the device reads out of them. `reviewSharedCommand` is the
 * way in for the AI entry box and for outside callers of `DodevaVhellVoiceDraft`, while `review`
 * takes a draft that was already read elsewhere. Loading and authorizing take time, so ownership
 * and `current` are asked again afterwards, before a sheet is closed or opened. A route that can't
 * go on throws a sentence for its caller to show.
 */
import { element } from '../../../core/element.ts';
import { type Phrase, say, tell } from '../../../core/phrases.ts';
import { loadVoiceDraft, saveVoiceDraft } from '../../../services/commands/shell-qv-words.ts';
import { fieldId } from '../../../services/forms/shell-form-runtime.ts';
import { ENTER_GOODS } from '../../../shared/instructions/read-entry.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import { publish } from '../../../shared/publish.ts';
import { onRelease } from '../../../shared/release-events.ts';
import type { CommandReview, VoiceFinancialDraft, VoiceRecommendation } from '../../../shared/voice-services.ts';
import type { Shell } from '../context.ts';

/** Leads the words of an instruction to where they become an entry. Nothing is posted on the way. */
export interface VoiceHandOffFunctions {
  /** Opens a form or the server's review for the words. Fails with a sentence, and the words stay kept. */
  reviewSharedCommand(words: string, current?: () => boolean): Promise<void>;
  /** Loads the review of typed and spoken instructions on first use. */
  loadCommandReview(): Promise<CommandReview>;
}

declare module '../context.ts' {
  interface ShellFunctions extends VoiceHandOffFunctions {}
}

/** The forms that take the words themselves. */
const MONEY_FORMS = { expense: 'payout', income: 'payin', transfer: 'xfer' } as const;

const NOT_KEPT = 'Nothing was saved, not even your words. Copy them, or enter it by hand.';
const UNAVAILABLE = 'Review unavailable. Your instruction is kept; retry.';

export function installVoiceHandOff(shell: Shell): VoiceHandOffFunctions {
  const { $, D, S, FORMS_STATE: FORMS } = shell;

  async function reviewSharedCommand(words: string, current = () => true): Promise<void> {
    // Storing comes before the first check, so the attempt to keep the words is made even if the
    // caller has moved on by the time it ends.
    const isKept = await shell.keepVoiceDraft(words);
    if (!current()) return;
    if (S.online) return reviewByServer(words, current);
    try {
      await reviewHere(words, current);
    } catch (error) {
      // The errors say that the words are saved. Where they couldn't be, another one is shown.
      throw isKept ? error : new Error(say(NOT_KEPT));
    }
  }

  async function reviewByServer(words: string, current: () => boolean): Promise<void> {
    // Taken before the wait: loading the review can last long enough for another business to be
    // opened, and the words must not appear there.
    const owner = businessOwner();
    const review = await shell.loadCommandReview();
    if (!owner.holds() || !current()) return;
    globalThis.ZarlenModuleStyles?.install();
    shell.closeSheets();
    await review.openAccountingCommandReview(words);
  }

  async function reviewHere(words: string, current: () => boolean): Promise<void> {
    // Captured before `authorizeView` is awaited, so that the check below compares with the view
    // in which the person asked.
    const isOwned = shell.captureWriteView();
    await globalThis.__ZarlenOfflineSales?.authorizeView();
    if (!isOwned() || !current()) return;
    const proposal = globalThis.ZarlenVoiceRecommendations?.read(words);
    if (!proposal) throw new Error(say(UNAVAILABLE));
    const { kind, requiresOnline, blockingReason } = proposal;
    // Comes before the choice by `kind`, so a payment that needs the server is refused here and
    // never reaches a form. An empty `blockingReason` gives way to the general sentence.
    if (requiresOnline) {
      const reason = blockingReason || say('Tax, money paid ahead and other dates need the internet. Connect first.');
      const sentence = 'Not entered yet: {reason} Your words are kept.';
      throw new Error(say([sentence, { reason }]));
    }
    if (kind === 'receipt' || kind === 'payment') {
      openPartyPayment(kind, words, proposal);
    } else if (kind in MONEY_FORMS) {
      shell.closeSheets();
      // The `in` check above makes the cast hold: `expense`, for example, opens `payout` with the
      // words, which that form reads itself.
      shell.openSpokenEntry(MONEY_FORMS[kind as keyof typeof MONEY_FORMS], words);
    } else if (kind === 'sale' || kind === 'purchase') {
      throw new Error(say(ENTER_GOODS));
    } else {
      throw new Error(say('This needs the internet. Your words are kept. Nothing was saved in the books.'));
    }
  }

  function openPartyPayment(kind: 'receipt' | 'payment', words: string, proposal: VoiceRecommendation): void {
    const { amount, debit, credit, selectedDocument } = proposal;
    const isReceipt = kind === 'receipt';
    // Records without a `uid` are passed over. Without that test, a proposal that names no party
    // would match the first such record, since undefined equals undefined, and a stranger would be
    // filled in.
    const party = (isReceipt ? D.customers : D.suppliers).find(({ uid }) => uid && uid === proposal.party?.id);
    // Money received is debited to the cash or bank account and money paid is credited to it, so
    // that side is the source. If the proposed account there isn't a money account, the source
    // stays empty for the person to choose.
    const proposed = isReceipt ? debit : credit;
    const source = proposed?.money ? proposed.code : '';
    // The form has to be open first: `choose` looks for its fields, and the instruction is put
    // into its body.
    shell.openEntryPartyPayment(isReceipt ? 'rcpt' : 'pay', party?.c ?? '', amount ?? '');
    choose('source', source);
    if (selectedDocument) choose('document', selectedDocument.id);
    $('#formBody')?.prepend(instruction(words, party !== undefined && source !== ''));
  }

  function choose(name: string, value: string): void {
    const picker = $<HTMLSelectElement>(`#${fieldId(name)}`);
    if (!picker) return;
    picker.value = value;
    // Setting a value from code fires no event, so the form's listeners would miss the choice. It
    // bubbles for those that listen further up.
    picker.dispatchEvent(new Event('change', { bubbles: true }));
  }

  /** What was said, above the form that was filled from it. */
  function instruction(words: string, isComplete: boolean): HTMLElement {
    const original = element('p', { dir: 'auto' });
    tell(original, 'Original instruction:');
    original.append(' ', element('bdi', { 'data-no-i18n': '', 'data-instruction': '' }, words));
    const edit = element('button', { type: 'button', class: 'btn' });
    tell(edit, 'Edit original instruction');
    edit.addEventListener('click', () => {
      shell.tap();
      shell.editInstruction(words);
    });
    const note = element('section', { class: 'note' }, original, edit);
    // Complete means that both the party and the source were found. A missing amount or document
    // doesn't bring up the request to check.
    if (isComplete) return note;
    const open = element('p', { role: 'status' });
    tell(
      open,
      'Check who, what for, and which cash or bank account. What wasn’t clear is left for you to choose. Refunds and money paid ahead need the internet.',
    );
    note.append(open);
    return note;
  }

  /** A command that was dictated on another screen. */
  function review({ kind, currency, transcript }: VoiceFinancialDraft): void {
    // It throws, so the first check that fails ends `review` and the ones after it are not
    // reached.
    const refuse = (sentence: Phrase): never => {
      throw new Error(say(sentence));
    };
    const isOpen = !shell.bookLocked() && (S.authed || S.offlineSession) && shell.canonicalFiguresReady();
    if (!isOpen) refuse('Open the current business before reviewing this command.');
    // Amounts are not converted: a draft in USD is refused while the business is kept in EUR.
    if (currency !== S.cur) refuse('Review the currency in the original message.');
    if (kind === 'expense') {
      if (!shell.dailyMayCreate('payout')) refuse('Your role cannot record this entry.');
      shell.closeSheets();
      shell.openSpokenEntry('payout', transcript);
    } else if (kind === 'sale') {
      // The role is checked first, so that someone who may not sell isn't told how to enter the
      // sale.
      if (!shell.dailyMayCreate('sale')) refuse('Your role cannot create sales.');
      refuse(
        'For a sale choose the customer, the goods and how it is paid, under New sale. Your words are kept. Nothing is saved yet.',
      );
    } else {
      refuse('Choose in the form what happened.');
    }
  }

  // The box has ended with the screen, and its sheet would no longer answer.
  onRelease(shell.platform.page, 'screen', () => {
    // Closes only if the open form sheet holds the entry box; other sheets stay as they are.
    if ($('#formSheet.on #aiEntry')) shell.closeSheets();
  });
  publish('DodevaVhellVoiceDraft', { reviewText: reviewSharedCommand, review });

  FORMS.aientry = {
    t: 'AI Entry · آسان اندراج',
    s: 'Speak, import a voice note, or paste a message. Review before recording.',
    body: () => '<div id="aiEntry"></div>',
    init() {
      const host = $('#aiEntry');
      const entryBox = globalThis.ZarlenAiEntry;
      // Both the place in the sheet and the global entry box are needed. If either is missing, the
      // sheet stays empty and a toast says so.
      if (host && entryBox) {
        entryBox.mount(host, {
          suggest: (area, words) => globalThis.ZarlenVoiceRecommendations?.render(area, words),
          draftStore: { save: saveVoiceDraft, load: loadVoiceDraft },
          manual: reviewSharedCommand,
        });
      } else {
        shell.toast('Speaking an entry doesn’t work here');
      }
      return () => false;
    },
  };

  return { reviewSharedCommand, loadCommandReview: () => import('../../instructions/command-review.ts') };
}
