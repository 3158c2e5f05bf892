import { deployment } from '../deployment';
import type { JsonRecord } from '../json';

const env = import.meta.env;
const SCHEMA = 'https://schema.org';

/** Ratings appear only where the deployment names real ones. */
const rating =
  env.VITE_RATING_VALUE && env.VITE_RATING_COUNT
    ? {
        aggregateRating: {
          '@type': 'AggregateRating',
          ratingValue: String(env.VITE_RATING_VALUE),
          reviewCount: String(env.VITE_RATING_COUNT),
        },
      }
    : {};

const author = env.VITE_MAKER_NAME
  ? { author: { '@type': 'Organization', name: env.VITE_MAKER_NAME, url: env.VITE_MAKER_URL } }
  : {};

/** What search engines read of the product. */
export function StructuredData({ type = 'WebApplication', data }: { type?: string; data?: JsonRecord }) {
  const site = deployment.publicSiteUrl;
  const records: JsonRecord[] = [
    {
      '@type': type,
      name: 'TalvoMindra',
      url: site,
      logo: `${site}/logo.png`,
      description: 'Your AI-powered digital memory and personal knowledge base.',
      applicationCategory: 'Productivity, MultimediaApplication',
      operatingSystem: 'Web, Android, iOS',
      ...author,
      ...data,
    },
    {
      '@type': 'BreadcrumbList',
      itemListElement: [{ '@type': 'ListItem', position: 1, name: 'Home', item: site }],
    },
    { '@type': 'SoftwareApplication', name: 'TalvoMindra', ...rating },
  ];
  return records.map((record) => (
    <script key={String(record['@type'])} type="application/ld+json">
      {JSON.stringify({ '@context': SCHEMA, ...record })}
    </script>
  ));
}
