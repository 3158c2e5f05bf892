/** What a JSON text cannot hand to the database: the zero character and halves of characters. */
const UNSTORABLE = /\\u0000|\\ud[89a-f]/i;

/** The JSON text of a value for a `jsonb` parameter. Characters that PostgreSQL refuses are left out or replaced. */
export function storedJson(value: unknown): string {
  const text = JSON.stringify(value ?? null);
  return UNSTORABLE.test(text) ? JSON.stringify(withStorableText(value)) : text;
}

export const storableText = (text: string) => text.replaceAll('\0', '').replace(/\p{Surrogate}/gu, '\ufffd');

function withStorableText(value: unknown): unknown {
  if (typeof value === 'string') return storableText(value);
  if (Array.isArray(value)) return value.map(withStorableText);
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([key, entry]) => [storableText(key), withStorableText(entry)]));
}
