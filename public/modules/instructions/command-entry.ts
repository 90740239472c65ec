/*
 * Opens the dialog for a spoken or typed instruction and passes the words on to their review. The
 * entry box comes from a global that has to be present first. When it hands over the words, the
 * dialog closes and they go to the server review or, offline, to the shell. A snapshot of the
 * address and the sign-in ties the dialog and any late error to the session that opened it.
 */
import { anyPlace } from '../../components/page.ts';
import { addStyle } from '../../core/add-style.ts';
import { html } from '../../core/markup.ts';
import type { Modal } from '../../core/modal.ts';
import { part } from '../../core/part.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { ui } from '../../core.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import { worksOffline } from '../../services/api/network-manager.ts';
import { loadVoiceDraft, saveVoiceDraft } from '../../services/commands/shell-qv-words.ts';
import { shellOwnsPage } from '../../services/staff/hosted-menu.ts';
import { ownerSnapshot, signedIn } from '../../shared/owner-snapshot.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import look from '../../styles/command-review.css';
import { openAccountingCommandReview } from './command-review.ts';

/** Lets somebody who works against the server say or type what happened. Nothing is recorded from here: the words go on to their review. */
export async function openAccountingCommandEntry(): Promise<Modal> {
  const box = globalThis.ZarlenAiEntry;
  if (!box) throw new Error('Entry unavailable. Retry.');
  // The hash is part of the identity, so moving to another page ends it just as a change of
  // sign-in does.
  const owner = ownerSnapshot(() => [location.hash, ...signedIn()]);
  const dialog = anyPlace(undefined, owner.holds).dialog();
  addStyle(look);
  const { el, close } = dialog.open(markup());

  async function review(words: string, isCurrent: () => boolean): Promise<void> {
    if (!dialog.active() || !isCurrent()) return;
    const isOffline = worksOffline(browserPlatform());
    const shell = shellOwnsPage() ? globalThis.DodevaVhellVoiceDraft : undefined;
    // Has to come before close(), while the box is still there to receive the error.
    if (isOffline && !shell) throw new Error(say(NO_BOOK));
    close();
    try {
      await (isOffline && shell ? shell.reviewText(words, owner.holds) : openAccountingCommandReview(words));
    } catch (error) {
      // The box that would have said so has gone. The words are still in it when it opens again.
      if (owner.holds()) ui.toast(reasonOf(error), 'error');
    }
  }

  const dispose = box.mount(part(el, '[data-command-entry]'), {
    draftStore: { save: saveVoiceDraft, load: loadVoiceDraft },
    suggest: (area, words) => globalThis.ZarlenVoiceRecommendations?.render(area, words),
    manual: review,
  });
  // The box sits inside the dialog, so it is disposed of when the dialog's signal aborts.
  dialog.signal.addEventListener('abort', dispose, { once: true });
  return { el, close };
}

const NO_BOOK = 'Unlock your books first. What you said is kept.';

const markup = () => html`<div class="dialog">
  <div class="dialog__head">
    <h2>${inMarkup('Voice or typed instruction')}</h2>
    <button type="button" class="btn btn--ghost" data-close data-entry-cancel>${inMarkup('Cancel')}</button>
  </div>
  <div data-command-entry></div>
</div>`;
