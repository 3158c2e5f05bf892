interface UploadRequest {
  method?: string;
  headers: Record<string, string>;
  body: XMLHttpRequestBodyInit | undefined;
  signal?: AbortSignal;
}

/** Like `fetch`, which cannot report how much of an upload has been sent. */
export function sendWithProgress(
  url: URL,
  { method = 'POST', headers, body, signal }: UploadRequest,
  onProgress: (fraction: number) => void,
): Promise<Response> {
  return new Promise((resolve, reject) => {
    signal?.throwIfAborted();
    const request = new XMLHttpRequest();
    request.open(method, url);
    for (const [name, value] of Object.entries(headers)) request.setRequestHeader(name, value);
    request.upload.onprogress = ({ loaded, total }) => total > 0 && onProgress(loaded / total);
    request.onload = () => resolve(new Response(request.responseText || null, { status: request.status }));
    // The same error as that of `fetch`, which callers recognize as a network failure.
    request.onerror = () => reject(new TypeError('Failed to fetch'));
    request.onabort = () => reject(signal?.reason ?? new TypeError('Failed to fetch'));
    signal?.addEventListener('abort', () => request.abort(), { once: true });
    request.send(body);
  });
}
