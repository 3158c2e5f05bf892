import { watchSilence } from './silence';

interface UploadRequest {
  method?: string;
  headers: Record<string, string>;
  body: XMLHttpRequestBodyInit | undefined;
  signal?: AbortSignal | null;
  /** Whether it may be sent again when no answer comes. */
  isRepeatable?: boolean;
}

/**
 * Like `fetch`, which cannot report how much of an upload has been sent. It fails when nothing more of it is taken for
 * long, as over a connection that died without a word.
 */
export function sendWithProgress(
  url: URL,
  { method = 'POST', headers, body, signal, isRepeatable }: UploadRequest,
  onProgress?: (fraction: number) => void,
): Promise<Response> {
  return new Promise((resolve, reject) => {
    signal?.throwIfAborted();
    const request = new XMLHttpRequest();
    request.open(method, url);
    for (const [name, value] of Object.entries(headers)) request.setRequestHeader(name, value);
    const silence = watchSilence(() => request.abort());
    request.onloadend = silence.stop;
    request.upload.onprogress = ({ loaded, total }) => {
      silence.heard();
      if (total > 0) onProgress?.(loaded / total);
    };
    request.upload.onload = ({ total }) => {
      // The device may still hold much of it, and the server may work on it for long: only what can be sent again is
      // given up.
      if (isRepeatable) silence.heard(total);
      else silence.stop();
    };
    request.onload = () => resolve(new Response(request.responseText || null, { status: request.status }));
    // The same error as that of `fetch`, which callers recognize as a network failure.
    request.onerror = () => reject(new TypeError('Failed to fetch'));
    request.onabort = () => reject(signal?.reason ?? new TypeError('Failed to fetch'));
    signal?.addEventListener('abort', () => request.abort(), { once: true });
    request.send(body);
  });
}
