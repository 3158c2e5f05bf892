/*
 * Shows Openverse pictures to choose from, with a search field above them. An empty query loads
 * recommendations, and submitting the form sets the query, which changes the query key and so
 * starts a search. The result area shows loading, failure, pictures or an empty note, and a click
 * hands the whole image to the parent, which needs more than its address.
 */
import { useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { logged } from '../../data/logged';
import { Button, Input, StateLine } from '../../kit';
import { getOpenverseRecommendations, type OpenverseImage, searchOpenverseImages } from './openverse';
import styles from './pickers.module.css';
import { Thumbnail } from './Thumbnail';

/** Free pictures: recommendations at first, then what is searched for. */
export function OpenverseImages({ onChoose }: { onChoose: (image: OpenverseImage) => void }) {
  // The typed text is kept apart from the submitted query, so typing alone sends no request.
  const [text, setText] = useState('');
  const [query, setQuery] = useState('');
  // Results never go stale, so going back to an earlier search that is still cached shows it
  // without a new request. A failure shows at once because nothing is retried automatically. The
  // network mode makes the request run even when the browser seems offline, so it fails visibly
  // instead of pausing under the loading line.
  const { data, isFetching, isError, refetch } = useQuery({
    queryKey: ['openverse', query],
    queryFn: () =>
      query
        ? logged('Error searching Openverse cover images:', () => searchOpenverseImages(query))
        : logged('Error loading recommended Openverse cover images:', () => getOpenverseRecommendations()),
    staleTime: Number.POSITIVE_INFINITY,
    retry: false,
    networkMode: 'always',
    refetchOnWindowFocus: false,
  });
  // Loading the recommendations does not count as searching, so the user can submit a search
  // before they arrive.
  const isSearching = isFetching && query !== '';

  return (
    <>
      <form
        className={styles.row}
        onSubmit={(event) => {
          event.preventDefault();
          // Setting the same query again would change no state and load nothing, so a repeated
          // search has to refetch. After a search for 'sea', submitting ' sea ' refetches, while
          // 'seal' becomes the new query.
          if (text.trim() === query) void refetch();
          else setQuery(text.trim());
        }}
      >
        <Input
          aria-label="Openverse image search"
          placeholder="Search Openverse"
          value={text}
          onChange={(event) => setText(event.target.value)}
        />
        <Button
          type="submit"
          variant="outline"
          aria-label={isSearching ? undefined : 'Search Openverse images'}
          disabled={isSearching || !text.trim()}
        >
          {isSearching ? 'Searching...' : 'Search'}
        </Button>
      </form>
      {isFetching ? (
        <StateLine state="loading">{isSearching ? 'Searching...' : 'Loading recommendations...'}</StateLine>
      ) : isError ? (
        <StateLine state="failed" onRetry={refetch}>
          <span>{query ? 'Search failed' : 'Recommendations unavailable'}</span>. Check your connection; colors and
          uploads work without Openverse.
        </StateLine>
      ) : data?.items.length ? (
        <div className={styles.pictures}>
          {data.items.map((image) => (
            <Thumbnail
              key={image.id}
              address={image.thumbnailUrl}
              label={`Use Openverse image ${image.title}`}
              onClick={() => onChoose(image)}
            >
              <span>{image.title}</span>
              <small>
                {image.creator} · {image.licenseLabel}
              </small>
            </Thumbnail>
          ))}
        </div>
      ) : (
        <StateLine state="empty">Openverse found no images.</StateLine>
      )}
    </>
  );
}
