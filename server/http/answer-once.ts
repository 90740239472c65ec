import type { People } from '../store/people.ts';
import { bodyDigest } from './submissions.ts';

const KEPT_MS = 60_000;

/** The answers of each server, by what was asked. */
const answered = new WeakMap<People, Map<string, Promise<unknown>>>();

/**
 * A browser sends a request again by itself when the connection breaks. Before anybody is signed in there is no key for such a
 * repeat, so it is known by its content, and gets the answer of the first.
 */
export function answerOnce<T>(people: People, content: object, work: () => Promise<T>): Promise<T> {
  const answers = answered.get(people) ?? new Map<string, Promise<T>>();
  answered.set(people, answers);
  const mark = bodyDigest(content);
  const known = answers.get(mark);
  if (known) return known as Promise<T>;
  const answer = work();
  const forget = () => answers.delete(mark);
  answers.set(mark, answer);
  answer.then(() => setTimeout(forget, KEPT_MS).unref(), forget);
  return answer;
}
