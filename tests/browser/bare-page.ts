import { build } from 'esbuild';
import type { Page } from 'playwright-core';
import type { Shop, View } from './harness.ts';

declare global {
  /** The units that a bare page can install. */
  var units: typeof import('../../public/platform/browser-platform.ts') &
    typeof import('../../public/services/dismissal.ts') &
    typeof import('../../public/services/header-search.ts') &
    typeof import('../../public/core/modal.ts') &
    typeof import('../../public/services/permissions.ts');
}

const FILES = [
  'platform/browser-platform.ts',
  'services/dismissal.ts',
  'services/header-search.ts',
  'core/modal.ts',
  'services/permissions.ts',
];

const STYLES = ['app', 'dismissal', 'confirmation'].map((name) => `<link rel="stylesheet" href="/styles/${name}.css">`);

/**
 * A page with the application's styles and this markup, and nothing else: for units that must be alone to be seen. It can
 * be loaded again; then its units have to be put in again.
 */
export async function openBarePage(shop: Shop, markup: string, view: View = {}): Promise<Page> {
  const page = await shop.open({ ...view, path: '/healthz' });
  const body = `<!doctype html><meta name="viewport" content="width=device-width">${STYLES.join('')}${markup}`;
  await page.route('**/bare', (route) => route.fulfill({ contentType: 'text/html; charset=utf-8', body }));
  await page.goto(`/bare${view.path ?? ''}`);
  await addUnits(page);
  return page;
}

export async function addUnits(page: Page): Promise<void> {
  await page.evaluate(await bundled());
}

let script: Promise<string> | undefined;

function bundled(): Promise<string> {
  const contents = FILES.map((file) => `export * from './public/${file}';`).join('\n');
  script ??= build({
    stdin: { contents, resolveDir: '.', loader: 'ts' },
    bundle: true,
    write: false,
    format: 'iife',
    globalName: 'globalThis.units',
  }).then(({ outputFiles }) => outputFiles[0]?.text ?? '');
  return script;
}
