// @vitest-environment happy-dom
import { cleanup, render, screen } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { NotificationProvider } from '../../../core/notices/NotificationProvider';
import { logger } from '../../../shared/logger';
import { DatabaseSessionContext } from '../../session/session';
import { FakeServer, makeRows } from '../../session/testing/fakeDatabase';
import { LAYOUTS } from '../../views/registry';
import { DatabaseScreen } from './DatabaseScreen';

it('asks once for the code of a layout, and offers a reload in place of one that fails', async () => {
  const load = vi.fn().mockRejectedValue(new Error('x is undefined'));
  vi.spyOn(LAYOUTS, 'list', 'get').mockReturnValue({ load });
  const log = vi.spyOn(logger, 'error').mockImplementation(() => {});
  const { session, start, stop } = new FakeServer(makeRows(2), undefined, { view_type: 'list' }).open();
  render(
    <NotificationProvider>
      <DatabaseSessionContext value={session}>
        <DatabaseScreen />
      </DatabaseSessionContext>
    </NotificationProvider>,
  );
  start();
  expect(await screen.findByRole('button', { name: 'Reload the page' })).toBeTruthy();
  expect([load.mock.calls.length, log.mock.calls.length]).toEqual([1, 1]);
  stop();
  cleanup();
});
