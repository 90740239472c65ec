import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';

/**
 * The text of a script that makes a page believe it runs on a phone. Give it to the browser context before its first
 * page: `await context.addInitScript({ content: await phoneScript() })`. The phone keeps its files, keys and faults in
 * that context; `page.evaluate(() => ZarlenPhoneTest?.fail('keystore busy'))` makes it fail.
 */
export async function phoneScript(): Promise<string> {
  const entry = fileURLToPath(new URL('./phone-page.ts', import.meta.url));
  const { outputFiles } = await build({ entryPoints: [entry], bundle: true, format: 'iife', write: false });
  return outputFiles[0]?.text ?? '';
}
