/** Takes the loading overlay away as soon as there is something to see beneath it. */

import { isShown } from './startup/is-shown.ts';

const SLOW_START_MS = 5_000;
const CHECK_MS = 80;
const PATIENT_AFTER_MS = 30_000;
const PATIENT_CHECK_MS = 1_000;

const started = performance.now();

/** The shell first: to ask for a style makes the browser work out those of the whole page. */
function somethingToSee(): boolean {
  const shell = document.getElementById('zarlenRoot');
  return (shell !== null && shell.childElementCount > 0) || isShown('app') || isShown('loginContainer');
}

function check(): void {
  const overlay = document.getElementById('bootShell');
  if (!overlay) return;
  if (somethingToSee()) {
    overlay.hidden = true;
    return;
  }
  const waited = performance.now() - started;
  setTimeout(check, waited < PATIENT_AFTER_MS ? CHECK_MS : PATIENT_CHECK_MS);
}

setTimeout(check, CHECK_MS);
setTimeout(() => {
  const message = document.getElementById('bootMessage');
  if (message) message.textContent = 'Still preparing the app. If this continues, reopen it.';
}, SLOW_START_MS);
