/** A space ends a link, but what was typed at the end of a mention without one, such as a comma, is part of it. */
const TYPED_AFTER = /^(?:[^\p{L}\p{N}\s].*|\s*)$/su;

/** Whether a mention was written with this name of its page. */
export const isWrittenWith = (mention: string, name: string): boolean =>
  name !== '' && mention.startsWith(name) && TYPED_AFTER.test(mention.slice(name.length));
