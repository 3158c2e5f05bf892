/*
 * Fetches logged AI requests page by page and turns them into texts ready for a table, and offers
 * a mutation that verifies a provider. The reply is taken as unknown and read field by field,
 * because entries may name the same value differently or keep it under extras. Missing values end
 * as a dash, an empty text or a default, so one incomplete entry does not cost the whole page.
 */
import { keepPreviousData, useMutation, useQuery } from '@tanstack/react-query';
import { apiRequest } from '../../core/backend/apiRequest';
import { asRecord, nonEmptyText } from '../../shared/json';

const TIME = new Intl.DateTimeFormat('en-US', {
  month: 'short',
  day: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
  second: '2-digit',
  hourCycle: 'h23',
});

/**
 * Skips zero as well as anything that is not a number: (undefined, 0, '0.5') gives 0.5, and
 * nothing usable gives 0.
 */
const firstNumber = (...values: unknown[]) => values.map(Number).find(Boolean) ?? 0;

/** A logged request as the texts of its table row. */
function toLogRow(value: unknown) {
  const entry = asRecord(value);
  const extras = asRecord(entry.extras);
  // A number is read as milliseconds and anything else as date text. The result is tested before
  // it is formatted, since formatting an invalid date throws.
  const time = new Date(typeof entry.timestamp === 'number' ? entry.timestamp : String(entry.timestamp));
  const cost = firstNumber(entry.cost, entry.cost_usd, extras.costUsd);
  const tokens =
    firstNumber(entry.promptTokens, extras.promptTokens) +
    firstNumber(entry.completionTokens, extras.completionTokens) +
    firstNumber(extras.estimatedTokens);
  return {
    id: String(entry.id),
    time: Number.isNaN(time.getTime()) ? 'Invalid Date' : TIME.format(time),
    provider: nonEmptyText(entry.provider) ?? '',
    model: nonEmptyText(entry.model) ?? '',
    status: nonEmptyText(entry.status) ?? nonEmptyText(entry.outcome) ?? 'unknown',
    latency: `${firstNumber(entry.latencyMs, entry.latency_ms)}ms`,
    tokens: tokens > 0 ? String(tokens) : '-',
    cost: cost ? `$${cost.toFixed(6)}` : '-',
  };
}

interface LogQuery {
  provider: string | undefined;
  page: number;
  pageSize: number;
}

async function fetchProviderLogs({ provider, ...query }: LogQuery) {
  const path = provider ? `/v1/ai/providers/${provider}/logs` : '/v1/ai/logs';
  const reply = await apiRequest<unknown>(path, {
    query,
    fallbackMessage: 'Failed to fetch provider logs',
  });
  const { logs, pagination } = asRecord(reply);
  // Null rows mean that the reply held no list, which differs from an empty page. The page count
  // falls back to 1.
  return { rows: Array.isArray(logs) ? logs.map(toLogRow) : null, pages: firstNumber(asRecord(pagination).pages, 1) };
}

export const useProviderLogs = (query: LogQuery) =>
  useQuery({
    queryKey: ['providerLogs', query],
    // While another page or provider loads, the previous rows stay in place as placeholder data.
    queryFn: () => fetchProviderLogs(query),
    placeholderData: keepPreviousData,
  });

const verifyProvider = (provider: string) =>
  apiRequest<{ latency_ms: number }>(`/v1/ai/providers/${provider}/verify`, {
    method: 'POST',
    fallbackMessage: 'Failed to verify provider',
  });

export const useVerifyProvider = () => useMutation({ mutationFn: verifyProvider });
