/** Any JSON object as it is stored or received; read its values with a check. */
export type JsonRecord = Record<string, unknown>;
