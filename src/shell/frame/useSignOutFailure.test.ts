// @vitest-environment happy-dom
import { act, renderHook } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { hasFailedRequests, repeatFailedRequests } from '../../kit/failedRequests';
import { useSignOutFailure } from './useSignOutFailure';

it.each([
  ['stays told while the server answers', 200, true],
  ['is over once a server that was away is back', 503, false],
])('a failed sign-out %s', async (_name, status, isStillTold) => {
  const ask = vi.spyOn(globalThis, 'fetch').mockResolvedValue(new Response(null, { status }));
  const { result } = renderHook(useSignOutFailure);
  // The async act also waits for the hook's question to the server, so with 503 the request is
  // already held when the checks below run.
  await act(async () => result.current[1](true));
  expect(ask).toHaveBeenCalledOnce();
  // The failure shows at first in both cases, but only 503 leaves a request held: 200 expects
  // [true, false].
  expect([result.current[0], hasFailedRequests()]).toEqual([true, !isStillTold]);
  act(repeatFailedRequests);
  expect(result.current[0]).toBe(isStillTold);
});
