import { useEffect, useState } from 'react';
import { useParams } from 'react-router';
import { usePageMetadata } from '../../core/app/pageMetadata';
import { BackendClient } from '../../core/backend/BackendClient';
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
  if (error && error.code !== 'PGRST116') throw error;
  return error ? null : data;
}

function ResourceMediaPlayer({ resource }: { resource: ResourceRecord }) {
  const [duration, setDuration] = useState(0);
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
  const [resource, setResource] = useState<ResourceRecord | null>(null);
  usePageMetadata({ title: resource?.name });

  useEffect(() => {
    let isCurrent = true;
    fetchResourceRecord(id).then(
      (found) => isCurrent && setResource(found),
      (error: unknown) => logger.error('Error loading resource:', error),
    );
    return () => {
      isCurrent = false;
    };
  }, [id]);

  if (!resource) return <StatePanel state="loading" text="Loading..." />;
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
