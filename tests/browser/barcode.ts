/**
 * Draws a 13-digit code as 95 modules: 3 + 42 + 5 + 42 + 3. The check digit must already be in
 * `code`.
 */
const LEFT = [
  '0001101',
  '0011001',
  '0010011',
  '0111101',
  '0100011',
  '0110001',
  '0101111',
  '0111011',
  '0110111',
  '0001011',
];
const PARITY = ['000000', '001011', '001101', '001110', '010011', '011001', '011100', '010101', '010110', '011010'];

/** The bars of an EAN-13 code, as they are printed: 1 is black. */
export function barsOf(code: string): string {
  const flip = (bars: string) => bars.replace(/./g, (bar) => (bar === '1' ? '0' : '1'));
  const [first = 0, ...digits] = [...code].map(Number);
  const encoded = digits.map((digit, at) => {
    const left = LEFT[digit] ?? '';
    if (at >= 6) return flip(left);
    // The first digit has no bars; it picks the parity row. 4 gives `010011`, which mirrors the
    // second, fifth and sixth.
    return PARITY[first]?.[at] === '1' ? [...flip(left)].reverse().join('') : left;
  });
  return `101${encoded.slice(0, 6).join('')}01010${encoded.slice(6).join('')}101`;
}
