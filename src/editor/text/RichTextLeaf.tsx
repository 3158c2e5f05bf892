/*
 * Draws one run of edited text by wrapping its children in an element for each mark that is set,
 * then in a link, then in the span that carries Slate's attributes.
 */
import type { CSSProperties, MouseEvent } from 'react';
import type { RenderLeafProps } from 'slate-react';
import { openLink } from '../../core/links/openLink';
import { buildPagePath } from '../../shared/pagePaths';
import { colorTokenToCssValue } from '../colors/colors';
import { toSafeDisplayHref } from '../model/displayMarkup';

const LINK: CSSProperties = { textDecoration: 'underline', cursor: 'pointer' };

/** One run of text while it is edited; a link opens with Control or Command held. */
export function RichTextLeaf({ attributes, children, leaf }: RenderLeafProps) {
  const color = colorTokenToCssValue(leaf.textColor, 'text');
  let content = children;
  // Each mark wraps what the earlier ones built, so a bold code run becomes strong around code,
  // and a link goes around them all.
  if (leaf.code) content = <code>{content}</code>;
  if (leaf.bold) content = <strong>{content}</strong>;
  if (leaf.italic) content = <em>{content}</em>;
  if (leaf.underline) content = <u>{content}</u>;
  if (leaf.strikethrough) content = <s>{content}</s>;

  const href = toSafeDisplayHref(leaf.href);
  if (href) {
    // With a page id, the click goes to that page's path instead of the stored href, and the
    // anchor gets no new-tab target.
    const pageId = typeof leaf.page_id === 'string' ? leaf.page_id : undefined;
    const follow = (event: MouseEvent) => {
      // A plain click does nothing here, so it can still place the caret.
      if (event.metaKey || event.ctrlKey) void openLink(pageId ? buildPagePath(pageId) : href, { event });
    };
    content = (
      <a
        href={href}
        data-page-id={pageId}
        {...(!pageId && { target: '_blank', rel: 'noopener noreferrer' })}
        style={{ ...LINK, color: color ?? 'var(--accent-blue)' }}
        onClick={follow}
      >
        {content}
      </a>
    );
  }
  return (
    <span {...attributes} style={color ? { color } : undefined}>
      {content}
    </span>
  );
}
