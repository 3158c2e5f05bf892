import pg from 'pg';

/** Times as the JSON functions of PostgreSQL write them, so that a row looks the same through every protocol. */
function isoTimestamp(text: string): string {
  const iso = text.replace(' ', 'T');
  return /[+-]\d\d$/.test(iso) ? `${iso}:00` : iso;
}

const { builtins } = pg.types;
const types = new pg.TypeOverrides();
types.setTypeParser(builtins.DATE, String);
types.setTypeParser(builtins.TIMESTAMP, isoTimestamp);
types.setTypeParser(builtins.TIMESTAMPTZ, isoTimestamp);
types.setTypeParser(builtins.NUMERIC, Number);
types.setTypeParser(builtins.INT8, Number);

/** Connections that read values alike, to the embedded engine or to a PostgreSQL server. */
export function createPool(config: pg.PoolConfig, onError: (error: unknown) => void): pg.Pool {
  const pool = new pg.Pool({
    ...config,
    types,
    // Compiling a plan takes longer than any of our statements.
    onConnect: (client) => client.query("set timezone to 'UTC'; set datestyle to 'ISO'; set jit to off"),
  });
  pool.on('error', onError);
  // A connection that breaks while in use fails its next statement; without a listener it would end the process.
  pool.on('connect', (client) => client.on('error', () => {}));
  return pool;
}

/** Asks which types a statement's parameters have, without running it. */
function describeParameters(client: pg.ClientBase, text: string): Promise<number[]> {
  return new Promise((resolve, reject) => {
    let typeIds: number[] = [];
    let stopListening = () => {};
    const onDescription = (message: { dataTypeIDs: number[] }) => {
      typeIds = message.dataTypeIDs;
    };
    const request = {
      submit(connection: pg.Connection) {
        connection.once('parameterDescription', onDescription);
        stopListening = () => connection.off('parameterDescription', onDescription);
        connection.stream.cork();
        connection.parse({ text, name: '', types: [] }, true);
        connection.describe({ type: 'S', name: '' }, true);
        connection.sync();
        connection.stream.uncork();
      },
      handleRowDescription() {},
      handleReadyForQuery: () => resolve(typeIds),
      handleError(error: Error) {
        stopListening();
        reject(error);
      },
    };
    client.query(request);
  });
}

/** Whether a list is among the values, and the statement's text does not say what it is expected as. */
export const needsParameterTypes = (text: string, params: unknown[]) =>
  params.some((value, index) => Array.isArray(value) && !new RegExp(`\\$${index + 1}::\\w+\\[\\]`).test(text));

/** The driver writes every list as an SQL array; where the statement expects JSON, it must be JSON. */
export async function toDriverValues(client: pg.ClientBase, text: string, params: unknown[]): Promise<unknown[]> {
  const typeIds = needsParameterTypes(text, params) ? await describeParameters(client, text) : [];
  return params.map((value, index) => {
    if (value instanceof Date) return value.toISOString();
    const isJson = typeIds[index] === builtins.JSON || typeIds[index] === builtins.JSONB;
    return isJson && Array.isArray(value) ? JSON.stringify(value) : value;
  });
}
