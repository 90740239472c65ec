/** Lines such as "sold 2 soap => sale.create soap 2": what is said, and what it means in short. */
export const casesOf = (sentences: string): [words: string, expected: string][] =>
  sentences.split('\n').flatMap((line) => {
    const [words, expected] = line.split(' => ');
    return words && expected ? [[words, expected]] : [];
  });
