import { startTestServer, TEST_PASSWORD } from '../server/testing';
import { type Figure, measure } from './measure';

const PAGES = 10_000;

/** What the shell loads after sign-in, of a large workspace, through the client's own services. */
export async function benchWorkspace(): Promise<Figure[]> {
  const server = await startTestServer({ settings: {} });
  try {
    const user = await server.signUp('pages@example.com');
    await server.context.database.asUser({ userId: user.id, email: null }, (sql) =>
      sql.query(
        `insert into talvo_mindra.blocks (type, position, properties, content)
         select 'page', number,
           jsonb_build_object('title', 'Page ' || number, 'metadata', jsonb_build_object('version_history', (
             select jsonb_agg(jsonb_build_object('id', gen_random_uuid(), 'changed_fields', '["content"]'::jsonb,
               'edited_at', now(), 'edited_by', 'pages@example.com')) from generate_series(1, 10)))),
           repeat('text ', 500)
         from generate_series(1, $1) number`,
        [PAGES],
      ),
    );
    // The client reads its settings when it loads.
    Object.assign(import.meta, { env: { VITE_BACKEND_URL: server.address, VITE_API_BASE_URL: server.address } });
    const { BackendClient } = await import('../src/core/backend/BackendClient');
    const { fetchWorkspaceData } = await import('../src/data/workspaceDataService');
    const { error } = await BackendClient.auth.signInWithPassword({ email: user.email, password: TEST_PASSWORD });
    if (error) throw error;
    return [
      await measure(`page list of ${PAGES.toLocaleString('en')} pages`, 1000, async () => {
        const { pages, errors } = await fetchWorkspaceData({ force: true });
        if (pages.length !== PAGES) throw new Error(`The list has ${pages.length} pages: ${JSON.stringify(errors)}`);
      }),
    ];
  } finally {
    await server.close();
  }
}
