// @vitest-environment happy-dom
import { act, cleanup, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { NotificationProvider } from '../../../core/notices/NotificationProvider';
import type { DatabaseTableCellProps } from '../../session/cells/cellProps';
import { DatabaseSessionContext } from '../../session/session';
import { FakeServer, makeRows } from '../../session/testing/fakeDatabase';
import { DatabaseTable } from './DatabaseTable';

const drawn = vi.hoisted(() => ({ cells: [] as string[] }));

vi.mock('../../cells/DatabaseTableCell', async (load) => {
  const views = await load<typeof import('../../cells/DatabaseTableCell')>();
  return {
    ...views,
    DatabaseTableCell: (props: DatabaseTableCellProps) => {
      drawn.cells.push(`${props.row.id} ${props.property.property_id}`);
      return <views.DatabaseTableCell {...props} />;
    },
  };
});

beforeEach(() => {
  // The test environment lays nothing out: the window is as high as 20 rows.
  vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(720);
});
afterEach(cleanup);

/** What was drawn by something, all that follows from it included. */
async function drawnBy(work: () => unknown): Promise<string[]> {
  drawn.cells = [];
  await act(async () => {
    await work();
    await new Promise((resolve) => setTimeout(resolve, 30));
  });
  return [...new Set(drawn.cells)];
}

it('draws only what changed in a table of 10,000 rows on one page', async () => {
  const server = new FakeServer(makeRows(10_000), undefined, { format: { page_size: 10_000 } });
  const { session, start, stop } = server.open();
  await act(async () => {
    start();
    await vi.waitFor(() => expect(session.rows.getState().order).toHaveLength(100));
    await session.actions.loadAllRows();
  });
  expect(session.display.getState().entries).toHaveLength(10_000);
  const all = await drawnBy(() =>
    render(
      <DatabaseSessionContext value={session}>
        <DatabaseTable />
      </DatabaseSessionContext>,
      { wrapper: NotificationProvider },
    ),
  );
  expect(screen.getByRole('table').getAttribute('aria-rowcount')).toBe('10001');
  expect(all.length).toBeGreaterThan(60);
  expect(all.length).toBeLessThan(300);

  const { saveCell, moveTo, refreshLoadedRows } = session.actions;

  expect(await drawnBy(() => saveCell('row-3', 'amount', 99))).toEqual(['row-3 amount']);
  expect(server.saves).toEqual([{ rowId: 'row-3', propertyId: 'amount', value: 99 }]);

  await drawnBy(() => moveTo({ rowId: 'row-2', propertyId: 'note' }));
  const moved = await drawnBy(() => moveTo({ rowId: 'row-2', propertyId: 'amount' }));
  expect(moved.sort()).toEqual(['row-2 amount', 'row-2 note']);
  await drawnBy(() => moveTo(null));

  expect(await drawnBy(refreshLoadedRows)).toEqual([]);
  expect(session.rows.getState().order).toHaveLength(10_000);
  stop();
}, 60_000);
