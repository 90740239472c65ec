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
