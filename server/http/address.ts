import type { IncomingMessage } from 'node:http';
import { isIP } from 'node:net';

/**
 * The address that a request comes from. Behind a proxy on this machine it is the last one that the proxy names; anybody may have
 * made up those before it, and those that come from other machines.
 */
export function addressOf({ headers, socket }: Pick<IncomingMessage, 'headers' | 'socket'>): string {
  const caller = plainOf(socket.remoteAddress ?? '');
  if (!/^(?:127\.|::1$)/.test(caller)) return caller;
  const told = plainOf(
    String(headers['x-forwarded-for'] ?? '')
      .split(',')
      .at(-1) ?? '',
  );
  return isIP(told) ? told : caller;
}

/** An IPv4 address may come written as an IPv6 one: ::ffff:203.0.113.7. */
const plainOf = (address: string) => address.trim().replace(/^::ffff:(?=\d+\.)/i, '');

/** The half of an IPv6 address that a household or shop shares. Its devices change the other half as often as they like. */
export function networkOf(address: string): string {
  if (isIP(address) !== 6) return address;
  const [before = [], after] = address.split('::').map((part) => part.split(':').filter(Boolean));
  const left = after ? Array(8 - before.length - after.length).fill('0') : [];
  const network = [...before, ...left, ...(after ?? [])].slice(0, 4);
  return network.map((group) => Number.parseInt(group, 16).toString(16)).join(':');
}
