// All that the engine may use beyond the language: it has no page, no network and no timer.
declare const console: {
  warn(...words: unknown[]): void;
  error(...words: unknown[]): void;
};

declare const crypto: {
  getRandomValues<T extends Uint8Array>(bytes: T): T;
  randomUUID(): string;
};

declare class TextEncoder {
  encode(text: string): Uint8Array;
}

declare class TextDecoder {
  constructor(label?: string, options?: { fatal?: boolean });
  decode(bytes: Uint8Array): string;
}
