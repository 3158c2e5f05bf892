// @vitest-environment happy-dom
import { render } from '@testing-library/react';
import { expect, it } from 'vitest';
import { StructuredData } from '../signIn/StructuredData';
import { type PageMetadata, usePageMetadata } from './pageMetadata';

function Screen(metadata: PageMetadata) {
  usePageMetadata(metadata);
  return null;
}

it('sets what a screen names and leaves the rest to the screen before', () => {
  // The tag is there before any screen, so the hook has to update it instead of adding a second
  // description.
  document.head.innerHTML = '<meta name="description" content="static">';
  render(<Screen title="Sign In" description="Sign in securely." canonical="https://app.example/login" />);
  // This screen names only a title. The description and the canonical address stay, because empty
  // values are skipped and the hook removes nothing when a screen changes.
  render(<Screen title="Dashboard" />);
  render(<Screen title="Dashboard" canonical="https://app.example/dashboard" />);

  expect(document.title).toBe('Dashboard | TalvoMindra');
  const tags = [...document.head.querySelectorAll('meta, link')].map((tag) => [
    tag.getAttribute('name') ?? tag.getAttribute('property') ?? tag.getAttribute('rel'),
    tag.getAttribute('content') ?? tag.getAttribute('href'),
  ]);
  // The order is that of creation: the static tag, then the twitter tags, the og tags and the
  // link. Keywords, images and og:url are missing because no screen named them, and the canonical
  // link was changed in place.
  expect(tags).toEqual([
    ['description', 'Sign in securely.'],
    ['twitter:card', 'summary_large_image'],
    ['twitter:title', 'Dashboard'],
    ['twitter:description', 'Sign in securely.'],
    ['og:title', 'Dashboard'],
    ['og:description', 'Sign in securely.'],
    ['og:type', 'website'],
    ['canonical', 'https://app.example/dashboard'],
  ]);
});

it("lays a screen's data over the first record for search engines only, and makes up no rating", () => {
  const { container } = render(<StructuredData data={{ name: 'Notes' }} />);
  const records = [...container.querySelectorAll('script')].map((script) => JSON.parse(script.textContent));
  // Only the first record takes its name from the data. A field that a record lacks reads as
  // undefined, which is how a made-up rating would show.
  expect(records.map((record) => [record['@type'], record.name, record.aggregateRating])).toEqual([
    ['WebApplication', 'Notes', undefined],
    ['BreadcrumbList', undefined, undefined],
    ['SoftwareApplication', 'TalvoMindra', undefined],
  ]);
});
