import { isIP } from 'node:net';
import { getConnInfo } from '@hono/node-server/conninfo';
import type { Context } from 'hono';
import type { ServerContext } from '../context';

/** Some proxies add the sender's port, which changes with every connection. */
const withoutPort = (address: string) =>
  /^\[(.+)\](?::\d+)?$|^([\d.]+):\d+$/.exec(address)?.slice(1).join('') ?? address;

/**
 * The address that a request comes from. Each proxy adds the one it was called from to `X-Forwarded-For`; the entries
 * before those of the operator's own proxies are whatever the sender claims.
 */
export function senderOf(c: Context, { settings }: Pick<ServerContext, 'settings'>): string {
  const proxies = Number(settings.TRUSTED_PROXIES ?? 0);
  const entry = proxies > 0 ? c.req.header('X-Forwarded-For')?.split(',').at(-proxies) : undefined;
  const forwarded = withoutPort(entry?.trim() ?? '');
  return isIP(forwarded) ? forwarded : (getConnInfo(c).remote.address ?? '');
}
