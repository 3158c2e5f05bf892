/*
 * Runs fetchWorkspaceData against mocked page and teamspace loaders to check how results are
 * shared, joined and reused. `serve` installs the answers; they read `titles` only when called, so
 * assigning that variable in a test acts as a rename on the server.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import { signInAs } from '../../core/testing/signInAs';
import { logger } from '../../shared/logger';
import type { PageRecord } from '../../shared/records';
import { getAllPages } from '../pages/pageList';
import { getTeamspaces } from '../pages/teamspaces';
import { samplePage } from '../testing/samplePage';
import { fetchWorkspaceData } from './workspaceDataService';

vi.mock('../pages/pageList', () => ({ getAllPages: vi.fn() }));
vi.mock('../pages/teamspaces', () => ({ getTeamspaces: vi.fn() }));

const page = (id: string, title: string, isFavorite = false): PageRecord =>
  samplePage(id, { title, properties: { title, is_favorite: isFavorite } });

let titles = ['One', 'Two'];

function serve(): void {
  // One load asks four times, told apart by these flags. 'p0' is in both the page list and the
  // favorites, and 'row' in both the opened and the home rows, so there are duplicates to join.
  vi.mocked(getAllPages).mockImplementation(async ({ favoritesOnly, openedOnly, homeOnly } = {}) => {
    if (openedOnly) return [page('row', 'Opened row')];
    if (homeOnly) return [page('new', 'Newest row'), page('row', 'Opened row')];
    return favoritesOnly ? [page('p0', titles[0] ?? '', true)] : titles.map((title, index) => page(`p${index}`, title));
  });
  vi.mocked(getTeamspaces).mockImplementation(async () => [{ id: 't', name: 'Team', created_by: null }]);
}

// The reset removes the answers too, so each test has to call `serve` before it loads.
afterEach(() => {
  vi.mocked(getAllPages).mockReset();
  vi.mocked(getTeamspaces).mockReset();
  signInAs();
});

describe('fetchWorkspaceData', () => {
  it('loads once for callers with the same options, and again when forced', async () => {
    serve();
    const [first, second] = await Promise.all([fetchWorkspaceData(), fetchWorkspaceData()]);
    expect(second).toBe(first);
    expect(await fetchWorkspaceData()).toBe(first);
    expect(getTeamspaces).toHaveBeenCalledTimes(1);
    // The forced call replaces the request that is still running under the same key. The replaced
    // one then hands over the newer one's result, so both callers get the same object.
    const waiting = fetchWorkspaceData({ includeTeamspaces: false });
    const forced = fetchWorkspaceData({ includeTeamspaces: false, force: true });
    expect(await waiting).toBe(await forced);
    expect(getTeamspaces).toHaveBeenCalledTimes(1);
  });

  it('lists a favorite once, at its place in the page list, and the rows that were opened or made last', async () => {
    serve();
    const { pages } = await fetchWorkspaceData();
    // The page list has p0 as no favorite and the favorites have it as one: the later copy wins
    // but keeps the earlier place. Opened rows are joined before home rows, so 'row' precedes
    // 'new'.
    expect(pages.map(({ id, properties }) => [id, properties.is_favorite])).toEqual([
      ['p0', true],
      ['p1', false],
      ['row', false],
      ['new', false],
    ]);
  });

  it('keeps the objects of unchanged pages, and the whole list when nothing changed', async () => {
    serve();
    const before = await fetchWorkspaceData({ force: true });
    expect((await fetchWorkspaceData({ force: true })).pages).toBe(before.pages);
    // Only the second title differs, so p0 must remain the same object while p1 is replaced.
    titles = ['One', 'Two, renamed'];
    const { pages } = await fetchWorkspaceData({ force: true });
    expect(pages[0]).toBe(before.pages[0]);
    expect(pages[1]).toMatchObject({ title: 'Two, renamed' });
  });

  it('names what failed, keeps the teamspaces that it knows, and asks again next time', async () => {
    vi.spyOn(logger, 'error').mockImplementation(() => {});
    serve();
    await fetchWorkspaceData({ force: true });
    vi.mocked(getTeamspaces).mockRejectedValueOnce(new Error('offline'));
    const { errors, teamspaces } = await fetchWorkspaceData({ force: true });
    expect(errors).toEqual([{ source: 'teamspaces', error: new Error('offline') }]);
    // The failed request yields no teamspaces; this one comes from the result completed just
    // before.
    expect(teamspaces).toHaveLength(1);
    // A result with errors is not stored, so this call does not see the failure.
    expect((await fetchWorkspaceData()).errors).toEqual([]);
  });
});
