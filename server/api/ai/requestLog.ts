import type { ServerContext } from '../../context';
import type { Caller } from '../../database/database';
import type { ApiFailure } from '../frame';
import { connect } from './connections';
import { toProviderFailure } from './providerFailures';
import type { Connection, ServiceId } from './providers';

export interface ProviderCall {
  provider: ServiceId;
  model: string | null;
  /** What the call is for, in a word or two: "chat", "transcription". */
  purpose: string;
  signal?: AbortSignal | undefined;
}

export interface Usage {
  promptTokens?: number | undefined;
  completionTokens?: number | undefined;
  costUsd?: number | undefined;
}

export type Outcome = 'success' | 'canceled' | ApiFailure;

/** Starts the clock of a call; the returned function logs it. Only a failure's code is kept: its text can quote the prompt. */
export function startLogEntry(context: ServerContext, caller: Caller, { provider, model, purpose }: ProviderCall) {
  const start = performance.now();
  return async (outcome: Outcome, { promptTokens, completionTokens, costUsd }: Usage = {}): Promise<void> => {
    const latency = Math.round(performance.now() - start);
    const status = typeof outcome === 'string' ? outcome : outcome.status === 429 ? 'throttled' : 'error';
    const error = typeof outcome === 'string' ? null : outcome.code;
    await context.database
      .asUser(caller, (sql) =>
        sql.query(
          `insert into talvo_mindra.ai_requests
             (provider, model, status, latency_ms, prompt_tokens, completion_tokens, cost_usd, error, extras)
           values ($1, $2, $3, $4, $5, $6, $7, $8, $9::jsonb)`,
          [
            provider,
            model,
            status,
            latency,
            promptTokens,
            completionTokens,
            costUsd,
            error,
            JSON.stringify({ purpose }),
          ].map((value) => value ?? null),
        ),
      )
      .catch((failure: unknown) => context.log.error('An AI request could not be logged', failure));
  };
}

/** One request to a provider with the caller's key and a deadline: logged, and failing with a sentence for the user. */
export async function callProvider<Result>(
  context: ServerContext,
  caller: Caller,
  call: ProviderCall & { timeoutMs: number },
  request: (connection: Connection, signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const connection = await connect(context, caller, call.provider);
  const log = startLogEntry(context, caller, call);
  const deadline = new AbortController();
  const timer = setTimeout(() => deadline.abort(), call.timeoutMs);
  try {
    const result = await request(connection, AbortSignal.any([deadline.signal, ...(call.signal ? [call.signal] : [])]));
    await log('success');
    return result;
  } catch (error) {
    const failure = toProviderFailure(call.provider, connection, error);
    await log(call.signal?.aborted ? 'canceled' : failure);
    throw failure;
  } finally {
    clearTimeout(timer);
  }
}
