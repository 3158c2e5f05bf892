/*
 * Turns whatever was thrown while a request was answered into a status, a code and a message for
 * the client. Faults of the database keep their own code, and other known refusals are taken over.
 */
import type { ContentfulStatusCode } from 'hono/utils/http-status';
import { OVERTAKEN } from '../../../src/shared/errorText';
import { databaseFault } from '../../database/database';
import { refusalFor } from '../../http/refusal';

/** An error in the format and with the codes that clients of the table interface expect. */
export class TableFailure extends Error {
  override name = 'TableFailure';
  constructor(
    readonly status: ContentfulStatusCode,
    readonly code: string,
    message: string,
    readonly details: string | null = null,
    readonly hint: string | null = null,
  ) {
    super(message);
  }
}

const STATUS_OF_CODE: Record<string, ContentfulStatusCode> = {
  '23503': 409,
  '23505': 409,
  '42883': 404,
  '42P01': 404,
  '42P17': 500,
  [OVERTAKEN]: 409,
  // A view that can only be read.
  '55000': 405,
};

/**
 * Null means that the error is unknown, and the caller has to answer without its details.
 */
export function tableFailure(error: unknown, signedIn: boolean): TableFailure | null {
  if (error instanceof TableFailure) return error;
  const fault = databaseFault(error);
  if (!fault) {
    const refusal = refusalFor(error);
    return refusal && new TableFailure(refusal.status, refusal.code, refusal.message);
  }
  const { code, message, detail, hint } = fault;
  if (code === '42501') return new TableFailure(signedIn ? 403 : 401, code, message, detail, hint);
  // Exact codes come before their class: 23505 gives 409, 23502 only 400 through its class 23, and
  // 40001 gives 500.
  const status = STATUS_OF_CODE[code] ?? (/^(0A|21|22|23|42|54|P0)/.test(code) ? 400 : 500);
  return new TableFailure(status, code, message, detail, hint);
}
