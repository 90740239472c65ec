import { busy } from '../../core/busy-button.ts';
import { element } from '../../core/element.ts';
import { tell } from '../../core/phrases.ts';
import { toast } from '../../core/toast.ts';
import type { Platform } from '../../platform/platform.ts';
import { listen, send } from '../../shared/events.ts';
import type { SessionTaken } from '../../shared/expected-owner.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { shellOwnsPage } from '../staff/hosted-menu.ts';
import { signInAgain } from './sign-in-again.ts';

const REASONS: Readonly<Record<SessionTaken, string>> = {
  TENANT_CHANGED:
    'Another business is open in this browser now. Until you switch back, nothing from this page is sent.',
  PERSON_CHANGED:
    'This browser is signed in as somebody else now. Until you sign in again, nothing from this page is sent.',
};

/** Where it is said: above the page, and in the dialog over it, which nobody has to close first and lose what they typed. */
const PLACES = {
  shell: '#zarlenRoot #main > :first-child',
  page: '#app #view',
  dialog: '#overlay-root > :last-child:not([data-dialog-closed]) .dialog__actions',
};

/** Says above every page that another tab has taken the browser's session, and leads back to it. */
export function installSessionTaken({ page }: Platform): void {
  let taken: SessionTaken | null = null;
  let notes: HTMLElement[] = [];

  function forget(): void {
    taken = null;
    for (const note of notes) note.remove();
    notes = [];
  }

  /** What was refused meanwhile is asked for again: the person's rights, the lists, a download. */
  function regain(): void {
    forget();
    send(page, 'zarlen:online-session-ready');
    void globalThis.ZarlenBusinessAccess?.refresh();
    if (!shellOwnsPage()) return;
    globalThis.ZarlenOpeningBooks?.autoUpload?.();
    void globalThis.ZarlenOpeningBooks?.pullNow?.();
  }

  async function switchBack(button: HTMLButtonElement): Promise<void> {
    const { ZarlenTenantSession: session, ZarlenUploader: uploader } = globalThis;
    const done = busy(button);
    try {
      await uploader?.post('/auth/switch-shop', { tenant_id: session?.context()?.tenantId });
      regain();
    } catch (error) {
      toast(reasonOf(error), 'warn');
    } finally {
      done();
    }
  }

  function sayIn(place: string, by: SessionTaken, business: string): void {
    const next = document.querySelector(place);
    if (!next || next.previousElementSibling?.matches('.session-taken')) return;
    const reason = element('p', {});
    const button = element('button', { type: 'button', class: 'btn' });
    tell(reason, REASONS[by]);
    tell(button, by === 'TENANT_CHANGED' ? ['Switch back to {business}', { business }] : 'Sign in again');
    button.addEventListener('click', () => {
      if (by === 'TENANT_CHANGED') void switchBack(button);
      // The shell's own sheet would lie below the dialog.
      else if (place === PLACES.shell) globalThis.ZarlenOpeningBooks?.reconnect();
      else void signInAgain(ZarlenTenantSession?.context()?.email).then((isBack) => isBack && regain());
    });
    const note = element('section', { class: 'note warn session-taken', role: 'alert' }, reason, button);
    next.before(note);
    notes.push(note);
  }

  listen(page, 'zarlen:session-taken', (by) => {
    const business = globalThis.ZarlenTenantSession?.context()?.businessName;
    if (business === undefined) return;
    if (taken !== by) {
      forget();
      taken = by;
      sayIn(shellOwnsPage() ? PLACES.shell : PLACES.page, by, business);
    }
    sayIn(PLACES.dialog, by, business);
  });
  // The tab that took the session may have given it back.
  listen(page, 'focus', () => {
    if (taken) globalThis.ZarlenUploader?.get('/auth/me').then(regain, () => {});
  });
  for (const event of ['zarlen:tenant-reset', 'zarlen:online-session-ready'] as const) listen(page, event, forget);
}
