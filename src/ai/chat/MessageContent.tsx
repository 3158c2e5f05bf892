/*
 * Turns the text of a chat message into what the reader sees. A message whose image or video is
 * still being made gets a placeholder or a progress display. Any other text is split by
 * `toMessageParts`, and the Markdown, video and image parts are rendered in their order. Markdown
 * goes through component overrides that check links, hand images to AdaptiveImage and let the
 * keyboard reach code blocks and tables.
 */
import { memo, useMemo } from 'react';
import ReactMarkdown, { type Components } from 'react-markdown';
import remarkGfm from 'remark-gfm';
import { openLink } from '../../core/links/openLink';
import { toSafeUrl } from '../../shared/safeUrl';
import type { ChatMessage } from './chatRecords';
import styles from './MessageContent.module.css';
import { AdaptiveImage, ImagePlaceholder, MessageVideo, VideoProgress } from './MessageMedia';
import { toMessageParts } from './messageParts';

const PLUGINS = [remarkGfm];
/** In characters. */
const LONG_CELL = 24;

const COMPONENTS: Components = {
  // An address that `toSafeUrl` refuses leaves the link's text standing without an anchor.
  a: ({ href = '', children }) =>
    toSafeUrl(href) ? (
      <a href={href} target="_blank" rel="noopener noreferrer" onClick={(event) => openLink(href, { event })}>
        {children}
      </a>
    ) : (
      children
    ),
  img: ({ src, alt }) => <AdaptiveImage source={typeof src === 'string' ? src : ''} alt={alt || 'Generated image'} />,
  // A rough measure: strings count by their characters, but a nested element such as bold text
  // counts as the 15 characters of `[object Object]`. The limit itself is still short, so 24 plain
  // characters keep the normal style and 25 get the long one.
  td: ({ children, style }) => (
    <td style={style} className={[children].flat().join('').length > LONG_CELL ? styles.longCell : undefined}>
      {children}
    </td>
  ),
  input: ({ checked }) => <input type="checkbox" aria-label="Done" checked={checked} disabled />,
  // biome-ignore-start lint/a11y/noNoninteractiveTabindex: the keys must be able to scroll them sideways
  pre: ({ children }) => <pre tabIndex={0}>{children}</pre>,
  table: ({ children }) => <table tabIndex={0}>{children}</table>,
  // biome-ignore-end lint/a11y/noNoninteractiveTabindex: as above
};

/** Raw HTML is shown as text. Addresses pass unchanged, because the link and image components check them. */
const Markdown = memo(({ text }: { text: string }) => (
  <ReactMarkdown remarkPlugins={PLUGINS} components={COMPONENTS} urlTransform={(url) => url}>
    {text}
  </ReactMarkdown>
));

export function MessageContent({ message: { text, loadingImage, loadingVideo } }: { message: ChatMessage }) {
  // Stands before the early returns because hooks must run in the same order at each render. The
  // text is split again only when it changes.
  const parts = useMemo(() => toMessageParts(text), [text]);
  if (loadingImage) return <ImagePlaceholder />;
  if (loadingVideo || text.includes('🎬 Generating video')) return <VideoProgress text={text} />;
  return (
    <div className={styles.content}>
      {parts.map((part, index) => {
        // Parts only ever change at the end, so their place identifies them.
        const key = `${part.kind}-${index}`;
        if (part.kind === 'markdown') return <Markdown key={key} text={part.text} />;
        if (part.kind === 'video') return <MessageVideo key={key} source={part.source} />;
        return <AdaptiveImage key={key} source={part.source} alt={part.alt} />;
      })}
    </div>
  );
}
