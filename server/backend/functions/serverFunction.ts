import type { ServerContext } from '../../context';
import type { Caller } from '../../database/database';

/** What clients call by name; the result is the reply's JSON. */
export type ServerFunction = (
  context: ServerContext,
  caller: Caller,
  body: Record<string, unknown>,
) => Promise<unknown>;

/** A refusal of a function, with the status that its caller sees. */
export class FunctionFailure extends Error {
  override name = 'FunctionFailure';
  constructor(
    readonly status: 400 | 403 | 404 | 409,
    message: string,
  ) {
    super(message);
  }
}
