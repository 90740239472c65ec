const MAX_COUNTER = 4095;
const UUID = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;
const RANDOM_BLOCK = 65_536;
const RANDOM_STOCK = 4096;

let lastMillisecond = -1;
let counter = 0;
let stock: Uint8Array = new Uint8Array();

/** A new id (UUID version 7) that sorts after every id minted before it here, also when the clock steps back. */
export function uuidv7(now: number = Date.now()): string {
  if (now > lastMillisecond) {
    lastMillisecond = now;
    counter = 0;
  } else if (counter < MAX_COUNTER) {
    counter += 1;
  } else {
    lastMillisecond += 1;
    counter = 0;
  }
  return writeUuidv7(lastMillisecond, [counter >> 8, counter & 0xff, ...fewRandomBytes(8)]);
}

/** The page's plain generator: needs no secure random source, and ids of one millisecond come in random order. */
export function randomUuidv7(now: number = Date.now()): string {
  const secure = hasSecureRandom();
  return writeUuidv7(now, secure ? randomBytes(10) : Array.from({ length: 10 }, () => Math.floor(Math.random() * 256)));
}

/** Tells an id by its form alone; version and variant are not looked at. */
export function isUuid(value: unknown): value is string {
  return typeof value === 'string' && UUID.test(value);
}

export function randomBytes(size: number): Uint8Array {
  if (!Number.isInteger(size) || size < 0) throw new Error('randomBytes size must be a non-negative integer');
  if (!hasSecureRandom()) throw new Error('WebCrypto getRandomValues is required to mint document ids');
  const bytes = new Uint8Array(size);
  for (let at = 0; at < size; at += RANDOM_BLOCK) crypto.getRandomValues(bytes.subarray(at, at + RANDOM_BLOCK));
  return bytes;
}

/** Each request for random bytes takes longer than all the rest of an id, so ids share one. No byte is used twice. */
export function fewRandomBytes(size: number): Uint8Array {
  if (stock.length < size || !hasSecureRandom()) stock = randomBytes(RANDOM_STOCK);
  const taken = stock.subarray(0, size);
  stock = stock.subarray(size);
  return taken;
}

function hasSecureRandom(): boolean {
  return typeof crypto !== 'undefined' && typeof crypto.getRandomValues === 'function';
}

/** Lays out the time and the ten bytes after it, over whose first bits version and variant are written. */
function writeUuidv7(milliseconds: number, tail: Iterable<number>): string {
  const bytes = [...tail];
  const [version = 0, , variant = 0] = bytes;
  bytes[0] = (version & 0x0f) | 0x70;
  bytes[2] = (variant & 0x3f) | 0x80;
  const text = hex(milliseconds, 12) + bytes.map((byte) => hex(byte, 2)).join('');
  return [text.slice(0, 8), text.slice(8, 12), text.slice(12, 16), text.slice(16, 20), text.slice(20)].join('-');
}

function hex(value: number, digits: number): string {
  return value.toString(16).padStart(digits, '0');
}
