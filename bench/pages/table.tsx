/*
 * Draws the database table in a browser page, with made-up rows whose number comes from `rows` in
 * the address. The rows and their schema go into a fake server, a session is opened on it, and
 * React renders only after the session has answered and loaded all rows. What is measured later is
 * therefore the table at work, not its loading.
 */
import '../../src/kit/base.css';
import { createRoot } from 'react-dom/client';
import { NotificationProvider } from '../../src/core/notices/NotificationProvider';
import { DatabaseSessionContext } from '../../src/database/session/session';
import { FakeServer, makeRows, property } from '../../src/database/session/testing/fakeDatabase';
import { DatabaseTable } from '../../src/database/views/table/DatabaseTable';

/* One table with all rows on one page, over a server in memory. */

const count = Number(new URLSearchParams(window.location.search).get('rows') ?? 10_000);
document.documentElement.className = 'light';

/**
 * The id is the name in lower case, so "Open" becomes `open`.
 */
const options = ['Open', 'Done', 'Later'].map((name) => ({ id: name.toLowerCase(), name, color: 'blue' }));
const schema = [
  property('title', 'title'),
  property('state', 'select', 1, { options }),
  property('amount', 'number', 2),
  property('note', 'text', 3),
  property('due', 'date', 4),
  property('done', 'checkbox', 5),
  property('site', 'url', 6),
  property('tags', 'multi_select', 7, { options }),
];
/**
 * Values follow from the index, so each run shows the same table. The day stays between 1 and 28:
 * row 30 gets 30 % 28 + 1 = 3, hence 2026-03-03. A select holds just the option's id, a
 * multi-select the whole option.
 */
const rows = makeRows(count).map((row, index) => ({
  ...row,
  properties: {
    ...row.properties,
    state: options[index % 3]?.id,
    due: { start: `2026-03-${String((index % 28) + 1).padStart(2, '0')}` },
    done: index % 2 === 0,
    site: 'https://example.com',
    tags: [options[index % 3]],
  },
}));

/**
 * The page size equals the number of rows, which puts them all on one page.
 */
const server = new FakeServer(rows, schema, { format: { page_size: count, table_calculations: { amount: 'sum' } } });
const { session, start } = server.open();
start();
// Waits for the first answer of the session, then stops listening.
await new Promise<void>((resolve) => {
  const stop = session.paging.subscribe(({ hasAnswer }) => {
    if (!hasAnswer) return;
    stop();
    resolve();
  });
});
await session.actions.loadAllRows();

createRoot(document.querySelector('#root') ?? document.body).render(
  <NotificationProvider>
    <DatabaseSessionContext value={session}>
      <main style={{ height: '100vh', overflow: 'auto', padding: '80px 60px' }}>
        <DatabaseTable />
      </main>
    </DatabaseSessionContext>
  </NotificationProvider>,
);
