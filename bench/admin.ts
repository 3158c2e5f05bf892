/*
 * Signs up one account on a fresh test server, adds 10,000 users straight in the database, and
 * then works the admin page in a browser as a person would. The login comes first, because the
 * page is opened with the session that it leaves. Opening is timed by this process, while key
 * times are collected inside the page and fetched at the end.
 */
import { startTestServer, TEST_PASSWORD } from '../server/testing';
import { launchUnthrottled, pressKeys, watchKeys } from './browser';
import { type Figure, median } from './measure';

const USERS = 10_000;

/** The operators' list of users: how soon it shows, and how quickly its search follows the keys. */
export async function benchAdmin(): Promise<Figure[]> {
  const server = await startTestServer({ settings: {}, clientDir: 'dist/builds/client' });
  const browser = await launchUnthrottled();
  try {
    const owner = await server.signUp('owner@example.com');
    await server.context.database.asService((sql) =>
      sql.query(
        `with made as (
           insert into auth.users (email, raw_user_meta_data)
           select 'person' || n || '@example.com', jsonb_build_object('full_name', 'Person ' || n)
           from generate_series(1, $1::int) n returning id
         )
         insert into shared.app_memberships (user_id, app_id) select id, 'talvo_mindra' from made`,
        [USERS],
      ),
    );
    const page = await browser.newPage({ viewport: { width: 1280, height: 900 } });
    // An init script runs again on every navigation, so the key listener is also there after the
    // later move to the admin page.
    await page.addInitScript(watchKeys);
    await page.goto(`${server.address}/login`);
    await page.getByLabel('Email').fill(owner.email);
    await page.getByLabel('Password').fill(TEST_PASSWORD);
    await page.getByRole('button', { name: 'Sign in with Email' }).click();
    await page.waitForURL(/dashboard$/);

    const start = performance.now();
    await page.goto(`${server.address}/admin`);
    await page.locator(`table[aria-rowcount="${USERS + 2}"]`).waitFor();
    const opened = performance.now() - start;

    await page.getByPlaceholder('Search users...').focus();
    // Five characters and five Backspaces leave the field empty again, so each of the three rounds
    // starts alike and the median rests on 30 keys.
    const round = [...'n1234', ...Array<string>(5).fill('Backspace')];
    const times = await pressKeys(page, [...round, ...round, ...round]);
    return [
      { name: 'admin: 10,000 users shown after opening the address', value: opened, unit: 'ms', budget: 2000 },
      { name: 'admin: key to paint in the search of 10,000 users', value: median(times), unit: 'ms', budget: 50 },
    ];
  } finally {
    await browser.close();
    await server.close();
  }
}
