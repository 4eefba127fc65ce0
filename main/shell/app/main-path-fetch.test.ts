/*
 * Checks which address the patched fetch asks for, and what it throws when a request fails.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { patchFetchToAppMainPath } from './main-path-fetch';

// This also takes the patch away, since it puts back the fetch from before the stub.
afterEach(() => vi.unstubAllGlobals());

it.each([
  ['lang/x.json', 'http://phone/main//lang/x.json'],
  ['https://a.test/x.json', 'https://a.test/x.json'],
])('asks for %s at %s', async (address, sent) => {
  // Status 500 shows that only a 404 becomes an error. Other replies reach the caller.
  const fetch = vi.fn(async () => new Response('', { status: 500 }));
  vi.stubGlobal('fetch', fetch);
  vi.stubGlobal('LinkNative', { getAppMainPath: () => 'phone/main' });
  patchFetchToAppMainPath();
  expect((await globalThis.fetch(address)).status).toBe(500);
  expect(fetch).toHaveBeenCalledWith(sent, undefined);
});

it('fails with one text, but passes the error of an aborted request on', async () => {
  const refused = new TypeError('Failed to fetch');
  const aborted = new DOMException('', 'AbortError');
  vi.spyOn(console, 'error').mockReturnValue();
  // The three answers are used in turn: a missing file, a refused connection and an abort.
  vi.stubGlobal(
    'fetch',
    vi
      .fn()
      .mockResolvedValueOnce(new Response('', { status: 404 }))
      .mockRejectedValueOnce(refused)
      .mockRejectedValueOnce(aborted),
  );
  patchFetchToAppMainPath();
  await expect(globalThis.fetch('http://a')).rejects.toBe('error');
  await expect(globalThis.fetch('http://a')).rejects.toBe('error');
  // The signal is what counts, not the type of the error: it is already aborted, so the very same
  // error object comes through.
  await expect(globalThis.fetch('http://a', { signal: AbortSignal.abort() })).rejects.toBe(aborted);
});
