import { afterEach, expect, test, vi } from 'vitest';
import { QoApi } from '@/main/services/facade';
import { userManager } from '@/main/shell/session/user-manager';
import { feedbackManager } from './feedback-manager';

afterEach(() => vi.restoreAllMocks());

test('who has signed in on the native screens since can send files', async () => {
  expect(userManager.token).toBe('');
  vi.spyOn(QoApi.kwsAppConfigService, 'getUToken').mockResolvedValue('login');
  const send = vi.spyOn(globalThis, 'fetch').mockRejectedValue(new Error('offline'));
  await new Promise((resolve) => {
    feedbackManager.uploadFileToOSS(new Blob(['log']), 'log.txt', undefined, undefined, resolve);
  });
  const asked = send.mock.calls.find(([address]) => String(address).includes('/upload/v1/config'));
  expect(asked?.[1]?.headers).toMatchObject({ utoken: 'login' });
});
