// @vitest-environment happy-dom
import { renderHook, waitFor } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { reportMissedChanges } from '../../core/backend/missedChanges';
import { getDatabaseSchema } from '../../data/databases/databaseSchemas';
import { property } from '../../database/engine/testing';
import { useRowSchema } from './useRowSchema';

// Vitest lifts this above the imports, so the hook's dynamic import of the module gets the mock as
// well.
vi.mock('../../data/databases/databaseSchemas', () => ({ getDatabaseSchema: vi.fn() }));

it('shows the properties that changed while the connection was lost, until the page is left', async () => {
  const read = vi.mocked(getDatabaseSchema).mockResolvedValue([property('due', 'date')]);
  const { result, unmount } = renderHook(() => useRowSchema('database'));
  // Reads result.current on each call, so waitFor sees later renders. It gives undefined while the
  // schema is still null.
  const shownIds = () => result.current?.map(({ property_id }) => property_id);
  await waitFor(() => expect(shownIds()).toEqual(['due']));

  // The new answer must be in place before the report, which starts the second read.
  read.mockResolvedValue([property('due', 'date'), property('place', 'place')]);
  reportMissedChanges();
  await waitFor(() => expect(shownIds()).toEqual(['due', 'place']));
  unmount();
  reportMissedChanges();
  // One read came from mounting, one from the first report.
  expect(read).toHaveBeenCalledTimes(2);
});
