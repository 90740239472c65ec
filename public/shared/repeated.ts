/** The texts that stand there more than once, such as the names of namesakes. */
export function repeated(texts: Iterable<string>): ReadonlySet<string> {
  const [seen, again] = [new Set<string>(), new Set<string>()];
  for (const text of texts) (seen.has(text) ? again : seen).add(text);
  return again;
}
