/*
 * Finds what an "@" can point at and keeps the records of such mentions. `searchTargets` looks up
 * the user and then branches by kind: pages and people come from the database, days are worked out
 * on the device. Database searches fetch more than is wanted, then filter and cut the list in
 * code. Failures are logged in `logged`; `orNone` around it turns them into an empty list, while
 * the `read` functions let them through. Mentions are read through the `/v1/mentions` endpoint but
 * created and deleted directly in their table.
 */
import { apiRequest } from '../../core/backend/apiRequest';
import { BackendClient } from '../../core/backend/BackendClient';
import { nameHeader } from '../../core/backend/changeNames';
import { logger } from '../../shared/logger';
import { findPageIcon, getPageIconDisplay } from '../../shared/pageIcons';
import type { BlockRecord } from '../../shared/records';
import { findByTitle } from '../../shared/titleSearch';
import { extractTitleFromProperties } from '../../shared/titles';
import { makeOnce } from '../autosave/reconnect';
import { requireUserId } from '../currentUser';
import { logged as loggedAs } from '../logged';
import { findOpenPage } from '../pages/openPages';
import { containsPattern, containsText, titleFits } from '../textSearch';
import { profilePictureAddress } from '../users/profilePicture';
import type { CommentAuthor } from './CommentService';

export type MentionKind = 'page' | 'person' | 'date';

/** Something that an "@" can point at. */
export interface MentionTarget {
  /** A page's or a person's id; of a date, its time. */
  id: string;
  type: MentionKind;
  title: string;
  /** An emoji or a picture's address. */
  icon: string | null;
  subtitle?: string;
}

export interface MentionRecord {
  id: string;
  source_block_id: string;
  source_page_id: string;
  mention_type: string;
  target_id: string | null;
  target_date: string | null;
  display_text: string | null;
  position_start: number | null;
  position_end: number | null;
  created_by: string;
  updated_at: string;
}

/**
 * `createMention` picks the fields it stores, so an `id`, `updated_at` or `created_by` given here
 * has no effect.
 */
export type NewMention = Pick<MentionRecord, 'source_block_id' | 'source_page_id' | 'mention_type'> &
  Partial<MentionRecord>;

const logged = <Result>(doing: string, work: () => Promise<Result>) =>
  loggedAs(`[MentionService] Error ${doing}:`, work);

/**
 * Goes around `logged`, not inside it: the other way round the failure would be swallowed before
 * it could be logged.
 */
const orNone = <Item>(work: Promise<Item[]>): Promise<Item[]> => work.catch(() => []);

async function fetchMentionApi(path: string): Promise<MentionRecord[]> {
  const mentions = await apiRequest<unknown>(`/v1/mentions${path}`, {
    fallbackMessage: (status) => `Mention request failed with status ${status}`,
  });
  // An answer that is not a list counts as no mentions; a failed request still rejects.
  return Array.isArray(mentions) ? mentions : [];
}

const readMentionsOnPage = (pageId: string): Promise<MentionRecord[]> =>
  logged('getting mentions on page', () => fetchMentionApi(`/page/${encodeURIComponent(pageId)}`));

async function getMentionsOnPage(pageId: string): Promise<MentionRecord[]> {
  // An empty page id gives an empty list without a request.
  return pageId ? orNone(readMentionsOnPage(pageId)) : [];
}

/**
 * Types that are not listed here are labelled "Page".
 */
const KINDS: Readonly<Record<string, string>> = { database: 'Database', database_row: 'Row' };

/** The pattern can match more than the text, so twice the limit is fetched and then filtered. */
const SPARE = 2;

/**
 * `writtenIn` is the id of the page being written in; without it the order of the matches is left
 * alone.
 */
function searchPages(query: string, userId: string, limit: number, writtenIn?: string): Promise<MentionTarget[]> {
  const wanted = query.trim();
  const read = async (titles?: string) => {
    let blocks = BackendClient.from<BlockRecord>('live_pages')
      .select('id,properties,type,icon')
      .eq('created_by', userId);
    // `titles` is a ready-made `or` filter from `titleFits`. Without one, the query gives the
    // user's most recently updated pages.
    if (titles) blocks = blocks.or(titles);
    const { data, error } = await blocks
      .order('updated_at', { ascending: false })
      .limit(wanted ? limit * SPARE : limit);
    if (error) throw error;
    return data ?? [];
  };
  const search = async () => {
    // The latest ones could leave no room for those that fit better.
    const found = await Promise.all(wanted ? titleFits(wanted).map(read) : [read()]);
    // Several of the queries can find the same page, and the map keeps one entry for each id. The
    // title is taken from the open page when there is one, since it can be ahead of the stored
    // row.
    const pages = [...new Map(found.flat().map((page) => [page.id, page])).values()].map(
      ({ id, properties, type, icon }): MentionTarget => ({
        id,
        type: 'page',
        title: extractTitleFromProperties(findOpenPage(id)?.properties ?? properties),
        icon: getPageIconDisplay(findPageIcon({ icon, properties }))?.value ?? null,
        subtitle: KINDS[type] ?? 'Page',
      }),
    );
    // The sort is stable, so it moves just the page that is written in: a, w, b becomes a, b, w.
    // It must come before the cut, so that with a limit of 2 it is w that drops out.
    return findByTitle(pages, wanted, ({ title }) => title)
      .sort((one, other) => Number(one.id === writtenIn) - Number(other.id === writtenIn))
      .slice(0, limit);
  };
  return orNone(logged('searching pages', search));
}

function readPeople(query: string, limit: number): Promise<MentionTarget[]> {
  const wanted = query.trim();
  const profiles = () => BackendClient.from<CommentAuthor>('profiles').select('id,full_name,email,avatar_url');
  const search = async () => {
    // One query for each column: an `or` filter built from the user's text could be altered by that text.
    const pattern = containsPattern(wanted);
    // Without text a single unfiltered query is enough.
    const questions = wanted
      ? [profiles().ilike('full_name', pattern), profiles().ilike('email', pattern)]
      : [profiles()];
    // The limit applies to each query: for 10 people, up to 20 rows by name and 20 by email are
    // fetched before doubles are removed.
    const answers = await Promise.all(questions.map((question) => question.limit(limit * SPARE)));
    // Someone whose name and email both match comes back twice, and is kept once by id.
    const people = new Map<string, CommentAuthor>();
    for (const { data, error } of answers) {
      // One failed query fails the whole search, rather than giving half of the people as if they
      // were all.
      if (error) throw error;
      for (const person of data ?? []) people.set(person.id, person);
    }
    // The text is checked again here because the pattern can match more than it. The cut follows
    // the check, or wrong matches would use up places.
    return [...people.values()]
      .filter(({ full_name, email }) => containsText(full_name, wanted) || containsText(email, wanted))
      .slice(0, limit)
      .map(
        ({ id, full_name, email, avatar_url }): MentionTarget => ({
          id,
          type: 'person',
          title: full_name || email || 'Unknown',
          icon: profilePictureAddress(avatar_url),
          subtitle: email ?? undefined,
        }),
      );
  };
  return logged('searching people', search);
}

const searchPeople = (query: string, limit: number) => orNone(readPeople(query, limit));

/**
 * Each label with its distance from today in days.
 */
const DAYS = [
  ['Today', 0],
  ['Tomorrow', 1],
  ['Yesterday', -1],
  ['Next week', 7],
] as const;
const dayFormat = new Intl.DateTimeFormat('en-US', {
  weekday: 'short',
  month: 'short',
  day: 'numeric',
  year: 'numeric',
});

function generateDateSuggestions(query: string): MentionTarget[] {
  const wanted = query.trim();
  return DAYS.map(([title, distance]): MentionTarget => {
    const date = new Date();
    // `setDate` carries over into the next or previous month: 31 January plus 1 becomes 1
    // February.
    date.setDate(date.getDate() + distance);
    // The id is a full moment in UTC with the present time of day, while the subtitle shows the
    // day in the device's time zone.
    return { id: date.toISOString(), type: 'date', title, icon: null, subtitle: dayFormat.format(date) };
  }).filter(({ title, subtitle }) => containsText(title, wanted) || containsText(subtitle, wanted));
}

/** Of pages, the one that is written in comes last: it was changed a moment ago, and is hardly ever meant. */
function searchTargets(query: string, kind: MentionKind, limit = 10, writtenIn?: string): Promise<MentionTarget[]> {
  return logged('searching targets', async () => {
    // Asked for every kind, so even date suggestions reject when no user can be found. Later
    // failures in the page and people searches give an empty list instead.
    const userId = await requireUserId();
    if (kind === 'page') return searchPages(query, userId, limit, writtenIn);
    if (kind === 'person') return searchPeople(query, limit);
    return kind === 'date' ? generateDateSuggestions(query) : [];
  });
}

const mentions = () => BackendClient.from<MentionRecord>('mentions');

function createMention(mention: NewMention): Promise<MentionRecord> {
  return logged('creating mention', async () => {
    // Empty strings are stored as null through `||`. The positions use `??`, because 0 is a real
    // position, the start of the text, and must be kept.
    const values = {
      source_block_id: mention.source_block_id,
      source_page_id: mention.source_page_id,
      mention_type: mention.mention_type,
      target_id: mention.target_id || null,
      target_date: mention.target_date || null,
      display_text: mention.display_text || null,
      position_start: mention.position_start ?? null,
      position_end: mention.position_end ?? null,
      created_by: await requireUserId(),
    };
    // The row takes the name of the change as its id, so sending the same change again writes the
    // same row and not a second mention.
    const data = await makeOnce(async (change) => {
      const { data, error } = await mentions()
        .upsert({ id: change.name, ...values })
        .setHeader(...nameHeader(change))
        .select('*')
        .single();
      // A missing row counts as a failure too, so the code below can rely on `data.id`.
      if (error || !data) throw error ?? new Error('The new mention was not returned');
      return data;
    });
    logger.debug('[MentionService] Created mention:', data.id);
    return data;
  });
}

function deleteMention(id: string): Promise<true> {
  return logged('deleting mention', async () => {
    // The number of deleted rows is not looked at; a returned error is what makes this fail.
    const { error } = await mentions().delete().eq('id', id);
    if (error) throw error;
    logger.debug('[MentionService] Deleted mention:', id);
    return true as const;
  });
}

/** What an "@" in a text can point at, and what such mentions there are. */
export const MentionService = {
  searchTargets,
  searchPeople,
  /** Fails when they cannot be read, instead of giving none. */
  readPeople,
  getMentionsOnPage,
  /** Fails when they cannot be read, instead of giving none. */
  readMentionsOnPage,
  createMention,
  deleteMention,
};
