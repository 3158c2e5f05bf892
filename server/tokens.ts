import { createHmac, subtle } from 'node:crypto';
import { errors, type JWTPayload, jwtVerify, SignJWT } from 'jose';

export type Claims = JWTPayload & { exp: number };

export interface Tokens {
  /** A signed token with these claims that expires after `seconds`. */
  sign(claims: Record<string, unknown>, seconds: number): Promise<string>;
  /** The claims of an unexpired token of this server; null for anything else. */
  verify(token: string): Promise<Claims | null>;
  /** Whom a token was made for that has been verified before; null for anything else. */
  ownerOf(token: string): string | null;
  /** A keyed hash for purposes other than tokens. */
  fingerprint(purpose: string, text: string): string;
}

/** Of all remembered tokens together: some 20,000, or fewer of accounts that have long details. */
const MAX_REMEMBERED_LENGTH = 2 ** 24;

export function createTokens(secret: string, now: () => Date): Tokens {
  // Imported once: given bytes, the library would import them again for every token.
  const key = subtle.importKey('raw', Buffer.from(secret), { name: 'HMAC', hash: 'SHA-256' }, false, [
    'sign',
    'verify',
  ]);
  /**
   * The tokens that were found genuine. Each is checked once, because the check runs in a thread that hashes passwords
   * and writes files too: everybody's requests would wait for those.
   */
  const genuine = new Map<string, Claims>();
  let rememberedLength = 0;
  const remember = (token: string, claims: Claims) => {
    if (!genuine.has(token)) rememberedLength += token.length;
    genuine.set(token, claims);
    for (const oldest of genuine.keys()) {
      if (rememberedLength <= MAX_REMEMBERED_LENGTH) break;
      genuine.delete(oldest);
      rememberedLength -= oldest.length;
    }
    return claims;
  };
  return {
    async sign(claims, seconds) {
      const issuedAt = Math.floor(now().getTime() / 1000);
      return new SignJWT({ ...claims, iat: issuedAt, exp: issuedAt + seconds })
        .setProtectedHeader({ alg: 'HS256', typ: 'JWT' })
        .sign(await key);
    },
    async verify(token) {
      const known = genuine.get(token);
      if (known) return now().getTime() < known.exp * 1000 ? known : null;
      try {
        const { payload } = await jwtVerify(token, await key, { algorithms: ['HS256'], currentDate: now() });
        return payload.exp === undefined ? null : remember(token, { ...payload, exp: payload.exp });
      } catch (error) {
        if (error instanceof errors.JOSEError) return null;
        throw error;
      }
    },
    ownerOf: (token) => genuine.get(token)?.sub ?? null,
    fingerprint: (purpose, text) => createHmac('sha256', secret).update(`${purpose}\n${text}`).digest('base64url'),
  };
}
