import type { IncomingMessage } from 'node:http';
import { isIP } from 'node:net';
import type { Context } from 'hono';
import type { ServerContext } from '../context';

/** Some proxies add the sender's port, which changes with every connection. */
const withoutPort = (address: string) =>
  /^\[(.+)\](?::\d+)?$|^([\d.]+):\d+$/.exec(address)?.slice(1).join('') ?? address;

/** One home, and even one machine, has all IPv6 addresses that begin with the same 64 bits. */
function networkOf(address: string): string {
  const [plain = ''] = address.replace(/^::ffff:(?=\d+\.)/i, '').split('%');
  if (isIP(plain) !== 6) return plain;
  // In a URL every group is written in one way only.
  const [head = '', tail] = new URL(`http://[${plain}]`).hostname.slice(1, -1).split('::');
  const groups = head.split(':').filter(Boolean);
  const after = (tail ?? '').split(':').filter(Boolean);
  const all = [...groups, ...Array(8 - groups.length - after.length).fill('0'), ...after];
  return `${all.slice(0, 4).join(':')}::/64`;
}

/**
 * The network that a request comes from. Each proxy adds the address it was called from to `X-Forwarded-For`; the entries
 * before those of the operator's own proxies are whatever the sender claims.
 */
export function senderOf(request: IncomingMessage, { settings }: Pick<ServerContext, 'settings'>): string {
  const proxies = Number(settings.TRUSTED_PROXIES ?? 0);
  const forwards = [request.headers['x-forwarded-for'] ?? []].flat().join().split(',');
  const forwarded = withoutPort((proxies > 0 && forwards.at(-proxies)?.trim()) || '');
  return networkOf(isIP(forwarded) ? forwarded : (request.socket.remoteAddress ?? ''));
}

/** Who pays for what a request takes up: the account that asks, or else the network that it comes from. */
export const payerOf = (c: Context, context: Pick<ServerContext, 'settings'>): string =>
  c.get('caller')?.userId ?? senderOf(c.env.incoming, context);
