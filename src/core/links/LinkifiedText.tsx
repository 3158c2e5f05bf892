/*
 * Renders a string with its web addresses as anchors and leaves the other segments as bare text,
 * or as hidden spans in a copy. A click goes to the caller's handler if there is one, else to
 * openLink.
 */
import type { MouseEvent } from 'react';
import { splitTextIntoLinkSegments } from '../../shared/textLinks';
import { openLink } from './openLink';

interface LinkifiedTextProps {
  value: string;
  linkClassName?: string;
  /** Screen readers know the words from elsewhere, and get the links alone. */
  isCopy?: boolean;
  onLinkClick?: (event: MouseEvent<HTMLAnchorElement>, href: string) => void;
}

/** Plain text with the web addresses in it as links. */
export function LinkifiedText({ value, linkClassName = '', isCopy = false, onLinkClick }: LinkifiedTextProps) {
  const follow = (event: MouseEvent<HTMLAnchorElement>, href: string) => {
    // A caller's handler replaces openLink, and must itself stop the anchor's default action if
    // that is unwanted.
    if (onLinkClick) onLinkClick(event, href);
    else void openLink(href, { event });
  };
  let offset = 0;
  return splitTextIntoLinkSegments(value).map(({ text, href }) => {
    // Segments may repeat a text, so the start offset is the key: lengths 4 and 10 give 0 and 4.
    const key = offset;
    offset += text.length;
    if (!href && isCopy) {
      return (
        <span key={key} aria-hidden>
          {text}
        </span>
      );
    }
    if (!href) return text;
    return (
      <a
        key={key}
        href={href}
        target="_blank"
        rel="noopener noreferrer"
        className={linkClassName}
        contentEditable={false}
        onClick={(event) => follow(event, href)}
      >
        {text}
      </a>
    );
  });
}
