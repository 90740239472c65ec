import { lookup } from 'node:dns';
import { BlockList, isIP, type LookupFunction } from 'node:net';

/**
 * Where the server may be sent by people who have no other way into its network. Names are looked up again for every call, for
 * they can lead elsewhere by then.
 */

const OURS = new BlockList();
for (const [net, bits] of [
  ...[['0.0.0.0', 8] as const, ['10.0.0.0', 8] as const, ['100.64.0.0', 10] as const, ['127.0.0.0', 8] as const],
  ...[['169.254.0.0', 16] as const, ['172.16.0.0', 12] as const, ['192.0.0.0', 24] as const],
  ...[['192.0.2.0', 24] as const, ['192.88.99.0', 24] as const, ['192.168.0.0', 16] as const],
  ...[
    ['198.18.0.0', 15] as const,
    ['198.51.100.0', 24] as const,
    ['203.0.113.0', 24] as const,
    ['224.0.0.0', 3] as const,
  ],
]) {
  OURS.addSubnet(net, bits, 'ipv4');
}
/**
 * The addresses of the newer net that are given out to the world. Some of them lead back into the older one: those are in
 * `OURS`.
 */
const WORLD = new BlockList();
WORLD.addSubnet('2000::', 3, 'ipv6');
for (const [net, bits] of [['2001::', 23] as const, ['2001:db8::', 32] as const, ['2002::', 16] as const]) {
  OURS.addSubnet(net, bits, 'ipv6');
}

export function isPublicAddress(address: string): boolean {
  const family = isIP(address);
  if (family === 4) return !OURS.check(address, 'ipv4');
  return family === 6 && WORLD.check(address, 'ipv6') && !OURS.check(address, 'ipv6');
}

/** The address, if it is an https one that names nobody and leads out of our network, as far as its text tells. */
export function publicUrl(text: string): URL | undefined {
  const url = URL.canParse(text) ? new URL(text) : undefined;
  if (url?.protocol !== 'https:' || url.username || url.password) return undefined;
  const host = url.hostname.replace(/^\[|\]$/g, '');
  return isIP(host) === 0 || isPublicAddress(host) ? url : undefined;
}

/** Finds the host of a request as usual, and nothing where it lies in our own network. */
export const lookupPublicly: LookupFunction = (host, options, done) =>
  lookup(host, { ...options, all: true }, (error, found) => {
    const inside = found?.find(({ address }) => !isPublicAddress(address));
    const [first] = found ?? [];
    if (error || inside || !first) return done(error ?? new Error(`${host} is no public address`), '', 0);
    return options.all ? done(null, found) : done(null, first.address, first.family);
  });
