import { type AccountEntry, getAccountId } from '../../core/auth/accountLabels';
import { BackendClient } from '../../core/backend/BackendClient';
import { PageService } from '../../data/pages/PageService';
import { logger } from '../../shared/logger';
import { getMappedAccountForPage } from './pageAccountMap';

/** Lives only while the accounts are asked: a token is neither shown nor kept. */
interface PageAccountCandidate extends AccountEntry {
  accessToken: string;
}

export type PageAccessResult =
  | { status: 'none' | 'active' }
  | { status: 'switch'; account: AccountEntry }
  | { status: 'choose'; accounts: AccountEntry[] };

/** The accounts of this device: the one that opened the page last, then the signed-in one, then the others. */
async function listPageAccountCandidates(pageId: string): Promise<PageAccountCandidate[]> {
  const { auth } = BackendClient;
  const [current, remembered] = await Promise.all([
    auth.getSession(),
    auth.getRememberedAccounts({ includeTokens: true, refreshTokens: true }),
  ]);
  const candidates = new Map<string, PageAccountCandidate>();
  const add = (accountId: string | null, user: AccountEntry['user'], accessToken = '', isCurrent = false) => {
    if (!accountId || !accessToken || candidates.has(accountId)) return;
    candidates.set(accountId, { accountId, user, accessToken, isCurrent });
  };
  const session = current.data.session;
  if (session) add(getAccountId(session.user), session.user, session.access_token, true);
  for (const entry of remembered.data.accounts) {
    add(entry.accountId || getAccountId(entry), entry.user, entry.token?.access_token);
  }
  const mapped = getMappedAccountForPage(pageId);
  const rank = ({ accountId, isCurrent }: PageAccountCandidate) => (accountId === mapped ? 0 : isCurrent ? 1 : 2);
  return [...candidates.values()].sort((a, b) => rank(a) - rank(b));
}

/** Which of this device's accounts can open a page. One that cannot be asked counts as one that cannot. */
export async function resolvePageAccountAccess(pageId: string): Promise<PageAccessResult> {
  const candidates = await listPageAccountCandidates(pageId);
  const answers = await Promise.all(
    candidates.map(({ accessToken }) =>
      PageService.probePageAccess(pageId, accessToken).catch((error: unknown) => {
        logger.warn('[NotionWorkspace] An account could not be asked for a page:', error);
        return false;
      }),
    ),
  );
  const accounts = candidates
    .filter((_, index) => answers[index])
    .map(({ accessToken: _accessToken, ...account }) => account);
  const [first, ...others] = accounts;
  if (!first) return { status: 'none' };
  if (accounts.some(({ isCurrent }) => isCurrent)) return { status: 'active' };
  return others.length === 0 ? { status: 'switch', account: first } : { status: 'choose', accounts };
}
