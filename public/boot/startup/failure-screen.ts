export interface FailureFacts {
  /** What should be on the page by now, and whether it is. */
  present: Readonly<Record<string, boolean>>;
  log: readonly string[];
}

/** It may stand on a page whose style sheets never came, so it brings its own. White on purpose: it gets photographed. */
const STYLE = `
.boot-failure { position: fixed; inset: 0; z-index: 9800; overflow: auto; box-sizing: border-box;
  padding: calc(24px + env(safe-area-inset-top, 0px)) 16px 16px; background: #fff; color: #14201a;
  color-scheme: light; font: 400 16px/1.5 var(--font-body, system-ui, sans-serif); }
.boot-failure p { margin: 0 0 8px; }
.boot-failure > :not(style) { display: block; box-sizing: border-box; width: 100%; max-width: 640px;
  margin: 0 auto 16px; }
.boot-failure h1 { font-size: 24px; line-height: 1.25; }
.boot-failure h2 { margin: 0 0 8px; font-size: 16px; }
.boot-failure section { padding: 16px; border: 1px solid #d3dcd0; border-radius: 14px; background: #f4f7f2; }
.boot-failure section > :last-child { margin-bottom: 0; }
.boot-failure ul { margin: 0; padding-inline-start: 20px; }
.boot-failure pre { margin: 0; white-space: pre-wrap; overflow-wrap: anywhere; font: 12px/1.6 ui-monospace, monospace; }
.boot-failure button { position: sticky; bottom: 0; min-height: 48px; border: 0; border-radius: 10px;
  background: #17694a; color: #fff; box-shadow: 0 0 0 16px #fff; font: inherit; font-weight: 600; cursor: pointer; }
.boot-failure button:focus-visible { outline: 3px solid #17694a; outline-offset: 2px; }
`;

/** What a person sees when the application did not start: the likely causes, what support needs to know, and Retry. */
export function failureScreen({ present, log }: FailureFacts): HTMLElement {
  const panel = element('div', [
    element('style', [STYLE]),
    element('h1', [sign('⚠️'), words('App Failed to Load')]),
    element('section', [
      spokenAtOnce(element('p', ['The app did not initialize properly.'])),
      element('p', ['This usually means:']),
      element('ul', [
        element('li', ['Database failed to load']),
        element('li', ["A required script file didn't load"]),
        element('li', ['A script error during app start-up']),
      ]),
    ]),
    element('section', [
      element('h2', [sign('📊'), words('Diagnostic Info:')]),
      ...Object.entries(present).map(([name, there]) => element('div', [`${name}: ${there ? 'YES ✓' : 'NO ✗'}`])),
    ]),
    element('section', [
      element('h2', [sign('📝'), words('Boot Sequence Logs:')]),
      element('pre', [log.join('\n') || '(No logs captured yet)']),
    ]),
    retryButton(),
    element('p', ['If this persists, screenshot this page and share it with support.']),
  ]);
  panel.className = 'boot-failure';
  return panel;
}

/** Text is always set as text: log lines may hold anything. */
function element<Name extends keyof HTMLElementTagNameMap>(
  name: Name,
  content: (Node | string)[],
): HTMLElementTagNameMap[Name] {
  const made = document.createElement(name);
  made.append(...content);
  return made;
}

const words = (text: string) => element('span', [text]);

function sign(picture: string): HTMLElement {
  const made = element('span', [`${picture} `]);
  made.setAttribute('aria-hidden', 'true');
  return made;
}

function spokenAtOnce(made: HTMLElement): HTMLElement {
  made.setAttribute('role', 'alert');
  return made;
}

function retryButton(): HTMLButtonElement {
  const button = element('button', [sign('🔄'), words('Retry')]);
  button.type = 'button';
  button.dataset.reload = '';
  return button;
}
