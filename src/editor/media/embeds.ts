/**
 * Turns the address of a page into what a frame needs to show it: a title, a height and the
 * address of the provider's embeddable form. The provider is looked up in this table first and
 * then decides how the address is rewritten. Addresses of no listed provider are framed unchanged.
 */
const PROVIDER_DOMAINS = [
  ['youtube', ['youtube.com', 'youtu.be']],
  ['figma', ['figma.com']],
  ['gdoc', ['docs.google.com']],
  ['gdrive', ['drive.google.com']],
  ['loom', ['loom.com']],
] as const;

/**
 * Derived from the table, so a new row there extends the type too.
 */
export type EmbedProvider = (typeof PROVIDER_DOMAINS)[number][0] | 'iframe';

export function detectEmbedProvider(address: string): EmbedProvider {
  return PROVIDER_DOMAINS.find(([, domains]) => domains.some((domain) => address.includes(domain)))?.[0] ?? 'iframe';
}

export function extractYouTubeVideoId(address: string): string | null {
  // Takes exactly 11 characters after the marker: "watch?v=abcdefghijk&t=5" gives "abcdefghijk".
  // With fewer before a #, & or ?, there is no match and the result is null.
  return /^.*(?:youtu\.be\/|v\/|u\/\w\/|embed\/|watch\?v=|&v=)([^#&?]{11})/.exec(address)?.[1] ?? null;
}

export interface EmbedPlayer {
  title: string;
  height: number;
  address: string;
  allow?: string;
}

/** The embeddable player or preview behind an address; any other page is framed as it is. */
export function embedPlayerOf(address: string): EmbedPlayer {
  const page = { title: 'Embed', height: 315, address };
  // There is no default branch, so every provider in the table needs a case of its own.
  switch (detectEmbedProvider(address)) {
    case 'youtube': {
      const id = extractYouTubeVideoId(address);
      const allow = 'accelerometer; autoplay; clipboard-write; encrypted-media; gyroscope; picture-in-picture';
      // Without a video id, as on a channel page, the address is framed like any other page.
      return id
        ? { ...page, title: 'YouTube', address: `https://www.youtube.com/embed/${encodeURIComponent(id)}`, allow }
        : page;
    }
    case 'figma': {
      // Encoding the whole address keeps its own ? and & inside the url parameter.
      const player = `https://www.figma.com/embed?embed_host=notion&url=${encodeURIComponent(address)}`;
      return { title: 'Figma', height: 400, address: player };
    }
    case 'gdoc':
      // An address ending in "/d/x/edit" becomes "/d/x/preview"; one without "/edit" stays as it
      // is.
      return { title: 'Google Doc', height: 400, address: address.replace('/edit', '/preview') };
    case 'gdrive':
      return { title: 'Google Drive', height: 400, address: address.replace('/view', '/preview') };
    case 'loom':
      return { ...page, title: 'Loom', address: address.replace('share', 'embed') };
    case 'iframe':
      return page;
  }
}
