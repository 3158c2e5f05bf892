import { useEffect } from 'react';

export interface PageMetadata {
  title?: string;
  description?: string;
  keywords?: string;
  ogImage?: string;
  ogUrl?: string;
  canonical?: string;
}

/** Updates the head's element that the selector names, or adds one; an empty value changes nothing. */
function setHeadElement(tag: 'meta' | 'link', key: [string, string], attribute: string, value: string | undefined) {
  if (!value) return;
  const [keyName, keyValue] = key;
  let element = document.head.querySelector(`${tag}[${keyName}="${keyValue}"]`);
  if (!element) {
    element = document.createElement(tag);
    element.setAttribute(keyName, keyValue);
    document.head.append(element);
  }
  element.setAttribute(attribute, value);
}

/** The document's title and head tags. What a screen leaves out stays as an earlier screen set it. */
export function usePageMetadata({ title, description, keywords, ogImage, ogUrl, canonical }: PageMetadata): void {
  useEffect(() => {
    if (title) document.title = `${title} | TalvoMindra`;
    const named: [string, string | undefined][] = [
      ['description', description],
      ['keywords', keywords],
      ['twitter:card', 'summary_large_image'],
      ['twitter:title', title],
      ['twitter:description', description],
      ['twitter:image', ogImage],
    ];
    const properties: [string, string | undefined][] = [
      ['og:title', title],
      ['og:description', description],
      ['og:image', ogImage],
      ['og:url', ogUrl],
      ['og:type', 'website'],
    ];
    for (const [name, value] of named) setHeadElement('meta', ['name', name], 'content', value);
    for (const [property, value] of properties) setHeadElement('meta', ['property', property], 'content', value);
    setHeadElement('link', ['rel', 'canonical'], 'href', canonical);
  }, [title, description, keywords, ogImage, ogUrl, canonical]);
}
