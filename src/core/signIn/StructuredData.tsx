/*
 * Writes JSON-LD records on the product, its breadcrumb and its rating into script elements. Maker
 * and rating come from the configuration and are worked out once, when the module loads; the
 * records are put together on each render.
 */
import type { JsonRecord } from '../../shared/json';
import { config } from '../config';
import { deployment } from '../deployment';

const { makerName, makerUrl, ratingValue, ratingCount } = config;
const SCHEMA = 'https://schema.org';

/**
 * Both values are needed: if either is missing, the spread below adds nothing, and the record
 * carries no rating.
 */
const rating =
  ratingValue && ratingCount
    ? { aggregateRating: { '@type': 'AggregateRating', ratingValue, reviewCount: ratingCount } }
    : {};
/**
 * `JSON.stringify` leaves out undefined values, so an empty address drops `url` from the record.
 */
const author = makerName ? { author: { '@type': 'Organization', name: makerName, url: makerUrl || undefined } } : {};

/** What search engines read of the product. */
export function StructuredData({ type = 'WebApplication', data }: { type?: string; data?: JsonRecord }) {
  const site = deployment.publicSiteUrl;
  // `data` comes last in the first record and so overrides its fixed fields; the other two do not
  // receive it.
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
  // The type doubles as the React key, so `type` must differ from `BreadcrumbList` and
  // `SoftwareApplication`.
  return records.map((record) => (
    <script key={String(record['@type'])} type="application/ld+json">
      {JSON.stringify({ '@context': SCHEMA, ...record })}
    </script>
  ));
}
