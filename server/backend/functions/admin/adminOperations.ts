/*
 * Answers the admin console by looking up the body's `action` in a map and running one of four
 * handlers. Their SQL goes through `asService`, and none of them checks the caller's rank, so they
 * rely on the operator check that the routes put in front. The growth handler picks and bounds the
 * rows, and `computeGrowth` does the arithmetic on them. Refusals are thrown as `FunctionFailure`,
 * which the routes turn into a status and a message.
 */
import {
  ADMIN_REPORT,
  type AdminReport,
  GROWTH_RANGES,
  GROWTH_REPORT,
  type GrowthReport,
  growthRange,
} from '../../../../src/shared/adminReports';
import { GROWTH_EVENTS } from '../../../../src/shared/growthContract';
import { FunctionFailure, type ServerFunction } from '../serverFunction';
import { type BusinessEvent, computeGrowth, periodStart } from './growthReport';

/**
 * The report is computed in memory, so this bounds what one request loads. The query asks for one
 * row more, which is how a cut is noticed.
 */
const EVENT_LIMIT = 10_000;
/**
 * This goes into the SQL as text, so it must stay a constant and take nothing from a request. Its
 * column names are unqualified, so a joined table that also had an `app_id` or `status` would make
 * the user list ambiguous.
 */
const ACTIVE = "app_id = 'talvo_mindra' and status = 'active'";

const reportAdmin: ServerFunction = async ({ database, now }): Promise<AdminReport> => {
  const [counted] = await database.asService((sql) =>
    sql.query<Record<'profiles' | 'activeMemberships' | 'operators', number>>(
      `select (select count(*) from talvo_mindra.profiles)::int as profiles, count(*)::int as "activeMemberships",
         (count(*) filter (where role in ('owner', 'admin')))::int as operators
       from shared.app_memberships where ${ACTIVE}`,
    ),
  );
  // An aggregate without `group by` gives one row even when nobody is a member, so an empty table
  // counts as zeros and does not end here.
  if (!counted) throw new Error('Counting gave no row.');
  // Null says that there is no figure; a 0 would claim that somebody had counted.
  const totals = { ...counted, paidSubscriptions: null, complimentaryAccess: null };
  return { ...ADMIN_REPORT, generatedAt: now().toISOString(), totals };
};

/**
 * Members are the starting point, so an account without an active membership is absent, while the
 * left join keeps a member who has no profile. `role` folds owner and admin into "admin", and
 * `membership_role` keeps them apart.
 */
const listUsers: ServerFunction = async ({ database }) => ({
  users: await database.asService((sql) =>
    sql.query(
      `select u.id, u.email, p.full_name, p.username, p.avatar_url, u.created_at, m.role as membership_role,
         case when m.role in ('owner', 'admin') then 'admin' else 'user' end as role
       from shared.app_memberships m
       join auth.users u on u.id::text = m.user_id
       left join talvo_mindra.profiles p on p.id = u.id
       where ${ACTIVE} order by u.created_at desc, u.id`,
    ),
  ),
});

const updateRole: ServerFunction = async ({ database }, caller, { targetUserId, newRole }) => {
  // The body is unchecked JSON. Since "owner" is not accepted, nobody can be made an owner through
  // this action.
  if (typeof targetUserId !== 'string' || (newRole !== 'admin' && newRole !== 'user')) {
    throw new FunctionFailure(400, 'Name a user, and the role "admin" or "user".');
  }
  // The caller's own role survives every call, so a single operator cannot lock themselves out.
  if (targetUserId === caller.userId) throw new FunctionFailure(403, 'You cannot change your own role.');
  // Check and update belong in one call: the lock of `for update` lasts only as long as its
  // transaction. Without it the target could become an owner between the two statements.
  await database.asService(async (sql) => {
    const [target] = await sql.query<{ role: string }>(
      `select role from shared.app_memberships where user_id = $1 and ${ACTIVE} for update`,
      [targetUserId],
    );
    if (!target) throw new FunctionFailure(404, 'There is no such user.');
    if (target.role === 'owner') throw new FunctionFailure(403, "The owner's role cannot be changed.");
    await sql.query(
      `update shared.app_memberships set role = $2, updated_at = now() where user_id = $1 and ${ACTIVE}`,
      [targetUserId, newRole],
    );
  });
  return { ok: true };
};

const reportGrowth: ServerFunction = async ({ database, now }, _caller, body): Promise<GrowthReport> => {
  const range = growthRange.safeParse(body.range).data;
  if (!range) throw new FunctionFailure(400, 'The range must be "7d", "30d" or "90d".');
  const days = GROWTH_RANGES[range];
  // Today is the last day of the period. For "7d" asked at any time on 10 May, the start is 4 May
  // at 00:00 UTC and the query ends before 11 May at 00:00.
  const start = periodStart(now(), days);
  const kinds = Object.values(GROWTH_EVENTS);

  // The first query reads the period's events, oldest first, so a cut loses the latest ones. The
  // second looks at all times: a kind that was stored only before the period counts as measured
  // and shows 0, not null.
  const [found, measured] = await database.asService(
    async (sql) =>
      [
        await sql.query<BusinessEvent>(
          `select event_type as type, (extract(epoch from created_at) * 1000)::float8 as time, user_id as "user",
         session_id as session, left(utm_source, 100) as source, left(metadata ->> 'country', 100) as country,
         left(metadata ->> 'city', 100) as city,
         case when jsonb_typeof(metadata -> 'longitude') = 'number' and jsonb_typeof(metadata -> 'latitude') = 'number'
           then jsonb_build_array(metadata -> 'longitude', metadata -> 'latitude') end as coordinates
       from talvo_mindra.app_business_metrics
       where created_at >= $1::timestamptz and created_at < $1::timestamptz + $2::int * interval '24 hours'
         and event_type = any($3::text[])
       order by created_at limit $4`,
          [new Date(start).toISOString(), days, kinds, EVENT_LIMIT + 1],
        ),
        await sql.query<{ kind: string }>(
          `select kind from unnest($1::text[]) kind
       where exists (select from talvo_mindra.app_business_metrics where event_type = kind)`,
          [kinds],
        ),
      ] as const,
  );

  // Drops the extra row. With 10,001 rows found, 10,000 are counted and `truncated` is true; with
  // exactly 10,000 it is false.
  const events = found.slice(0, EVENT_LIMIT);
  return {
    ...GROWTH_REPORT,
    range,
    generatedAt: now().toISOString(),
    eventCount: events.length,
    truncated: found.length > EVENT_LIMIT,
    // The search and the import record their events on this server.
    instrumentationAvailable: true,
    ...computeGrowth(events, { start, days, measured: new Set(measured.map(({ kind }) => kind)) }),
  };
};

/**
 * The keys are `unknown` because `action` may be any JSON value. A map finds only what was put in,
 * whereas a plain object would also answer to inherited names such as "constructor".
 */
const ACTIONS = new Map<unknown, ServerFunction>([
  ['report-admin', reportAdmin],
  ['list-users', listUsers],
  ['update-role', updateRole],
  ['report-growth', reportGrowth],
]);

export const adminOperations: ServerFunction = (context, caller, body) => {
  const action = ACTIONS.get(body.action);
  if (!action) throw new FunctionFailure(400, 'There is no such action.');
  return action(context, caller, body);
};
