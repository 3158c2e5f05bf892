/*
 * Asks the server for the home database and replaces the current address with that of the
 * database. `findHome` gets the id and passes on a full record; the component runs it in an effect
 * and shows a loading panel meanwhile. After a failure, the retry button raises `attempt`, which
 * runs the effect again.
 */
import { useEffect, useState } from 'react';
import { useNavigate } from 'react-router';
import { TalvoDocsHomeService } from '../../data/pages/TalvoDocsHomeService';
import { StatePanel } from '../../kit/States';
import { errorText } from '../../shared/errorText';
import { logger } from '../../shared/logger';
import { buildPagePath } from '../../shared/pagePaths';
import type { PageRecord } from '../../shared/records';
import { handleNewPage } from '../pages/pageActions';

async function findHome(): Promise<string> {
  const { database } = await TalvoDocsHomeService.ensureTalvoDocsHomeDatabase({ migrate: true, force: true });
  // Without an id there is no address to go to, so this ends in the failed panel.
  if (!database?.id) throw new Error('TalvoDocs home database id missing');
  // The server may have just created it, in which case the page list does not have it yet.
  if (isPage(database)) handleNewPage(database);
  return database.id;
}

/**
 * Tells a whole record from a partial answer by three fields; the others are not checked.
 */
const isPage = (database: Partial<PageRecord>): database is PageRecord =>
  Boolean(database.id && database.type && database.properties);

/** Makes sure that the home database exists, and redirects to it. */
export function TalvoDocsHome() {
  const navigate = useNavigate();
  const [error, setError] = useState<string | null>(null);
  const [attempt, setAttempt] = useState(0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt starts over
  useEffect(() => {
    // Belongs to one run of the effect. Once the cleanup has cleared it, a late answer neither
    // navigates nor sets an error, though a failure is still logged.
    let isCurrent = true;
    // Brings the loading panel back when an attempt follows a failed one.
    setError(null);
    // `replace` keeps this address out of the history; otherwise the Back button would return here
    // and be redirected again.
    findHome().then(
      (id) => isCurrent && navigate(buildPagePath(id), { replace: true }),
      (reason: unknown) => {
        logger.error('[TalvoDocsHome] Failed to open home database:', reason);
        if (isCurrent) setError(errorText(reason, 'Failed to open TalvoDocs home'));
      },
    );
    return () => {
      isCurrent = false;
    };
  }, [navigate, attempt]);

  return error === null ? (
    <StatePanel state="loading" heading="h1" className="talvodocs-home-redirect" title="Opening TalvoDocs…" />
  ) : (
    <StatePanel
      state="failed"
      heading="h1"
      className="talvodocs-home-redirect"
      title="Could not open TalvoDocs home."
      text={error}
      onRetry={() => setAttempt(attempt + 1)}
    />
  );
}
