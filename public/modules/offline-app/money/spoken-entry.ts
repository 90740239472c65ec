import { LONGEST_INSTRUCTION } from '../../../../packages/shared/text-lengths.ts';
import { element } from '../../../core/element.ts';
import { html } from '../../../core/markup.ts';
import { inMarkup, type Phrase, say } from '../../../core/phrases.ts';
import { fieldId, markupField, textField } from '../../../services/forms/shell-form-runtime.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { AccountClass } from '../../../shared/shell-records.ts';
import type { SpokenAccount, SpokenEntry } from '../../../shared/voice-entry.ts';
import type { Shell } from '../context.ts';

/** The box of a form in which the whole entry is said or typed as one sentence. */
export interface SpokenEntryFunctions {
  /** Serves the box of the form that opens now. Gives what fills the form from its words. */
  bindSpokenEntry(box: SpokenBox): () => void;
}

export interface SpokenBox {
  accounts(): SpokenAccount[];
  /** Writes the proposal into the fields, and says what else is wrong with it. */
  fill(entry: SpokenEntry): readonly Phrase[];
  /** Said when nothing is. */
  ready: string;
  /** Runs after every filling. */
  filled?(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends SpokenEntryFunctions {}
}

const CLASS_NAMES: Readonly<Record<AccountClass, string>> = {
  asset: 'Asset',
  liability: 'Liability',
  equity: 'Equity',
  revenue: 'Revenue',
  expense: 'Expense',
};

const SAVED_HERE =
  '{name} is saved on this phone but did not upload yet ({reason}). It goes up with the next sync; until then choose an existing account.';
const SAVED_NOWHERE =
  '{name} is neither saved on this phone nor uploaded yet ({reason}). Keep this page open until it has gone up, and choose an existing account.';

/** The box, its button, and the place for what was understood, which the party notice shares. */
export const spokenFields = (label: string, example: string, button: string) => ({
  words: textField(label, { example, rows: 2, max: LONGEST_INSTRUCTION }),
  fill: markupField(html`<button type="button" class="btn" id="${fieldId('fill')}">${inMarkup(button)}</button>
    <div class="heard" id="${fieldId('heard')}"></div>`),
});

export function installSpokenEntry(shell: Shell): SpokenEntryFunctions {
  const { $, S } = shell;

  function bindSpokenEntry({ accounts, fill, ready, filled }: SpokenBox): () => void {
    const words = $<HTMLTextAreaElement>(`#${fieldId('words')}`);
    const area = $(`#${fieldId('heard')}`);
    const body = $('#formBody');
    if (!words || !area || !body) return () => {};
    const button = $(`#${fieldId('fill')}`);
    // Hidden where nothing on the page can read the words.
    for (const part of [words.parentElement, button]) part?.toggleAttribute('hidden', !globalThis.ZarlenVoiceEntry);

    function fillFromWords(): void {
      const reader = globalThis.ZarlenVoiceEntry;
      if (!words || !area || !body) return;
      if (reader) {
        if (words.value.trim()) body.dataset.commandOrigin = 'typed';
        const entry = reader.parse(words.value, accounts(), S.cur);
        const problems = [...entry.problems, ...fill(entry)];
        showHeard(area, entry, problems, ready);
      } else {
        showNote(area, ['Spoken entries can’t be read here. Enter the lines below.']);
      }
      filled?.();
    }

    button?.addEventListener('click', () => {
      shell.tap();
      fillFromWords();
    });
    words.addEventListener('change', fillFromWords);
    area.addEventListener('click', ({ target }) => {
      const button = target instanceof Element ? target.closest<HTMLButtonElement>('[data-add-account]') : null;
      if (!button) return;
      shell.tap();
      void addSpokenAccount(button, area, fillFromWords);
    });
    return fillFromWords;
  }

  /** An entry can only be posted to accounts that came back from the server, so the new one goes there first. */
  async function addSpokenAccount(button: HTMLButtonElement, area: HTMLElement, refill: () => void): Promise<void> {
    const { addAccount: name = '', kind, sub = '' } = button.dataset;
    if (!S.online || !globalThis.ZarlenUploader?.isAuthenticated()) {
      const sentence =
        'Adding an account needs a connection, so this phone’s book knows it before the entry is saved. Choose an existing account below, or connect and try again.';
      area.append(element('p', { role: 'alert', 'data-i18n': sentence }, say(sentence)));
      return;
    }
    const head = shell.createAccountHead(kind as AccountClass, sub, name);
    if (!head) return;
    for (const other of area.querySelectorAll<HTMLButtonElement>('[data-add-account]')) other.disabled = true;
    const progress = element('p', { role: 'status' }, say(['Adding {name} ({code})…', { name, code: head.c }]));
    area.append(progress);
    const isOwned = shell.captureWriteView();
    const isCurrent = () => isOwned() && progress.isConnected;
    try {
      await shell.uploadNow();
      await shell.pullNow();
      if (!isCurrent()) return;
      // Looked at here, because an upload doesn't fail when the server refuses a record.
      const own = shell.acctOf(head.c);
      if (own && !own.sy && !own.srv) throw new Error(say('The server has not taken the account yet.'));
      shell.toast([`${CLASS_NAMES[head.k]} account {code} {name} added`, { code: head.c, name }]);
      refill();
    } catch (error) {
      if (!isCurrent()) return;
      const reason = reasonOf(error, say('no answer'));
      const isSaved = await shell.persistNow();
      if (!isCurrent()) return;
      const sentence = isSaved ? SAVED_HERE : SAVED_NOWHERE;
      progress.replaceWith(element('p', { role: 'alert' }, say([sentence, { name, reason }])));
    }
  }

  return { bindSpokenEntry };
}

function showHeard(area: HTMLElement, entry: SpokenEntry, problems: readonly Phrase[], ready: string): void {
  const missing = [entry.debit, entry.credit].flatMap((side) => (side?.missing ? [side.missing] : []));
  const isReady = problems.length === 0 && missing.length === 0;
  const note = showNote(area, isReady ? [ready] : problems);
  for (const { name, kind, sub } of missing) {
    const attributes = { type: 'button', class: 'btn', 'data-add-account': name, 'data-kind': kind, 'data-sub': sub };
    const add = element('button', attributes);
    // One line of text: a button would set its parts apart.
    add.innerHTML = html`<span>${inMarkup('Add account')} <bdi data-no-i18n>“${name}”</bdi> (${inMarkup(CLASS_NAMES[kind])})</span>`;
    note.append(add);
  }
}

/** Puts a note with these sentences, each in a line of its own, in the place of what was heard before. */
function showNote(area: HTMLElement, sentences: readonly Phrase[]): HTMLElement {
  const note = element('div', { class: 'note', role: 'status' });
  note.innerHTML = sentences.map((sentence) => html`<p>${inMarkup(sentence)}</p>`).join('');
  area.replaceChildren(note);
  return note;
}
