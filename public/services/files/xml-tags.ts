/** One tag, with the text that follows it. */
export interface Tag {
  /** Without the prefix that some programs write before it. */
  readonly name: string;
  readonly isEnd: boolean;
  readonly terms: Readonly<Partial<Record<string, string>>>;
  readonly text: string;
}

/** No part of it can begin inside another one, so that no file, however it is made, is read more than once. */
const TAG = /<(\/?)(?:[\w.-]+:)?([\w.-]+)(?![\w.-])((?:[^<>"']|"[^<"]*"|'[^<']*')*)>([^<]*)/g;
const TERM = /(?<![\w:.-])([\w:.-]+)\s*=\s*(?:"([^"]*)"|'([^']*)')/g;

/**
 * The tags of an XML text, one after the other. What a document declares itself, such as entities that multiply, means nothing
 * here. A tag that is closed at once comes as two.
 */
export function* tagsOf(xml: string): Generator<Tag> {
  for (const [, slash, name = '', rest = '', text = ''] of xml.matchAll(TAG)) {
    const isClosed = rest.endsWith('/');
    yield { name, isEnd: slash === '/', terms: rest ? termsOf(rest) : NONE, text: isClosed ? '' : plain(text) };
    if (isClosed) yield { name, isEnd: true, terms: NONE, text: plain(text) };
  }
}

const NONE: Tag['terms'] = {};

function termsOf(text: string): Tag['terms'] {
  const terms: Record<string, string> = {};
  for (const [, term = '', one, other = ''] of text.matchAll(TERM)) terms[term] = plain(one ?? other);
  return terms;
}

const NAMED: Readonly<Record<string, string>> = { lt: '<', gt: '>', amp: '&', quot: '"', apos: "'" };

const plain = (text: string): string =>
  text.includes('&')
    ? text.replace(/&(?:#(\d{1,7})|#x([\da-f]{1,6})|(\w{2,4}));/gi, (whole, decimal, hex, name) => {
        const code = decimal ? Number(decimal) : Number.parseInt(hex, 16);
        return name ? (NAMED[name] ?? whole) : code <= 0x10ffff ? String.fromCodePoint(code) : '';
      })
    : text;
