import { build } from 'esbuild';
import type { Page } from 'playwright-core';
import type { Shop, View } from './harness.ts';

declare global {
  /** What a page module imports, for tests that play a page module. */
  var kit: typeof import('../../public/core.ts') & typeof import('../../public/services/mobile-report.ts');
}

const MODULES = "export * from './public/core.ts'; export * from './public/services/mobile-report.ts';";

/** An application page that holds only this markup, and the screen kit. */
export async function openScreen(shop: Shop, markup: string, view: View = {}): Promise<Page> {
  const page = await shop.open(view);
  await page.evaluate(await bundled());
  await page.evaluate((content) => {
    const [app, screen] = ['app', 'view'].map((id) => document.getElementById(id));
    document.getElementById('bootShell')?.remove();
    // Never empty: a page on which nothing was drawn shows its failure screen after three seconds.
    if (app && screen) [app.hidden, screen.innerHTML] = [false, `<!-- drawn -->${content}`];
  }, markup);
  return page;
}

let script: Promise<string> | undefined;

function bundled(): Promise<string> {
  script ??= build({
    stdin: { contents: MODULES, resolveDir: '.', loader: 'ts' },
    bundle: true,
    write: false,
    format: 'iife',
    globalName: 'globalThis.kit',
  }).then(({ outputFiles }) => outputFiles[0]?.text ?? '');
  return script;
}
