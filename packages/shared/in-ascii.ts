/**
 * The same JSON with nothing but ASCII in it. Browsers take three times as long to read one in which anything else stands, be it a
 * single dash. Also runs in workers, as text.
 */
export function inAscii(json: string): string {
  return json.replace(/[\u0080-\uffff]/g, (letter) => `\\u${letter.charCodeAt(0).toString(16).padStart(4, '0')}`);
}
