import { afterEach, describe, expect, it, vi } from 'vitest';
import { apiFetch } from '../../core/backend/apiRequest';
import { signInAs } from '../../core/testing/signInAs';
import { samplePage as page } from '../testing/samplePage';
import { clearNativePageListCache, getAllPagesViaApi } from './pageList';
import { filterPages, resolvePageSort, sortPagesStable } from './pageListRules';

vi.mock('../../core/backend/BackendClient', () => ({ BackendClient: {} }));
vi.mock('../../core/backend/apiRequest', async (load) => ({
  ...(await load<typeof import('../../core/backend/apiRequest')>()),
  apiFetch: vi.fn(),
}));

const pages = (count: number, from = 0) => Array.from({ length: count }, (_, index) => page(`p${from + index}`));

/** Answers the page list; single pages are databases. */
function serve(list: (offset: number) => unknown, headers?: HeadersInit): void {
  vi.mocked(apiFetch).mockImplementation(async (path) => {
    if (!path.startsWith('/v1/pages?')) {
      return Response.json(page(decodeURIComponent(path.split('/').at(-1) ?? ''), { type: 'database' }));
    }
    const offset = Number(new URLSearchParams(path.split('?')[1]).get('offset') ?? 0);
    return Response.json(list(offset), { headers });
  });
}

const listRequests = () => vi.mocked(apiFetch).mock.calls.filter(([path]) => path.startsWith('/v1/pages?'));

afterEach(() => {
  vi.mocked(apiFetch).mockReset();
  signInAs();
});

describe('page list', () => {
  it('asks once for the same list within ten seconds, unless forced', async () => {
    serve(() => pages(2));
    await Promise.all([getAllPagesViaApi(), getAllPagesViaApi()]);
    await getAllPagesViaApi();
    expect(listRequests()).toHaveLength(1);
    await getAllPagesViaApi({ force: true });
    expect(listRequests()).toHaveLength(2);
  });

  it('does not keep a list that was on its way when a page was written', async () => {
    serve(() => pages(1));
    const loading = getAllPagesViaApi();
    clearNativePageListCache();
    expect(await loading).toHaveLength(1);
    await getAllPagesViaApi();
    expect(listRequests()).toHaveLength(2);
  });

  it('reads page after page until one is not full', async () => {
    serve((offset) => pages(offset === 1000 ? 3 : 500, offset));
    expect(await getAllPagesViaApi({ fetchAll: true })).toHaveLength(1003);
  });

  it('asks no further when the server says that this was all', async () => {
    serve(() => pages(500), { 'X-TalvoMindra-List-End': 'true' });
    expect(await getAllPagesViaApi({ fetchAll: true })).toHaveLength(500);
    expect(listRequests()).toHaveLength(1);
  });

  it.each([
    ['a partial list', () => pages(1), { 'X-Partial-Results': '1' }, 'The page list is incomplete.'],
    ['a reply that is no list', () => ({ pages: [] }), {}, 'Invalid page list response.'],
    ['the same full page again and again', () => pages(500), {}, 'Page pagination made no progress.'],
  ])('refuses %s', async (_name, list, headers, message) => {
    serve(list, headers);
    await expect(getAllPagesViaApi({ fetchAll: true })).rejects.toThrow(message);
  });

  it('asks for 500 items at the top level and gives as many as were wanted', async () => {
    serve(() => pages(80));
    expect(await getAllPagesViaApi({ parentId: 'root', limit: 50 })).toHaveLength(50);
    expect(listRequests()[0]?.[0]).toContain('limit=500');
  });

  it('adds the databases of listed rows, at most 25', async () => {
    serve(() => Array.from({ length: 30 }, (_, n) => page(`r${n}`, { type: 'database_row', database_id: `d${n}` })));
    const listed = await getAllPagesViaApi({ includeDatabaseRowsInGlobalList: true });
    expect(listed.filter(({ type }) => type === 'database')).toHaveLength(25);
  });
});

describe('order and choice of pages', () => {
  const items = [
    page('b', { position: 1, updated_at: '2026-01-02' }),
    page('a', { position: 1, updated_at: '2026-01-02' }),
    page('c', { position: 1, updated_at: '2026-01-03' }),
    page('d', { position: 0, updated_at: '2026-01-01' }),
  ];

  it.each([
    ['position', undefined, 'dcab'],
    ['title', undefined, 'dcab'],
    ['updated_at', undefined, 'cabd'],
    ['updated_at', 'asc', 'dabc'],
  ])('sorts by %s %s', (column, order, expected) => {
    const sorted = sortPagesStable(items, resolvePageSort(column, order));
    expect(sorted.map(({ id }) => id).join('')).toBe(expected);
  });

  it('keeps what was asked for', () => {
    const listed = [
      page('top'),
      page('below', { parent_id: 'top' }),
      page('row', { type: 'database_row', parent_id: 'db' }),
      page('template', { properties: { metadata: { is_template: true } } }),
    ];
    const ids = (options: Parameters<typeof filterPages>[1]) => filterPages(listed, options).map(({ id }) => id);
    expect(ids({})).toEqual(['top', 'below']);
    expect(ids({ parentId: 'root', includeDatabaseRowsInGlobalList: true })).toEqual(['top', 'row']);
    expect(ids({ parentId: 'top' })).toEqual(['below']);
    expect(ids({ parentId: 'root', excludeTemplates: false })).toEqual(['top', 'template']);
  });
});
