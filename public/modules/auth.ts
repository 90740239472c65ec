import { html } from '../core/markup.ts';
import { inMarkup, say } from '../core/phrases.ts';
import type { PageFunction } from '../shared/page.ts';

/** The sign-in and sign-up screens are the shell's. These two routes of the hosted front end lead there. */
export const loginPage: PageFunction = (container) => handOver(container, 'login', 'Sign in');
export const signupPage: PageFunction = (container) => handOver(container, 'signup', 'Create account');

async function handOver(container: HTMLElement, mode: 'login' | 'signup', label: string): Promise<void> {
  // The phone application has a start page of its own, which alone knows the server.
  const target = `${location.pathname}?auth=${mode}`;
  const isThere = new URLSearchParams(location.search).get('auth') === mode;
  // Asked for this very screen, the shell did not start: sending the person there again would never end.
  if (isThere && !globalThis.__dodevaVhellStarted) return showUnavailable();
  container.innerHTML = html`<p>${inMarkup(['Opening {page}…', { page: say(label) }])} <a href="${target}">Continue</a></p>`;
  location.replace(target);
}

function showUnavailable(): void {
  if (document.getElementById('shellUnavailable')) return;
  const notice = document.createElement('section');
  notice.id = 'shellUnavailable';
  notice.className = 'note';
  notice.setAttribute('role', 'alert');
  notice.style.cssText = 'position: fixed; inset: 0 0 auto; z-index: 9900; box-shadow: var(--shadow-floating)';
  notice.innerHTML = html`<h2>Zarlen could not finish loading.</h2>
    <p>Sign-in is not available until it does. Nothing on this device has been changed. Check the connection, then try again; if the app was just updated, wait a minute first.</p>
    <button type="button" class="btn btn--primary" data-reload>Try again</button>`;
  document.body.append(notice);
  notice.querySelector('button')?.focus();
}
