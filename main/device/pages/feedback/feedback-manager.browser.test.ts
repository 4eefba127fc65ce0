/*
 * Tests feedbackManager in a browser with the phone's services and the network mocked: which token
 * an upload uses, what a picker without an answer leaves behind, and how an empty photo is
 * refused.
 */
import { closeToast, showToast } from '@ovd/ui';
import { afterEach, expect, test, vi } from 'vitest';
import { QoApi } from '@/main/services/facade';
import { vyxApp } from '@/main/shell/app/vyx-app';
import { userManager } from '@/main/shell/session/user-manager';
import { feedbackManager } from './feedback-manager';

afterEach(() => vi.restoreAllMocks());

test('a user who has just signed in on the native screens can send files', async () => {
  expect(userManager.token).toBe('');
  vi.spyOn(QoApi.kwsAppConfigService, 'getUToken').mockResolvedValue('login');
  const send = vi.spyOn(globalThis, 'fetch').mockRejectedValue(new Error('offline'));
  await new Promise((resolve) => {
    // The last argument is the error listener, so the wait ends when the rejected fetch makes the
    // upload fail.
    feedbackManager.uploadFileToOSS(new Blob(['log']), 'log.txt', undefined, undefined, resolve);
  });
  const asked = send.mock.calls.find(([address]) => String(address).includes('/upload/v1/config'));
  expect(asked?.[1]?.headers).toMatchObject({ utoken: 'login' });
});

test('the page takes taps again after a photo picker that was closed without an answer', () => {
  const show = vi.fn(showToast);
  vi.spyOn(vyxApp, 'modal', 'get').mockReturnValue({ showToast: show } as never);
  // This promise never settles, so the call below can't be awaited and the page is checked while
  // the picker still counts as open.
  vi.spyOn(QoApi.fileHelper, 'openDialog').mockReturnValue(new Promise(() => {}));
  void feedbackManager.selectAppPhotoFiles();
  expect(show).toHaveBeenCalled();
  expect(document.body.className).not.toContain('unclickable');
  closeToast();
});

test('a photo that is only in the phone’s cloud does not count as sent', async () => {
  // An empty Blob has size 0, which must be refused before any transfer begins.
  vi.spyOn(QoApi.fileHelper, 'fetchFile').mockResolvedValue(new Blob() as never);
  await expect(feedbackManager.uploadMediaFile('/photos/a.jpg', '1')).rejects.toThrow('empty');
});
