/*
 * Carries an entry from typed, spoken or imported words to a draft that the person confirms. The
 * three ways meet in one message field, from which reviewWords hands the words to the caller's
 * `manual` or to the server. Work is shared, so one operation runs at a time, and what comes back
 * from a wait is dropped if its turn has ended. The words are remembered outside the box, so the
 * next mount starts with them.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { personsPlace } from '../../core/persons-place.ts';
import type { Platform } from '../../platform/platform.ts';
import { listen } from '../../shared/events.ts';
import { businessOwner } from '../../shared/owner-snapshot.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { onRelease } from '../../shared/release-events.ts';
import type { AiEntry, AiEntryDraft, AiEntryOptions } from '../../shared/voice-services.ts';
import { askToConfirm, draftMarkup } from './entry-draft.ts';
import { drawEntryFace } from './entry-face.ts';
import { entrySpeech, wordsIn } from './entry-speech.ts';
import { entryWords, type RememberedWords } from './entry-words.ts';
import { type EntryTurn, entryWork } from './entry-work.ts';
import { isTooLarge, LARGEST_AUDIO } from './voice-recorder.ts';

/** The words of the page's box. They outlive its sheet, not the person or the screen. */
interface Remembered extends RememberedWords {
  /**
   * Taken together with the empty words. Once it no longer holds, mount drops the words before it
   * draws.
   */
  owner: ReturnType<typeof businessOwner>;
}

/** Draws the box in which an entry is typed, spoken or taken from a recording. One box a page. */
export function createEntryBox(platform: Platform): AiEntry['mount'] {
  const { page } = platform;
  let dispose: (() => void) | undefined;
  let remembered = nothingSaid();

  // Puts a new object in place of the old one. A save that a closed box still has running then
  // marks the old object, not the new words.
  const forget = () => {
    remembered = nothingSaid();
  };
  onRelease(page, 'screen', () => {
    dispose?.();
    forget();
  });

  // The last box goes first: its cancel writes the stage on the host, which may be the same
  // element that the new box is drawn into.
  return function mount(host, options) {
    dispose?.();
    if (!remembered.owner.holds()) forget();
    const mine = drawBox(platform, host, options, remembered);
    dispose = mine;
    return mine;
  };
}

const nothingSaid = (): Remembered => ({ words: '', isKept: false, owner: businessOwner() });

function drawBox({ page, random }: Platform, host: HTMLElement, options: AiEntryOptions, remembered: Remembered) {
  const { manual } = options;
  const { owner } = remembered;
  const face = drawEntryFace(host);
  const { message, language, picker, draft: area } = face;
  /** Ends with the box. */
  const life = new AbortController();
  // Asked again after each wait, since meanwhile the box may have closed, its host may have left
  // the page or the person may have changed.
  const isOwn = () => !life.signal.aborted && host.isConnected && owner.holds();
  const work = entryWork(face, isOwn);
  const { refuse } = work;
  const words = entryWords(face, options, { remembered, isOwn, refuse, edited: clearDraft });
  const speech = entrySpeech(face, work, {
    begins: clearDraft,
    // The speech part has ended its work before it calls this. Otherwise reviewWords would find
    // the box busy and return.
    heard(said) {
      addWords(said);
      void reviewWords();
    },
    cancel,
  });

  // The review button is hidden while a draft is shown, so taking the draft away has to bring it
  // back.
  function clearDraft(): void {
    area.replaceChildren();
    face.interpreter.hidden = false;
  }

  function addWords(said: string): void {
    words.add(said);
    face.showStage('transcript');
  }

  async function transcribe(file: File): Promise<void> {
    if (work.isBusy() || !isOwn()) return;
    // Set before anything can be refused, because the Retry button shows only if there is an
    // action for it.
    work.offerAgain(() => transcribe(file));
    if (isTooLarge(file.size)) return refuse(['Choose audio smaller than {size} MB.', { size: LARGEST_AUDIO }]);
    const { isCurrent, signal } = work.begin();
    const place = personsPlace();
    clearDraft();
    refuse();
    face.showStage('speech');
    // Stays false after a failure, so that older words in the field are not sent to review in
    // place of the recording.
    let isWritten = false;
    try {
      const said = await wordsIn(file, { language: language.value, requestId: random.uuid(), signal });
      if (!isCurrent()) return;
      // The recording is written down now. Sending it again would add the same words a second
      // time.
      work.offerAgain();
      isWritten = true;
      addWords(said);
      place.leadTo(message);
    } catch (error) {
      if (!isCurrent()) return;
      work.stopped(reasonOf(error, 'Speech failed. Your message is kept. Retry or type.'));
    }
    if (!isCurrent()) return;
    // Comes before the review, which does nothing while the box is busy. A turn that was overtaken
    // has returned above and leaves the newer one alone.
    work.end();
    if (isWritten) await reviewWords();
  }

  async function reviewWords(): Promise<void> {
    const text = message.value;
    if (work.isBusy() || !isOwn() || !text.trim()) return;
    words.remember(text);
    work.offerAgain(reviewWords);
    const turn = work.begin();
    refuse();
    face.showStage('review');
    try {
      // The caller gets a check that turns false as soon as the turn ends or the field differs
      // from the text under review.
      if (manual) await manual(text, () => turn.isCurrent() && message.value === text);
      else await interpret(text, turn);
    } catch (error) {
      if (!turn.isCurrent()) return;
      const advice = manual
        ? 'Check what happened, and the accounts.'
        : 'That wasn’t understood. Say who, how much and what for.';
      face.showProgress('Review needs clarification. Your message is kept.');
      refuse(reasonOf(error, advice));
    }
    if (turn.isCurrent()) work.end();
  }

  async function interpret(text: string, { isCurrent, signal }: EntryTurn): Promise<void> {
    clearDraft();
    const request = { body: { text }, signal, requestId: random.uuid() };
    const answer = await globalThis.ZarlenUploader?.aiRequest('/ai-entry/interpret', request);
    if (!isCurrent()) return;
    // The field can be edited while the server reads. Retry still stands for reviewWords here, so
    // it takes the new words.
    if (message.value !== text) return refuse('Your message changed. Review the updated message again.');
    const draft = (isRecord(answer) ? answer.draft : undefined) as AiEntryDraft;
    // Draws from the answer already received and sends no request. Once it succeeds, Retry has
    // nothing left to do.
    const draw = () => {
      area.innerHTML = draftMarkup(draft);
      face.interpreter.hidden = true;
      askToConfirm(area, draft, options, { isOwn, refuse, showStage: face.showStage });
      work.offerAgain();
      refuse();
    };
    // Set before the first drawing: if that throws, Retry draws the same draft again without
    // asking the server. The first error goes to reviewWords, but a click has nobody above it,
    // hence the catch.
    work.offerAgain(() => {
      try {
        draw();
      } catch (error) {
        refuse(reasonOf(error));
      }
    });
    draw();
  }

  // The turn is ended first, so whatever the recording still reports while it halts is ignored.
  // The words in the field stay.
  function cancel(): void {
    work.cancel();
    speech.halt();
    face.showStage('ready');
    clearDraft();
  }

  // May be reached from the next mount, the release of the screen, the watcher and the caller.
  // Calls after the first do nothing.
  function dispose(): void {
    if (life.signal.aborted) return;
    cancel();
    life.abort();
    watcher.disconnect();
  }

  /** The sheet around the box was closed, or shows something else. */
  const watcher = new MutationObserver(() => {
    const sheet = host.closest('.sheetwrap');
    if (!host.isConnected || !face.card?.isConnected || (sheet && !sheet.classList.contains('on'))) dispose();
  });
  // Naming an attribute filter also switches on the watching of attributes. A sheet closes by
  // losing a class, without leaving the page.
  watcher.observe(document.body, { subtree: true, childList: true, attributeFilter: ['class'] });
  const { signal } = life;
  listen(page, 'visibilitychange', () => page.document.visibilityState === 'hidden' && cancel(), { signal });

  face.microphone.addEventListener('click', () => isOwn() && speech.toggle());
  face.importer.addEventListener('click', () => picker.click());
  picker.addEventListener('change', () => {
    // The file is taken out first, since emptying the value empties the list as well.
    const [file] = picker.files ?? [];
    // The same file may be chosen again.
    picker.value = '';
    if (file) void transcribe(file);
  });
  face.canceller.addEventListener('click', cancel);
  face.interpreter.addEventListener('click', reviewWords);

  // Also gives the microphone its label and content, which the markup leaves empty.
  work.end();
  face.showStage('ready');
  return dispose;
}
