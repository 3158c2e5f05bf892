// @vitest-environment happy-dom

import { cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { BackendClient } from '../../../core/backend/BackendClient';
import { ON_DEVICE } from '../../engine/dates/calendar';
import { groupRows } from '../../engine/query/group';
import { property, row } from '../../engine/testing';
import { DatabaseSessionContext } from '../../session/session';
import { FakeServer } from '../../session/testing/fakeDatabase';
import { GroupRow } from './GroupRow';

afterEach(cleanup);

it.each([
  property('by', 'created_by'),
  property('by', 'rollup', { rollup_property_id: 'created_by', function: 'show_unique' }),
])('names the author of the pages in a group, or of their related ones: %j', async (by) => {
  const user = { id: 'ada-lovelace', email: 'ada@example.com' };
  // The expected name `ada` is the part of the email before the @. The id `ada-lovelace` differs
  // from it, so an id shown in place of a name would fail the test.
  vi.spyOn(BackendClient.auth, 'getUser').mockResolvedValue({ data: { user }, error: null });
  // The id stands in the row twice, as its author and as the computed value of `by`, so that one
  // row serves both property types.
  const rows = [{ ...row('r', {}), created_by: user.id, computed: { by: { value: [user.id] } } }];
  const [header] = groupRows(rows, [{ property_id: 'by' }], [by], ON_DEVICE);
  // Narrows the type as well: below this line `header` is a group header, which GroupRow needs.
  if (!header?.isGroupHeader) throw new Error('The rows are not grouped.');
  render(
    <DatabaseSessionContext value={new FakeServer([]).open().session}>
      <table>
        <tbody>
          <GroupRow
            header={header}
            groupKey="k"
            isCollapsed={false}
            columnCount={1}
            onToggle={vi.fn()}
            onToggleAll={vi.fn()}
          />
        </tbody>
      </table>
    </DatabaseSessionContext>,
  );
  // The user comes from a promise, so the name is waited for; after that the button can be read at
  // once.
  expect(await screen.findByText('ada')).toBeTruthy();
  expect(screen.getByRole('button', { name: /^Group actions for .*: ada$/ })).toBeTruthy();
});
