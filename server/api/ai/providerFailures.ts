import { asRecord, nonEmptyText } from '../../../src/shared/json';
import { ApiFailure } from '../frame';
import { type Connection, SERVICES, type ServiceId } from './providers';

const WHERE = 'Settings → AI Settings';
const MAX_DETAIL_LENGTH = 400;

export function missingCredential(service: ServiceId): ApiFailure {
  const message =
    service === 'openai-codex'
      ? `Sign in with ChatGPT under ${WHERE} to use this model.`
      : `Add your ${SERVICES[service].name} API key under ${WHERE}, then try again.`;
  return new ApiFailure(400, message, 'missing_credential');
}

export const interrupted = (service: ServiceId): ApiFailure =>
  new ApiFailure(502, `The connection to ${SERVICES[service].name} failed or was cut. Try again.`, 'connection');

/** The sentence in a provider's error body, in any of the shapes that providers use. */
function detailOf(body: unknown): string {
  if (typeof body === 'string') return body;
  const { error, detail, message } = asRecord(body);
  return nonEmptyText(message) ?? (error || detail ? detailOf(error || detail) : '');
}

/**
 * A provider's refusal as a failure for the user. Never status 401: that would tell the client that its own session
 * has ended.
 */
function refusal(service: ServiceId, { apiKey }: Connection, status: number | null, detail: string): ApiFailure {
  const { name } = SERVICES[service];
  // Providers quote a rejected key in their message, so that message is not passed on.
  if (status === 401) {
    return new ApiFailure(502, `${name} rejected your credential. Replace it under ${WHERE}.`, 'credential_rejected');
  }
  const said = detail.replaceAll(apiKey, '…').trim().slice(0, MAX_DETAIL_LENGTH);
  if (status === 429) {
    return new ApiFailure(429, `${name} rate limit or quota reached. ${said || 'Try again later.'}`, 'rate_limited');
  }
  return new ApiFailure(502, `${name} could not answer: ${said || `status ${status ?? 'unknown'}`}`, 'provider_error');
}

/** Whatever a provider package threw or reported, as a failure that holds neither the key nor the request. */
export function toProviderFailure(service: ServiceId, connection: Connection, error: unknown): ApiFailure {
  if (error instanceof ApiFailure) return error;
  const { statusCode } = asRecord(error);
  if (typeof statusCode === 'number' && statusCode >= 400) {
    return refusal(service, connection, statusCode, detailOf(error));
  }
  // Errors inside a stream arrive as plain records; anything thrown without a status is the network.
  return error instanceof Error ? interrupted(service) : refusal(service, connection, null, detailOf(error));
}

/** For requests made without a provider package. */
export async function failureOfReply(service: ServiceId, connection: Connection, reply: Response): Promise<ApiFailure> {
  return refusal(service, connection, reply.status, detailOf(await reply.json().catch(() => null)));
}
