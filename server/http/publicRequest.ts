import { lookup } from 'node:dns';
import { request as httpRequest } from 'node:http';
import { request as httpsRequest } from 'node:https';
import { BlockList, isIP, type LookupFunction } from 'node:net';

/** The address is not one that this server may be made to call. */
export class InnerAddressError extends Error {
  override name = 'InnerAddressError';
}

const INNER_IPV4 = new BlockList();
for (const range of [
  '0.0.0.0/8',
  '10.0.0.0/8',
  '100.64.0.0/10',
  '127.0.0.0/8',
  '169.254.0.0/16',
  '172.16.0.0/12',
  '192.0.0.0/24',
  '192.168.0.0/16',
  '198.18.0.0/15',
  '224.0.0.0/3',
]) {
  const [network = '', bits] = range.split('/');
  INNER_IPV4.addSubnet(network, Number(bits));
}

const GLOBAL_IPV6 = new BlockList();
GLOBAL_IPV6.addSubnet('2000::', 3, 'ipv6');
/** These two ranges carry an IPv4 address inside, which may be an inner one. */
const TUNNELED_IPV6 = new BlockList();
TUNNELED_IPV6.addSubnet('2001::', 32, 'ipv6');
TUNNELED_IPV6.addSubnet('2002::', 16, 'ipv6');

export function isPublicAddress(address: string): boolean {
  if (isIP(address) === 4) return !INNER_IPV4.check(address);
  return GLOBAL_IPV6.check(address, 'ipv6') && !TUNNELED_IPV6.check(address, 'ipv6');
}

/** Checks the addresses that the connection really uses, so that a name cannot change its answer after the check. */
const lookupPublic: LookupFunction = (host, options, done) =>
  lookup(host, { ...options, all: true }, (error, found) => {
    const [first] = found ?? [];
    if (error || !first) return done(error ?? new Error(`${host} has no address.`), '');
    if (!found.every(({ address }) => isPublicAddress(address))) return done(new InnerAddressError(host), '');
    return options.all ? done(null, found) : done(null, first.address, first.family);
  });

interface PublicPost {
  headers: Record<string, string | number>;
  body: Buffer | null;
  /** Hosts, each with its port, that the operator trusts although they are inner ones or speak plain http. */
  trustedHosts?: readonly string[];
  signal: AbortSignal;
}

/** Posts to an address that a user named: only by https to the public internet, and without redirects. Gives the status. */
export async function postToPublicUrl(
  address: string,
  { trustedHosts = [], body, ...options }: PublicPost,
): Promise<number> {
  const url = new URL(address);
  const isTrusted = trustedHosts.includes(url.host);
  const host = url.hostname.replace(/^\[|\]$/g, '');
  if (!isTrusted && (url.protocol !== 'https:' || (isIP(host) !== 0 && !isPublicAddress(host)))) {
    throw new InnerAddressError(url.host);
  }
  const send = url.protocol === 'https:' ? httpsRequest : httpRequest;
  return new Promise((resolve, reject) => {
    const request = send(
      url,
      { ...options, method: 'POST', agent: false, ...(!isTrusted && { lookup: lookupPublic }) },
      (reply) => {
        resolve(reply.statusCode ?? 0);
        reply.destroy();
      },
    );
    request.on('error', reject).end(body ?? undefined);
  });
}
