/*
 * Feeds messages about a photo upload to photoTransferAction and checks what changes on the
 * extension and what the user gets to see. The stub extension writes progress, messages and the
 * closing of the progress display into one list, so the tests also fix their order. Device S1 with
 * canvas c1 is the receiver throughout.
 */
import { expect, test, vi } from 'vitest';
import type { DeviceExtBase } from '../base/device-ext-base';
import { type PhotoTransferMessage, photoTransferAction } from './photo-transfer';

async function receive(message: PhotoTransferMessage, { connected = true, isLost = false } = {}) {
  const shown: string[] = [];
  const ext = {
    connected,
    deviceInfo: { snCode: 'S1' },
    canvasId: 'c1',
    config: {},
    data: {},
    extInfo: {},
    logInfo() {},
    logError() {},
    message: {
      // Keeps the last part of the message key, so that the expectations don't depend on its
      // prefix.
      success: (key: string) => shown.push(key.split('.').at(-1)!),
      error: (key: string) => shown.push(key.split('.').at(-1)!),
    },
    handleRouteMessage: vi.fn(({ args }) => shown.push(`${args.percent}%`)),
    destroyMessage: () => shown.push('closed'),
    util: {
      async generatorUrlToFile({ onProgress }: { onProgress(percent: number): void }) {
        // Progress is reported before the download can fail, so '40%' comes first in both
        // outcomes.
        onProgress(40);
        if (isLost) throw new Error('lost');
        return new Blob();
      },
      readFileToImage: async () => 'image',
    },
  };
  await photoTransferAction(ext as unknown as DeviceExtBase, message);
  return { data: ext.data, extInfo: ext.extInfo, shown };
}

const photo: PhotoTransferMessage = { event: 'upload-success', data: { sn: 'S1', bgUrl: 'http://p' } };

test('a photo becomes the background of the canvas', async () => {
  const { data, shown } = await receive(photo);
  // The background is stored under the id of the canvas, with the address next to the decoded
  // image.
  expect(data).toEqual({ bgData: { c1: { bgUrl: 'http://p', bgImg: 'image' } } });
  expect(shown).toEqual(['40%', 'transform_success_tip', 'closed']);
});

test('a photo that does not arrive changes nothing, and the user is told', async () => {
  const { data, shown } = await receive(photo, { isLost: true });
  expect(data).toEqual({});
  expect(shown).toEqual(['40%', 'transform_fail_tip', 'closed']);
});

// A photo for another device, or one that comes while the device is not connected, leaves no
// trace. A cancelled upload is told as a failure, with no progress display to close.
test.each<[PhotoTransferMessage, boolean, string[], object]>([
  [{ ...photo, data: { sn: 'S2', bgUrl: 'http://p' } }, true, [], {}],
  [photo, false, [], {}],
  [{ ...photo, event: 'upload-cancel' }, true, ['transform_fail_tip'], {}],
  [{ ...photo, event: 'scaned' }, true, [], { showScan: false }],
])('%j of a device that is connected: %s', async (message, connected, shown, extInfo) => {
  expect(await receive(message, { connected })).toEqual({ data: {}, extInfo, shown });
});
