import { lookup } from 'node:dns';
import { BlockList, isIP, type LookupFunction } from 'node:net';

/**
 * Where the server may be sent by people who have no other way into its network. Names are looked up again for every call, for
 * they can lead elsewhere by then.
 */

/** Networks that lead to machines of our own, or to no certain one. */
const OURS = new BlockList();
OURS.addSubnet('0.0.0.0', 8, 'ipv4');
OURS.addSubnet('10.0.0.0', 8, 'ipv4');
OURS.addSubnet('100.64.0.0', 10, 'ipv4');
OURS.addSubnet('127.0.0.0', 8, 'ipv4');
OURS.addSubnet('169.254.0.0', 16, 'ipv4');
OURS.addSubnet('172.16.0.0', 12, 'ipv4');
OURS.addSubnet('192.0.0.0', 24, 'ipv4');
OURS.addSubnet('192.0.2.0', 24, 'ipv4');
OURS.addSubnet('192.88.99.0', 24, 'ipv4');
OURS.addSubnet('192.168.0.0', 16, 'ipv4');
OURS.addSubnet('198.18.0.0', 15, 'ipv4');
OURS.addSubnet('198.51.100.0', 24, 'ipv4');
OURS.addSubnet('203.0.113.0', 24, 'ipv4');
OURS.addSubnet('224.0.0.0', 3, 'ipv4');
// These lie within `WORLD`, but lead back to IPv4 addresses, or nowhere.
OURS.addSubnet('2001::', 23, 'ipv6');
OURS.addSubnet('2001:db8::', 32, 'ipv6');
OURS.addSubnet('2002::', 16, 'ipv6');

/** The only IPv6 addresses that public machines have. */
const WORLD = new BlockList();
WORLD.addSubnet('2000::', 3, 'ipv6');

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
