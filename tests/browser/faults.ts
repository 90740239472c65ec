import { readFile } from 'node:fs/promises';
import type { Page } from 'playwright-core';

/** What a checker for screen readers, contrast and sizes finds on the page: the rule, and where it is broken. */
export async function faults(page: Page, place: string): Promise<string[]> {
  await page.evaluate(await checker);
  const found = await page.evaluate(async () => {
    const { axe } = globalThis as unknown as { axe: Checker };
    const { violations } = await axe.run(document, {
      rules: { 'target-size': { enabled: true } },
      // What passes needn't be described.
      resultTypes: ['violations'],
    });
    // What lies half behind the bar with Complete Sale comes out when the page is scrolled.
    const isHidden = (summary: string) => summary.includes('partially obscured');
    // A day is written over its field, whose own text is transparent.
    const isWrittenOver = (target: string) =>
      document.querySelector(target)?.matches('.date-field:not(.is-typing) input');
    const broken = violations.flatMap(({ id, nodes }) =>
      nodes
        .filter(
          ({ target, failureSummary }) =>
            !isHidden(failureSummary) && !(id === 'color-contrast' && isWrittenOver(`${target}`)),
        )
        .map(({ target }) => `${id} ${target}`),
    );
    // Screen readers call these invalid before anybody has been there.
    const untouched = [...document.querySelectorAll<HTMLInputElement>('form :invalid:not(fieldset, [aria-invalid])')];
    return [...broken, ...untouched.map(({ name, id }) => `invalid from the start: ${name || id}`)];
  });
  return found.map((fault) => `${place}: ${fault}`);
}

/** What is used of it. */
interface Checker {
  run(
    page: Document,
    options: object,
  ): Promise<{ violations: { id: string; nodes: { target: string[]; failureSummary: string }[] }[] }>;
}

const checker = readFile('node_modules/axe-core/axe.min.js', 'utf8').then((source) => `${source};0`);
