/*
 * Checks that a job which had to wait for another transfer is dropped if its conditions changed
 * meanwhile. A transfer for another machine occupies the phone while the laser's own waits behind
 * it; then the lid opens or the clock jumps, and the first transfer ends. The own job must fail
 * with the matching reason and the next one in line must still be sent.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { createFakeLaser, useFakePage } from '@/exts/laser/fake-laser';
import { middleCenter } from '@/main/bridge/hub';
import { QoApi } from '@/main/services/facade';

useFakePage({ isNative: true });
afterEach(() => void vi.useRealTimers());

type Laser = ReturnType<typeof createFakeLaser>;
const openLid = (ext: Laser) => {
  ext.deviceInfo = { gapCheck: true, gapClose: false };
};
/**
 * Only Date jumps by a minute; timers are not faked, so waitFor and sleep go on as usual.
 */
const sleepOver = () => vi.setSystemTime(Date.now() + 60_000);
const endTransfer = () =>
  middleCenter.processEvent({ service: 'xfile', eventName: 'uploadGcode', data: '{"code":0}' });

test.each([
  ['its lid was opened', openLid, { code: 'LR_GAP_OPEN' }],
  ['the phone has slept', sleepOver, { name: 'OrderLapsed' }],
])(
  'old firmware gets no job since whose checks %s, while the phone sent that of another machine',
  async (_, happen, reason) => {
    const sent: unknown[] = [];
    middleCenter.delegate = {
      request({ id, method, params }) {
        // The fourth parameter holds the path, which tells the transfers apart.
        if (method === 'uploadGcode') sent.push((params as string[])[3]);
        middleCenter.onResponse({ id, code: 0, data: true });
      },
    };
    const uploadGcode = vi.fn(QoApi.uploadGcodeNew);
    const other = uploadGcode({ url: 'http://10.0.0.2', path: 'other' });
    const fileHelper = { exists: async () => true, read2Str: async () => '' };
    const ext = createFakeLaser(undefined, { deviceContext: { fileHelper, uploadGcode } });
    ext.againProcess = true;
    ext.programs.sent = { folder: 'own/' };
    // The error is caught at once and kept as a value, since it may occur long before it is
    // compared at the end.
    const failure = ext.processor.uploadGCodeCore({ autoStart: 1 }).catch((error) => error);
    // The first call was the one for the other machine, so the second proves that the laser's own
    // job is now in line.
    await vi.waitFor(() => expect(uploadGcode).toHaveBeenCalledTimes(2));
    happen(ext);
    endTransfer();
    const next = uploadGcode({ url: 'http://10.0.0.2', path: 'next' });
    await other;
    await sleep(0);
    expect(sent).toEqual(['other', 'next']);
    endTransfer();
    await next;
    expect(await failure).toMatchObject(reason);
  },
);
