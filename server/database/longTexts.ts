/**
 * Looking for a text compares all of it at every place. In megabytes that repeat themselves this takes minutes, and so
 * many comparisons half a second. A regular expression reads each character once, but is slower in an ordinary text.
 */
const MAX_COMPARISONS = 2 ** 28;

/** How many bytes may be searched for so many characters without a regular expression. */
export const quicklySearched = (characters: number) => Math.floor(MAX_COMPARISONS / Math.max(1, characters));

export const toRegularExpression = (text: string) => text.replace(/[\\^$.|?*+()[\]{}]/g, '\\$&');
