import { GROUNDS } from '../../shared/business-capabilities.ts';
import { codeOf } from '../../shared/reason-of.ts';

const WITHHELD: readonly unknown[] = ['MODULE_NOT_ENABLED', 'FORBIDDEN'];

/** Nothing where the business doesn't use what is asked for, or keeps it from the person: the page goes on without. */
export async function unlessOff<Answer>(asked: Promise<Answer>): Promise<Answer | undefined> {
  try {
    return await asked;
  } catch (error) {
    if (WITHHELD.includes(codeOf(error))) return undefined;
    throw error;
  }
}

/**
 * The same for a list on which sales rest. A refusal of it ends the person's offline access, so one that is known to be kept from
 * them isn't asked for.
 */
export const unlessWithheld = async <Answer>(path: string, ask: () => Promise<Answer>): Promise<Answer | undefined> =>
  isWithheld(path) ? undefined : unlessOff(ask());

export function isWithheld(path: string): boolean {
  const access = globalThis.ZarlenBusinessAccess;
  return !GROUNDS.test(path) && Boolean(access?.snapshot()) && access?.may('GET', path) === false;
}
