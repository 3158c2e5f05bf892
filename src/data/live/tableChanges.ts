import { BackendClient } from '../../core/backend/BackendClient';
import { deliverLiveChange } from '../../core/backend/liveChanges';
import { Readers } from '../../core/backend/missedChanges';
import type { JsonRecord } from '../../shared/records';

export interface TableChange {
  eventType: 'INSERT' | 'UPDATE' | 'DELETE';
  new: JsonRecord;
  old: JsonRecord;
}

export interface TableSubscription {
  channel: string;
  table: string;
  event?: '*' | 'INSERT' | 'UPDATE' | 'DELETE';
  /** Such as `page_id=eq.<id>`; all rows without it. */
  filter?: string;
}

interface Follower {
  onChange: (change: TableChange) => void;
  read: (wasLost: boolean) => void;
}

interface OpenChannel {
  followers: Set<Follower>;
  /** Those who read again once the channel is back. */
  readers: Readers;
  channel: ReturnType<typeof BackendClient.channel>;
}

const open = new Map<string, OpenChannel>();
/** Channels that are being left: the same name can be joined again only after that. */
const closing = new Map<string, Promise<unknown>>();

function openChannel({ channel: name, table, event = '*', filter }: TableSubscription): OpenChannel {
  const followers = new Set<Follower>();
  const readers = new Readers();
  let isFirstAttempt = true;
  const channel = BackendClient.channel(name);
  // The library tells the events apart by the literal type.
  const wanted = { event: event as '*', schema: 'talvo_mindra', table, filter };
  channel
    .on('postgres_changes', wanted, (change) => {
      deliverLiveChange(() => {
        for (const { onChange } of followers) onChange(change);
      });
    })
    .subscribe((status) => {
      if (status === 'SUBSCRIBED' && !isFirstAttempt) readers.readAgain();
      else if (status === 'SUBSCRIBED') for (const { read } of followers) read(false);
      isFirstAttempt = false;
    });
  return { followers, readers, channel };
}

async function closeWhenUnused(name: string): Promise<void> {
  const unused = open.get(name);
  if (!unused || unused.followers.size > 0) return;
  open.delete(name);
  const left = BackendClient.removeChannel(unused.channel).catch(() => {});
  closing.set(name, left);
  await left;
  if (closing.get(name) === left) closing.delete(name);
}

/**
 * Calls back for each changed row of a table that passes the filter. Components that follow the same thing share a
 * channel. `read` is called whenever the channel begins to work: nobody told of what changed before. Where the connection
 * was not lost, that is what changed since the follower came, a moment ago. Gives the function that ends the subscription.
 */
export function subscribeToTable(
  subscription: TableSubscription,
  onChange: Follower['onChange'],
  read: Follower['read'],
): () => void {
  const name = subscription.channel;
  const follower: Follower = { onChange, read };
  let isEnded = false;
  let stopReading = () => {};
  const join = () => {
    if (isEnded) return;
    const leaving = closing.get(name);
    if (leaving) {
      void leaving.then(join);
      return;
    }
    const shared = open.get(name) ?? openChannel(subscription);
    open.set(name, shared);
    shared.followers.add(follower);
    stopReading = shared.readers.add(() => read(true));
  };
  join();
  return () => {
    isEnded = true;
    stopReading();
    open.get(name)?.followers.delete(follower);
    // Keep the channel briefly, so that a component that replaces this one can reuse it.
    setTimeout(() => closeWhenUnused(name));
  };
}
