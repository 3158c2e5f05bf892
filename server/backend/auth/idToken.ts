import { createRemoteJWKSet, type JWTPayload, jwtVerify } from 'jose';

export interface IdTokenRules {
  issuers: string[];
  audience: string;
  /** Where the provider publishes its signing keys. */
  keys: string;
  nonce: string;
  now: Date;
}

/** The claims of a provider's token, once its signature, issuer, audience, expiry and nonce are right. */
export async function verifyIdToken(token: string, rules: IdTokenRules): Promise<JWTPayload> {
  const { payload } = await jwtVerify(token, createRemoteJWKSet(new URL(rules.keys), { timeoutDuration: 15_000 }), {
    algorithms: ['RS256'],
    issuer: rules.issuers,
    audience: rules.audience,
    currentDate: rules.now,
    requiredClaims: ['exp'],
  });
  if (payload.nonce !== rules.nonce) throw new Error('The identity token belongs to another sign-in.');
  return payload;
}
