/** The code after the highest of a series: "EMP-008" after "EMP-007". */
export function nextCode(codes: readonly string[], prefix: string): string {
  const numbers = codes
    .filter((code) => code.startsWith(prefix))
    .map((code) => Number(code.slice(prefix.length)))
    .filter(Number.isSafeInteger);
  return prefix + String(Math.max(0, ...numbers) + 1).padStart(3, '0');
}

/** The wanted code, or the next of its series where another record has it: two devices may have given it. */
export const freeCode = (codes: readonly string[], wanted: string): string =>
  codes.includes(wanted) ? nextCode(codes, wanted.replace(/\d+$/, '')) : wanted;
