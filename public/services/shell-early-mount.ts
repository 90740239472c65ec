/**
 * Puts the shell on the page while the application still loads behind it. What is typed stays in its field; the last tap
 * is kept and reaches the shell's own handlers once they are there.
 */
import { phoneBridge } from '../platform/phone-bridge.ts';
import { publish } from '../shared/publish.ts';
import type { localKeys, sessionKeys } from '../shared/storage-keys.ts';
import { firstLanguage } from './i18n/language-choices.ts';
import { asksForSignUp, showAuthTab } from './session/sign-up-link.ts';

export interface EarlyShell {
  /** The shell's root element, mounted at the first call; nothing while there is no markup or no body for it. */
  mount(): HTMLElement | undefined;
  /** Stops holding taps and puts the sign-in button back as it was. */
  release(): void;
  /** Gives the held tap to the handlers that are there now. */
  deliver(): void;
  /** What the forms say in a language, by the English: the dictionary of the page comes much later. */
  wordsOf(code: string): Readonly<Record<string, string>>;
  /** For the translator of the page, which begins with English texts. */
  returnToEnglish(): void;
}

declare global {
  var ZarlenEarlyShell: EarlyShell | undefined;
  /** True until the deferred scripts have run. Whoever needs the whole page waits for its content while this is true. */
  var __zarlenDomPending: boolean | undefined;
}

const IDENTITY_KEY: (typeof sessionKeys)['identity'] = 'zarlen_auth_context';
const LANGUAGE_KEY: (typeof localKeys)['language'] = 'dodevav.language';
const LONGEST_RESTORE_MS = 10_000;

/** By language. The build takes them from `texts/`. */
declare const FIRST_TEXTS: string | undefined;
const texts: Readonly<Record<string, Readonly<Record<string, string>>>> =
  typeof FIRST_TEXTS === 'undefined' ? {} : JSON.parse(FIRST_TEXTS);

/** Fields can be typed into from the first moment. A page that opens in a new tab needs the tap itself: a later one is blocked. */
const SERVED_BY_BROWSER = 'input, textarea, select, label, a[target]';
const HELD_EVENTS = ['click', 'keydown'] as const;

function createEarlyShell(): EarlyShell {
  let root: HTMLElement | undefined;
  let heldTarget: HTMLElement | undefined;
  let signInLabel: readonly ChildNode[] | undefined;
  let translated: readonly { node: Node; english: string; text: string }[] = [];

  const find = (id: string) => root?.querySelector<HTMLElement>(`#${id}`) ?? undefined;
  const signInButton = () => find('btnSignIn') as HTMLButtonElement | undefined;

  function hold(event: Event): void {
    const { target } = event;
    if (!(target instanceof Element)) return;
    if (event instanceof KeyboardEvent ? !isSignInByKey(event, target) : target.closest(SERVED_BY_BROWSER)) return;
    event.preventDefault();
    event.stopImmediatePropagation();

    const chosen = event instanceof KeyboardEvent ? signInButton() : controlOf(target);
    if (!chosen) return;
    if (heldTarget && heldTarget !== chosen) restoreSignInButton();
    heldTarget = chosen;
    if (chosen === signInButton()) showSigningIn();
  }

  function showSigningIn(): void {
    const button = signInButton();
    if (!button || signInLabel !== undefined) return;
    signInLabel = [...button.childNodes];
    button.disabled = true;
    button.setAttribute('aria-busy', 'true');
    const label = 'Signing in…';
    button.textContent = wordsOf(document.documentElement.lang)[label] ?? label;
  }

  function restoreSignInButton(): void {
    const button = signInButton();
    if (button && signInLabel !== undefined) {
      button.replaceChildren(...signInLabel);
      button.disabled = false;
      button.removeAttribute('aria-busy');
    }
    signInLabel = undefined;
  }

  const wordsOf = (code: string) => texts[code] ?? {};

  function translate(page: HTMLElement): void {
    const { code, dir, label } = firstLanguage(chosenLanguage());
    Object.assign(document.documentElement, { lang: code, dir });
    // Each language is called by its own name.
    page.querySelector('#authLanguage option')?.replaceChildren(label);
    const words = wordsOf(code);
    translated = textsIn(page).flatMap((node) => {
      const english = node.nodeValue ?? '';
      const text = words[english.trim()];
      return text ? [{ node, english, text }] : [];
    });
    for (const { node, text } of translated) node.nodeValue = text;
  }

  return {
    wordsOf,
    returnToEnglish() {
      // What was written anew since then is English.
      for (const { node, english, text } of translated) if (node.nodeValue === text) node.nodeValue = english;
      translated = [];
    },
    mount() {
      if (root?.isConnected) return root;
      const assets = globalThis.DodevaVhellAssets;
      if (!assets || !document.body) return undefined;
      const style = document.createElement('style');
      style.id = 'riridarez-style';
      style.textContent = assets.css + assets.dailyCss;
      document.head.append(style);

      root = document.createElement('div');
      root.id = 'zarlenRoot';
      Object.assign(root.style, { position: 'fixed', inset: '0', zIndex: '9000', overflow: 'hidden' });
      root.innerHTML = assets.html;
      document.body.append(root);
      setSafeArea();
      for (const type of HELD_EVENTS) root.addEventListener(type, hold, true);
      const forms = find('auth');
      if (forms) translate(forms);
      if (asksForSignUp(globalThis.location)) showAuthTab(root, 'up');
      const card = find('authCard');
      if (card && wasSignedIn()) showRestoring(card);
      globalThis.DodevaVtartup?.mark('shell-visible');
      return root;
    },
    release() {
      for (const type of HELD_EVENTS) root?.removeEventListener(type, hold, true);
      restoreSignInButton();
    },
    deliver() {
      const target = heldTarget;
      heldTarget = undefined;
      if (target?.isConnected) target.click();
    },
  };
}

/** The whole control, of which a finger may have met the icon: its content changes while it waits. */
const controlOf = (target: Element) =>
  target.closest<HTMLElement>('button, a') ?? (target instanceof HTMLElement ? target : undefined);

const isSignInByKey = ({ key }: KeyboardEvent, { id }: Element) =>
  key === 'Enter' && (id === 'inEmail' || id === 'inPass');

/** Whether this tab had a business open before it was loaded again. */
function wasSignedIn(): boolean {
  try {
    return Boolean(sessionStorage.getItem(IDENTITY_KEY));
  } catch {
    return false;
  }
}

function chosenLanguage(): string | null {
  try {
    return localStorage.getItem(LANGUAGE_KEY);
  } catch {
    return null;
  }
}

/** The texts of a part of the page, and what stands in its empty fields. */
function textsIn(part: HTMLElement): readonly Node[] {
  const fields = [...part.querySelectorAll('[placeholder]')].map((field) => field.getAttributeNode('placeholder'));
  const found: Node[] = fields.filter((attribute) => attribute !== null);
  const walker = document.createTreeWalker(part, NodeFilter.SHOW_TEXT);
  while (walker.nextNode()) found.push(walker.currentNode);
  return found;
}

/** The form steps back, for a while: most likely nobody has to sign in again. */
function showRestoring(card: HTMLElement): void {
  const note = document.createElement('div');
  note.id = 'authRestoring';
  note.className = 'auth-restoring';
  note.setAttribute('role', 'status');
  note.innerHTML = '<i aria-hidden="true"></i><span data-i18n="Opening your books…">Opening your books…</span>';
  card.prepend(note);
  card.classList.add('restoring');
  setTimeout(() => {
    // Whom the server has recognised waits for the books or for the PIN. The shell brings the form back itself.
    const isKnown = globalThis.ZarlenUploader?.isAuthenticated() || globalThis.ZarlenBookLock?.locked();
    if (!card.classList.contains('restoring') || isKnown) return;
    card.classList.remove('restoring');
    note.hidden = true;
  }, LONGEST_RESTORE_MS);
}

/** Some Android views draw under the status bar and say that it has no height. */
function setSafeArea(): void {
  if (phoneBridge()?.platform !== 'android') return;
  const probe = document.createElement('div');
  probe.style.cssText = 'position: fixed; visibility: hidden; width: 0; height: env(safe-area-inset-top, 0px)';
  document.body.append(probe);
  const { height } = probe.getBoundingClientRect();
  probe.remove();
  if (height < 1) document.documentElement.style.setProperty('--sat', '28px');
}

publish('ZarlenEarlyShell', createEarlyShell()).mount();

globalThis.__zarlenDomPending = document.readyState === 'loading';
document.addEventListener(
  'DOMContentLoaded',
  () => {
    globalThis.__zarlenDomPending = false;
  },
  { once: true },
);
