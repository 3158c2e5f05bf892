import { configureSite } from '../shared/pagePaths';
import { config, resolveApiBaseUrl } from './config';

const pageOrigin =
  typeof window !== 'undefined' && /^https?:/.test(window.location.origin) ? window.location.origin : '';

const DEFAULT_SITE_URL = new URL(config.productionWebOrigin || config.siteUrl || pageOrigin || resolveApiBaseUrl())
  .origin;

/** Where this deployment lives. */
export const deployment = {
  /** The address at which people open the app in a browser. */
  webOrigin: DEFAULT_SITE_URL,
  /** The host whose https links open inside the app. */
  appLinkHost: new URL(DEFAULT_SITE_URL).hostname,
  /** Custom URL schemes that the shells register. */
  schemes: ['com.orrinwell.talvomindra', 'talvomindra'],
  /** The web site with the legal pages. */
  publicSiteUrl: (config.publicSiteUrl || DEFAULT_SITE_URL).replace(/\/+$/, ''),
} as const;

configureSite(config.siteUrl || DEFAULT_SITE_URL);
