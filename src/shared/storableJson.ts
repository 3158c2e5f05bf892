/** Removes what JSON allows and PostgreSQL rejects: the NUL character and unpaired surrogates. */
const UNSTORABLE = /\\u0000|\\ud[89a-f][0-9a-f]{2}/i;

/** Replacing them one by one would take seconds where somebody sends millions. */
export const storableText = (text: string): string => text.split('\0').join('').toWellFormed();

function clean(value: unknown): unknown {
  if (typeof value === 'string') return storableText(value);
  if (Array.isArray(value)) return value.map(clean);
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([key, entry]) => [storableText(key), clean(entry)]));
}

/** The value as it is, or without what the database would refuse: one such character must not stop all saving. */
export function storableJson(value: unknown): unknown {
  return UNSTORABLE.test(JSON.stringify(value) ?? '') ? clean(value) : value;
}

/** The same as JSON text. */
export function storedJson(value: unknown): string {
  const text = JSON.stringify(value ?? null);
  return UNSTORABLE.test(text) ? JSON.stringify(clean(value)) : text;
}
