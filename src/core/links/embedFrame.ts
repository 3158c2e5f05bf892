import { toSafeHttpUrl } from '../../shared/safeUrl';

interface SafeFrame {
  src: string;
  /** Left out for a page of another site that needs none of ours. */
  sandbox?: string;
}

/** A form in the page, and the windows that it opens, work as on its own site. It can only not replace the app. */
const OTHER_SITE = 'allow-same-origin allow-forms allow-popups-to-escape-sandbox';

/**
 * What a frame may load: pages of other sites, sandboxed. A page of our own address gets no origin, because a file that
 * somebody uploaded must not act as the app.
 */
export function embedFrame(address: string | null): SafeFrame | null {
  const src = address ? toSafeHttpUrl(address) : '';
  if (!src) return null;
  const isOwn = new URL(src).origin === window.location.origin;
  return { src, sandbox: `allow-scripts allow-popups allow-presentation${isOwn ? '' : ` ${OTHER_SITE}`}` };
}
