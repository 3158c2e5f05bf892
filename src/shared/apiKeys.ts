/** A key for the REST API as its owner sees it. The key itself is known only when it is created. */
export interface ApiKeyRecord {
  id: string;
  name: string;
  prefix: string;
  lastFour: string;
  status: 'active' | 'revoked';
  createdAt: string | null;
  lastUsedAt: string | null;
  revokedAt: string | null;
}
