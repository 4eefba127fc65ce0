import { expect, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { createFakeLaser, useFakePage } from '@/exts/laser/fake-laser';
import { sendJobByPhone } from '@/exts/laser/job/job-transfer';
import { middleCenter } from '@/main/bridge/hub';
import { QoApi } from '@/main/services/facade';

useFakePage({ isNative: true });

test('old firmware gets no job since whose checks its lid was opened, while the phone sent that of another machine', async () => {
  const sent: unknown[] = [];
  middleCenter.delegate = {
    request({ id, method, params }) {
      if (method === 'uploadGcode') sent.push((params as string[])[3]);
      middleCenter.onResponse({ id, code: 0, data: true });
    },
  };
  const uploadGcode = vi.fn(QoApi.uploadGcodeNew);
  const other = uploadGcode({ url: 'http://10.0.0.2', path: 'other' });
  const ext = createFakeLaser(undefined, { deviceContext: { uploadGcode } });
  const job = { upload: ext.delivery.beginJob(), path: 'own', logger: ext.createLogger('') };
  const failure = sendJobByPhone(ext, job, { autoStart: 1 }).catch((error) => error);
  await vi.waitFor(() => expect(uploadGcode).toHaveBeenCalledTimes(2));
  ext.deviceInfo = { gapCheck: true, gapClose: false };
  middleCenter.processEvent({ service: 'xfile', eventName: 'uploadGcode', data: '{"code":0}' });
  void uploadGcode({ url: 'http://10.0.0.2', path: 'next' });
  await other;
  await sleep(0);
  expect(sent).toEqual(['other', 'next']);
  expect(await failure).toMatchObject({ code: 'LR_GAP_OPEN' });
});
