/*
 * Loads the resource named in the address and shows its name and video, or a panel in their place.
 * The query has three outcomes besides a record: `undefined` before an answer, null for a missing
 * resource, and an error. The page tests for them in turn, so the code after the tests can rely on
 * a record.
 */
import { useQuery } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import { useParams } from 'react-router';
import { usePageMetadata } from '../../core/app/pageMetadata';
import { BackendClient } from '../../core/backend/BackendClient';
import { READ_ONCE } from '../../core/backend/queryOptions';
import { StatePanel } from '../../kit/States';
import { Tabs, TabsList, TabsTab } from '../../kit/Tabs';
import { logger } from '../../shared/logger';
import styles from './ResourcePage.module.css';

interface ResourceRecord {
  id: string;
  name: string;
  /** The address of an MP4 video. */
  url: string;
}

/** One stored resource; null when there is none with this id. */
async function fetchResourceRecord(id: string): Promise<ResourceRecord | null> {
  const { data, error } = await BackendClient.from<ResourceRecord>('resources').select('*').eq('id', id).single();
  // `single()` reports PGRST116 when the result is not exactly one row. That counts as a missing
  // resource and becomes null; other errors are thrown, so that the query fails and a retry is
  // offered.
  if (error && error.code !== 'PGRST116') throw error;
  return error ? null : data;
}

function ResourceMediaPlayer({ resource }: { resource: ResourceRecord }) {
  // Stays 0 until the browser has read the metadata; a video of 83.456 seconds then shows as
  // "83.46".
  const [duration, setDuration] = useState(0);
  // The key on the video makes a new element when the address changes, because a browser does not
  // load again for a changed `<source>` alone.
  return (
    <section className={styles.player}>
      <h2>Media Player</h2>
      <p>Duration: {duration.toFixed(2)} seconds</p>
      <video key={resource.url} controls onLoadedMetadata={(event) => setDuration(event.currentTarget.duration)}>
        <source src={resource.url} type="video/mp4" />
        <track kind="captions" label="Captions unavailable" />
        Your browser does not support the video tag.
      </video>
    </section>
  );
}

/** Shows one resource with its video. */
export function ResourcePage() {
  const { id = '' } = useParams();
  const {
    data: resource,
    error,
    refetch,
  } = useQuery({
    ...READ_ONCE,
    queryKey: ['resource', id],
    queryFn: () => fetchResourceRecord(id),
  });
  // Hooks have to run before the early returns below, so the title falls back to "Resource" while
  // there is no name.
  usePageMetadata({ title: resource?.name || 'Resource' });

  useEffect(() => {
    if (error) logger.error('Error loading resource:', error);
  }, [error]);

  // Tested first, because `resource` is also undefined after a failed first load, which would
  // otherwise look like endless loading.
  if (error) {
    return <StatePanel state="failed" heading="h1" title="Could not load this resource" onRetry={refetch} />;
  }
  if (resource === undefined) return <StatePanel state="loading" />;
  if (resource === null) return <StatePanel state="empty" heading="h1" title="This resource does not exist" />;
  return (
    <div className={styles.page}>
      <h1>{resource.name}</h1>
      <Tabs defaultValue="transcript-video">
        <TabsList>
          <TabsTab value="transcript-video">Transcript & Video</TabsTab>
          <TabsTab value="transcript-only">Transcript Only</TabsTab>
        </TabsList>
      </Tabs>
      <ResourceMediaPlayer resource={resource} />
    </div>
  );
}
