import { createPublicKey, type JsonWebKey, verify } from 'node:crypto';

export interface IdTokenRules {
  issuers: string[];
  audience: string;
  /** Where the provider publishes its signing keys. */
  keys: string;
  nonce: string;
  now: Date;
}

const decode = (part: string): Record<string, unknown> => JSON.parse(Buffer.from(part, 'base64url').toString('utf8'));

/** The claims of a provider's token, once its signature, sender, receiver, time and purpose are right. */
export async function verifyIdToken(token: string, rules: IdTokenRules): Promise<Record<string, unknown>> {
  const [header = '', payload = '', signature = ''] = token.split('.');
  const { alg, kid } = decode(header);
  if (alg !== 'RS256') throw new Error('The identity token is signed in an unknown way.');
  const reply = await fetch(rules.keys, { signal: AbortSignal.timeout(15_000) });
  const { keys }: { keys: (JsonWebKey & { kid?: string })[] } = await reply.json();
  const key = keys.find((candidate) => candidate.kid === kid);
  if (!key) throw new Error('The identity token is signed with an unknown key.');
  const signed = Buffer.from(`${header}.${payload}`);
  const publicKey = createPublicKey({ key, format: 'jwk' });
  if (!verify('RSA-SHA256', signed, publicKey, Buffer.from(signature, 'base64url'))) {
    throw new Error('The identity token has a wrong signature.');
  }
  const claims = decode(payload);
  if (!rules.issuers.includes(String(claims.iss))) throw new Error('The identity token comes from somebody else.');
  if (claims.aud !== rules.audience) throw new Error('The identity token is meant for somebody else.');
  if (Number(claims.exp) * 1000 <= rules.now.getTime()) throw new Error('The identity token has ended.');
  if (claims.nonce !== rules.nonce) throw new Error('The identity token belongs to another sign-in.');
  return claims;
}
