/*
 * Sends a real upload from a browser to an address that its own origin answers with 404, which
 * shows that progress and cancelling work and that an error status still resolves.
 */
import { expect, test, vi } from 'vitest';
import { sendWithProgress } from './http-progress';

const upload = (more: { signal?: AbortSignal } = {}) => ({
  baseURL: location.origin,
  url: '/nowhere',
  method: 'post',
  data: new Blob([new Uint8Array(3_000_000)]),
  ...more,
});

test('an upload reports its progress and ends with what the server says', async () => {
  const onUploadProgress = vi.fn();
  await expect(sendWithProgress(upload(), { onUploadProgress })).resolves.toMatchObject({ status: 404 });
  // The last event must cover the whole body, whatever steps came before.
  expect(onUploadProgress).toHaveBeenLastCalledWith({ loaded: 3_000_000, total: 3_000_000, progress: 1 });
});

test('an upload can be cancelled', async () => {
  const canceler = new AbortController();
  const sent = sendWithProgress(upload({ signal: canceler.signal }), {});
  canceler.abort();
  await expect(sent).rejects.toThrow('canceled');
});
