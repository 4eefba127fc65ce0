/*
 * Checks that `signInWithPassword` rejects a reply that has the success code 0 but no usable
 * `utoken`, be it null, absent or empty.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { HttpClient } from '@/common/http-client';
import { signInWithPassword } from './account-service';

afterEach(() => vi.restoreAllMocks());

test.each([null, {}, { utoken: '' }])('a sign-in that gives %o has failed', async (data) => {
  vi.spyOn(HttpClient.prototype, 'send').mockResolvedValue({ data: { code: 0, data } } as never);
  await expect(signInWithPassword({ account: 'me', password: 'secret', nonce: '1' })).rejects.toThrow();
});
