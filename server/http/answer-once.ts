import type { OpenCall, Reply } from './route.ts';
import { bodyDigest } from './submissions.ts';

/**
 * A browser sends a request again by itself when the connection breaks. Before anybody is signed in there is no key for such a
 * repeat, so it is known by its content, and gets the answer of the first. `work` calls `keep` with that in the transaction of what
 * it does.
 */
export async function answerOnce(
  { people, now }: Pick<OpenCall, 'people' | 'now'>,
  content: object,
  work: (keep: (answer: Reply) => Reply) => Promise<Reply>,
): Promise<Reply> {
  const mark = bodyDigest(content);
  const known = () => people.firstAnswers.find(mark, now);
  try {
    return known() ?? (await work((answer) => people.firstAnswers.keep(mark, answer, now)));
  } catch (error) {
    // The first was still being worked on when this one began.
    const answer = known();
    if (answer) return answer;
    throw error;
  }
}
