import { reasonOf } from '../shared/reason-of.ts';

declare global {
  var __LOGIN_MODULE__: unknown;
}

const LOOK_EVERY_MS = 100;
const LONGEST_WAIT_MS = 5_000;

console.info('[app-bootstrap] Starting application bootstrap');

/**
 * True when the application is on the screen; undefined while the sign-in has it, or after a failure was shown.
 * For other pages and the phone application: nothing here calls it.
 */
export async function bootstrapApp(): Promise<true | undefined> {
  try {
    const start = performance.now();
    while (!globalThis.__LOGIN_MODULE__ && performance.now() - start < LONGEST_WAIT_MS) {
      await new Promise((resolve) => setTimeout(resolve, LOOK_EVERY_MS));
    }
    const login = document.getElementById('loginContainer');
    const app = document.getElementById('app');
    if (!login || !app) throw new Error('Missing required HTML containers (loginContainer or app)');
    return isShown(app) && !isShown(login) ? true : undefined;
  } catch (error) {
    console.error('[app-bootstrap] Failed:', error);
    showBootstrapError(reasonOf(error));
    return undefined;
  }
}

/** Says in the view what went wrong, with a way to start again. */
export function showBootstrapError(message: string): void {
  const panel = document.createElement('div');
  panel.setAttribute('role', 'alert');
  panel.style.cssText =
    'max-width: 32rem; margin: 3rem auto; padding: 1.5rem; border-radius: 10px; background: #fbe6e3; color: #8c1d17; text-align: center';
  const heading = Object.assign(document.createElement('h2'), { textContent: 'App Error' });
  const reason = Object.assign(document.createElement('p'), { textContent: message });
  const reload = Object.assign(document.createElement('button'), { type: 'button', textContent: 'Reload' });
  reload.dataset.reload = '';
  panel.append(heading, reason, reload);
  document.getElementById('view')?.replaceChildren(panel);
}

const isShown = (element: HTMLElement) => getComputedStyle(element).display !== 'none';
