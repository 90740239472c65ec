/*
 * Issues recovery codes, shows them until the person confirms that they are kept, and draws how
 * many are left. The codes themselves are held in memory and dropped on confirmation or when the
 * session is released. Local storage gets only the email of the person whose set is unconfirmed.
 * That mark outlives a reload and brings up a note on the dashboard until the person confirms a
 * set or dismisses the note.
 */
import { busy } from '../../../core/busy-button.ts';
import { element } from '../../../core/element.ts';
import { fmt } from '../../../core/fmt.ts';
import { html } from '../../../core/markup.ts';
import { say as speak, tell } from '../../../core/phrases.ts';
import { saveFile } from '../../../core/save-file.ts';
import { definiteRefusal } from '../../../shared/api-error.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import { onRelease } from '../../../shared/release-events.ts';
import { localKeys } from '../../../shared/storage-keys.ts';
import type { Shell } from '../context.ts';
import { formControls } from '../form-controls.ts';
import { showOnDashboard } from '../frame/dashboard-note.ts';

/** The codes that let somebody in who has forgotten the password. Each set is shown once. */
export interface RecoveryCodeFunctions {
  /** `enter`: the shell opens when the person has confirmed that the codes are kept. */
  showRecoveryCodes(codes: readonly string[], after?: 'enter'): void;
  /** Says something in the sheet of codes: no toast shows over the sign-in screen. */
  sayInCodes(message: string): void;
  /** Draws how many are left. */
  codesUI(): void;
  /** The server may have made new codes that never arrived. Whoever signs in here as this person hears of it. */
  codesMayBeLost(email: string): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends RecoveryCodeFunctions {}
}

/**
 * With this many codes or fewer, the line also advises a new set.
 */
const FEW = 2;
const NOT_ARRIVED = 'The new codes did not arrive. Issue new codes again.';
const UNSAVED = 'recoveryCodesUnsaved';

export function installRecoveryCodes(shell: Shell): RecoveryCodeFunctions {
  const { $, S, platform } = shell;
  const { local } = platform.storage;
  const { onTap, isTicked, tick } = formControls(shell);
  let codes: readonly string[] = [];
  // Kept from the showing of the codes until the tap on "done", which alone opens the new
  // business.
  let entersAfter = false;

  const status = element('p', { class: 'hint', role: 'status' });
  $('#codesDone')?.after(status);

  // Writes into the sheet's status line; an empty message clears it. The function for translated
  // phrases is imported as `speak`, because this one takes its name.
  function say(message: string): void {
    status.replaceChildren(message);
    status.scrollIntoView({ block: 'nearest' });
  }

  function forget(): void {
    codes = [];
    $('#codesList')?.replaceChildren();
  }
  // The note on the dashboard may belong to the person before. It is removed first, and `remind`
  // puts it back only if the mark fits whoever is signed in now.
  onRelease(platform.page, 'session', () => {
    forget();
    $(`#${UNSAVED}`)?.remove();
    remind();
  });

  const isUnsaved = () => {
    const email = globalThis.ZarlenTenantSession?.context()?.email;
    // With nobody signed in there is no email, and the mark fits nobody.
    return email !== undefined && local.read(localKeys.unsavedCodes) === email.toLowerCase();
  };
  // Trimmed and in lower case, so that the comparison doesn't depend on how the email was typed.
  // There is one entry: a later email replaces an earlier one.
  const noteUnsaved = (email: string) => local.write(localKeys.unsavedCodes, email.trim().toLowerCase());

  // Confirming the codes and dismissing the note both end here. The line is drawn again because
  // its advice may have depended on the mark.
  function settle(): void {
    local.remove(localKeys.unsavedCodes);
    $(`#${UNSAVED}`)?.remove();
    void codesUI();
  }

  function remind(): void {
    if (!isUnsaved()) return;
    // The action clicks the button of the sheet, so that codes are issued in one way only and that
    // button shows the progress.
    showOnDashboard(shell, {
      id: UNSAVED,
      text: 'Your newest recovery codes were not saved, and older ones may no longer work. Without them nobody can help you if you forget your password.',
      action: { label: 'Issue new recovery codes', run: () => $('#codesNew')?.click() },
      onDismiss: settle,
    });
  }

  /** Saving the file has ticked the box. A tap on it right after is meant as a tick, and must not take that away. */
  let isTickedBySaving = false;
  onTap('#codesAck', () => {
    // After a save has ticked the box, the first tap leaves it ticked and uses up the flag; the
    // second tap unticks it.
    tick('#codesAck', isTickedBySaving || !isTicked('#codesAck'));
    isTickedBySaving = false;
    say('');
  });
  onTap('#codesCopy', async () => {
    const { clipboard } = globalThis.navigator;
    if (!clipboard) return say('Copying is not available — save the file instead');
    try {
      await clipboard.writeText(codesText());
      say('Codes copied');
    } catch {
      say('Could not copy — save the file instead');
    }
  });
  onTap('#codesSave', async () => {
    try {
      await saveFile(new Blob([codesText()], { type: 'text/plain' }), 'dodevav-recovery-codes.txt', platform);
      // Must be read before the box is ticked on the next line, or it would be false every time.
      // If the box was ticked already, the next tap unticks it as usual.
      isTickedBySaving = !isTicked('#codesAck');
      tick('#codesAck', true);
    } catch (error) {
      say(reasonOf(error, 'The file could not be saved. Copy the codes instead.'));
    }
  });
  onTap('#codesDone', () => {
    // The codes can't be shown again once they are dropped, so nothing below runs without the
    // tick.
    if (!isTicked('#codesAck')) return say('Confirm you have saved the codes first');
    forget();
    settle();
    shell.closeSheets();
    if (entersAfter) shell.enterNewBusiness();
  });
  onTap('#codesNew', issueCodes);

  // Shared by copying and saving. The codes are numbered from 1 as in the sheet, so that both can
  // be compared.
  function codesText(): string {
    return [
      speak('Zarlen — recovery codes'),
      `${speak('Business')}: ${S.tenant}`,
      `${speak('Your account')}: ${S.user?.email ?? ''}`,
      `${speak(['Issued', { meaning: 'a day' }])}: ${fmt.moment(new Date(platform.clock.now()).toISOString())}`,
      '',
      speak('Each code works ONCE. Keep this with your shop papers.'),
      '',
      ...codes.map((code, at) => `${at + 1}. ${code}`),
      '',
    ].join('\n');
  }

  async function issueCodes(button: HTMLButtonElement): Promise<void> {
    const uploader = globalThis.ZarlenUploader;
    if (!uploader?.isAuthenticated()) return shell.toast('Sign in to issue new codes');
    const owner = businessOwner();
    const done = busy(button);
    try {
      const issued = await uploader.newRecoveryCodes();
      // Stops when another person or business has come in during the request, before codes could
      // appear under the wrong name.
      owner.verify();
      // An empty set is treated like a lost answer: this error is no refusal by the server, so the
      // catch below warns that the codes may be lost.
      if (issued.length === 0) throw new Error(NOT_ARRIVED);
      showRecoveryCodes(issued);
      shell.toast('New codes issued — the old ones no longer work');
      void codesUI();
    } catch (error) {
      // After a definite refusal the old codes still stand, and a toast is enough. After a lost
      // connection the server may have replaced them, so that case goes on to the lasting note.
      if (definiteRefusal(error) || !owner.holds()) return shell.toast(reasonOf(error, 'Could not issue new codes'));
      // The old ones may be void by now.
      shell.notice(NOT_ARRIVED);
      codesMayBeLost(S.user?.email ?? '');
      void codesUI();
    } finally {
      done();
    }
  }

  function showRecoveryCodes(shown: readonly string[], after?: 'enter'): void {
    // A copy, so that later changes to the caller's list don't reach the codes that are copied or
    // saved.
    codes = [...shown];
    // Until somebody says that they are kept, a reload would take them away.
    noteUnsaved(S.user?.email ?? '');
    entersAfter = after === 'enter';
    // On paper, too, one must see which shop they open.
    $('#codesFor')?.replaceChildren(element('bdi', {}, S.tenant), ' · ', element('bdi', {}, S.user?.email ?? ''));
    const list = $('#codesList');
    if (list)
      list.innerHTML = codes.map((code, at) => html`<span><small>${at + 1}</small> <b>${code}</b></span>`).join('');
    // The tick and the flag may still stand from an earlier set, and would let this one be closed
    // unconfirmed.
    tick('#codesAck', false);
    isTickedBySaving = false;
    say('');
    shell.closeSheets();
    shell.sheet('#codesSheet', true);
  }

  async function codesUI(): Promise<void> {
    const line = $('#codesStat');
    const uploader = globalThis.ZarlenUploader;
    if (!line) return;
    if (!uploader?.isAuthenticated()) return tell(line, 'Sign in to check how many are left');
    const owner = businessOwner();
    const left = await uploader.recoveryCodesRemaining();
    // An answer that comes after a change of person or business is dropped, for the line then
    // belongs to somebody else.
    if (!owner.holds()) return;
    if (left === null) return tell(line, 'Could not reach the server');
    // Five codes left from a saved set read "5 unused codes". With 2 left, or while the newest set
    // is unconfirmed, the advice follows.
    tell(
      line,
      left === 1 ? '1 unused code' : ['{count} unused codes', { count: left }],
      ...(left <= FEW || isUnsaved() ? ['— issue a new set soon'] : []),
    );
  }

  // The mark is written first because `remind` reads it. If that person isn't signed in here yet,
  // nothing shows now, and the mark waits for a later session.
  function codesMayBeLost(email: string): void {
    noteUnsaved(email);
    remind();
  }

  return { showRecoveryCodes, sayInCodes: say, codesUI: () => void codesUI(), codesMayBeLost };
}
