/*
 * Sends jobs to a fake laser by both roads, sendJob for new firmware and sendJobByPhone for old,
 * and checks when the order is held back, when a job counts as taken, and how an LR360 is warmed
 * up. The state of the fake (deviceInfo, alarms, turns, connector) is changed before or during the
 * sending, and the mocks then tell what reached the machine. On new firmware the order is
 * apis.uploadGcodeConfig. On old firmware it is the phone's own post, deviceContext.uploadGcode,
 * while apis.uploadGcode there only tells the address to post to.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import type { LaserInfo } from '@/ext-framework/contract/laser-info';
import type { DeviceReport } from '@/ext-framework/core/reports/report-map';
import { LR360Ext } from '../../LR360/lr360-ext';
import { Lr390Ext } from '../../LR390/lr390-ext';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { SabloMaxExt } from '../device/sablo-max-ext';
import { createFakeLaser, useFakePage } from '../fake-laser';
import { sendJob, sendJobByPhone } from './job-transfer';

useFakePage({ isNative: true });

/**
 * Each row holds the end of the test's title, the whole deviceInfo at the time of the order, and
 * the code of the error that must come of it.
 */
const changes: [string, LaserInfo, string][] = [
  ['the key was taken', { UsbKeyLockStatus: false }, 'COMMON_NO_KEY_LOCK'],
  ['the lid was opened', { gapCheck: true, gapClose: false }, 'LR_GAP_OPEN'],
  ['another phone has given it a job', { currentStatus: 'BEFORE_START' }, 'COMMON_BUSY'],
  ['another phone has begun to focus', { currentStatus: 'AUTOFOCUS' }, 'LR_FOCUSING'],
];
/**
 * Both take the same three arguments, so one table of cases can run on either.
 */
const roads = { new: sendJob, old: sendJobByPhone };

// Two roads with four changes give eight cases. The function stands last in a row because the
// title fills its two gaps from the first two entries.
test.each(
  Object.entries(roads).flatMap(([firmware, send]) =>
    changes.map((row) => [firmware, ...row, send] as const),
  ),
)('%s firmware gets no order for a job since whose checks %s', async (_, __, change, code, send) => {
  const uploadGcodeConfig = vi.fn();
  const uploadGcode = vi.fn();
  const fileHelper = { readBlob: async () => new Blob(['job']) };
  const ext = createFakeLaser(undefined, {
    apis: { uploadGcodeConfig },
    deviceContext: { fileHelper, uploadGcode },
  });
  ext.deviceInfo = change;
  // Old firmware asks whether the machine is still free only when some task is at work. Without
  // this id the BEFORE_START row would pass there as a waiting frame.
  ext.realtimeTaskId = 'others';
  const upload = ext.delivery.beginJob();
  const job = { upload, path: 'task/tmp.xf', logger: ext.createLogger('') };
  await expect(send(ext, job, { autoStart: 1 })).rejects.toMatchObject({ code });
  // Each road orders through only one of the two mocks, so both must be empty to cover either
  // road.
  expect([uploadGcodeConfig.mock.calls, uploadGcode.mock.calls]).toEqual([[], []]);
});

test.each(Object.entries(roads))(
  '%s firmware gets no order either when the lid is opened while the job waits for a move',
  async (_, send) => {
    // One mock stands for the order on both roads.
    const take = vi.fn();
    const ext = createFakeLaser(undefined, {
      apis: { uploadGcodeConfig: take },
      deviceContext: { fileHelper: { readBlob: async () => new Blob(['job']) }, uploadGcode: take },
    });
    // The order has to wait for this turn to end, and the checks run only after that wait.
    const move = ext.turns.begin('move');
    const job = { upload: ext.delivery.beginJob(), path: 'task/tmp.xf', logger: ext.createLogger('') };
    // The expectation is attached before the move ends, so that the rejection has a handler as
    // soon as it comes.
    const sent = expect(send(ext, job, { autoStart: 1 })).rejects.toMatchObject({ code: 'LR_GAP_OPEN' });
    // Gives the sending time to get as far as the wait. The lid is still shut until then, so a
    // check made only at the beginning would let the job through.
    await sleep(20);
    ext.deviceInfo = { gapCheck: true, gapClose: false };
    move.end();
    await sent;
    expect(take).not.toHaveBeenCalled();
  },
);

test.each(Object.entries(roads))(
  '%s firmware starts no job by itself below a flame alarm, nor through the cloud alone',
  async (_, send) => {
    const uploadGcodeConfig = vi.fn();
    const uploadGcode = vi.fn(async () => ({ code: 0 }));
    const fileHelper = { readBlob: async () => new Blob(['job']) };
    const ext = createFakeLaser(undefined, {
      apis: { uploadGcodeConfig },
      deviceContext: { fileHelper, uploadGcode },
    });
    // Every call begins a new upload. Its place before or after an alarm decides whether the job
    // may still start by itself.
    const order = () => ({
      upload: ext.delivery.beginJob(),
      path: 'task/tmp.xf',
      logger: ext.createLogger(''),
    });
    const { deviceErrorManager: errors } = ext;
    vi.spyOn(errors, 'openDeviceErrorModal').mockReturnValue();
    // The alarm counts in both rounds, whether a hasty tap has closed it or it still stands open.
    for (const isClosedUnread of [true, false]) {
      // Begun before the alarm is inserted, so the alarm falls into the time of this upload.
      const job = order();
      errors.insertDeviceError({ code: 'FIRE', fireLevel: 1 });
      if (isClosedUnread) errors.handleHastyTap();
      await expect(send(ext, job, { autoStart: 1 })).rejects.toMatchObject({ code: 'COMMON_OPERATION_FAIL' });
    }
    expect([uploadGcodeConfig.mock.calls, uploadGcode.mock.calls]).toEqual([[], []]);
    // The last alarm may still be shown, unread.
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 1 });
    // Registered as a clean-up, so the real clock comes back even when an expectation below fails.
    onTestFinished(() => void vi.useRealTimers());
    // The clock now stands one millisecond further, so this upload begins later than the last
    // alarm and is accepted. Only Date is faked, so waits inside the sending still end.
    const next = order();
    await send(ext, next, { autoStart: 1 });
    errors.confirmFlame();
    // A mere risk with level 0 does not stop a job, not even one whose upload had begun before it.
    errors.insertDeviceError({ code: 'FIRE_RISK', fireLevel: 0 });
    await send(ext, next, { autoStart: 1 });
    ext.connector = { isCloudConnected: true, isLocalConnected: false } as never;
    // The same upload was accepted twice above, so only the missing local connection can be what
    // stops it now.
    await expect(send(ext, next, { autoStart: 1 })).rejects.toMatchObject({ code: 'COMMON_CLOUD_ONLY' });
  },
);

test('a package that a full phone has left empty is no job', async () => {
  const apis = { uploadGcode: vi.fn(), uploadGcodeConfig: vi.fn() };
  // An empty Blob has size 0. The package is the first thing that sendJob reads, so it fails
  // before there is an order.
  const deviceContext = { fileHelper: { readBlob: async () => new Blob() } };
  const ext = createFakeLaser(undefined, { apis, deviceContext });
  const job = { upload: ext.delivery.beginJob(), path: 'task/tmp.xf', logger: ext.createLogger('') };
  await expect(sendJob(ext, job, { autoStart: 1 })).rejects.toThrow('no program');
  expect(apis.uploadGcodeConfig).not.toHaveBeenCalled();
});

/**
 * Says nothing of which laser is meant. The rows below change its type or add info to it.
 */
const broken = { level: 'error', module: 'LASER_HEAD', type: 'ELEMENT_ABNORMAL' };
/**
 * Title, kind of laser and the report that it sends. The level matters too: the test expects a
 * notice to withdraw the job without being told as an error.
 */
const stops: [string, typeof SabloMaxDevice, DeviceReport][] = [
  [
    'its emergency stop was pressed',
    SabloMaxExt,
    { level: 'notice', module: 'EMERGENCY_STOP', type: 'PRESS_DOWN' },
  ],
  ['it was moved', SabloMaxExt, { level: 'warning', module: 'GYRO_SENSOR', type: 'MACHINE_TILTED' }],
  ['its UV laser broke', Lr390Ext, broken],
  ['its UV laser got too hot', Lr390Ext, { ...broken, type: 'TMP_HIGH' }],
  ['its blue laser broke', LR360Ext, { ...broken, info: 'blue' }],
];

// Two roads with five reports give ten cases.
test.each(
  Object.entries(roads).flatMap(([firmware, send]) => stops.map((row) => [firmware, ...row, send] as const)),
)('%s firmware gets no job that was on its way when %s', async (_, __, Laser, data, send) => {
  const take = vi.fn();
  // The report arrives in the middle of the sending on both roads: new firmware calls
  // apis.uploadGcode to take the package, old firmware to tell its address. The empty object is
  // needed for the latter, as orderByPhone takes the answer apart before it looks whether the
  // upload was cancelled.
  const ext = createFakeLaser(Laser, {
    apis: { uploadGcode: () => ext.deviceCmdParsing({ data }) ?? {}, uploadGcodeConfig: take },
    deviceContext: { fileHelper: { readBlob: async () => new Blob(['job']) }, uploadGcode: take },
  });
  const job = { upload: ext.delivery.beginJob(), path: 'task/tmp.xf', logger: ext.createLogger('') };
  // A frame may still be running.
  ext.deviceInfo = { currentStatus: 'FRAME_WORKING' };
  const tell = vi.spyOn(ext, 'onReceiveError');
  await expect(send(ext, job, { autoStart: 1 })).rejects.toMatchObject({ name: 'OrderWithdrawn' });
  expect(take).not.toHaveBeenCalled();
  expect(tell).toHaveBeenCalledTimes(data.level === 'notice' ? 0 : 1);
});

test('old firmware gets its job though it counts the frame before it as a job', async () => {
  const uploadGcode = vi.fn(async () => ({ code: 0 }));
  const ext = createFakeLaser(undefined, { deviceContext: { uploadGcode } });
  // No task id is set, so orderByPhone skips the question whether the machine is free. With
  // another task at work the same status would be refused as busy.
  ext.deviceInfo = { currentStatus: 'BEFORE_START' };
  const job = { upload: ext.delivery.beginJob(), path: 'task/tmp.xf', logger: ext.createLogger('') };
  await sendJobByPhone(ext, job, { autoStart: 1 });
  expect(uploadGcode).toHaveBeenCalledOnce();
});

/** Sends a job to old firmware by a phone that tells these steps. */
function sendInSteps(steps: readonly number[], end: () => Promise<unknown>, note?: (share: number) => void) {
  // Tells all steps without a pause between them. Only then does `end` decide how the post turns
  // out.
  const uploadGcode = async ({ onProgress }: { onProgress(progress: number): void }) => {
    for (const step of steps) onProgress(step);
    return end();
  };
  const ext = createFakeLaser(undefined, { deviceContext: { uploadGcode } });
  const { delivery } = ext;
  const job = { upload: delivery.beginJob(), path: 'task/tmp.xf', logger: ext.createLogger('') };
  // The promise is handed out unawaited, so that a caller can look at the delivery after a failure
  // as well.
  return { delivery, sent: sendJobByPhone(ext, job, { onProgress: note }) };
}

// A 1 is ambiguous. After 0 alone it is one per cent, so 0.01; after 0.01 and 0.5 it is the whole.
// In the second row 0.4 is first taken for a fraction and stays 0.4, until the 2 shows that
// percentages are told and becomes 0.02.
test.each([
  { told: 'percent', steps: [0, 1, 50, 100], shares: [0, 0.01, 0.5, 1] },
  { told: 'percent from below 1', steps: [0.4, 2, 50, 100], shares: [0.4, 0.02, 0.5, 1] },
  { told: 'a fraction', steps: [0, 0.01, 0.5, 1], shares: [0, 0.01, 0.5, 1] },
])('old firmware has a job only when all of it is sent, on a phone that tells $told', async (phone) => {
  const seen: [share: number, isThere: boolean][] = [];
  const end = async () => ({ code: 0 });
  // The delivery follows a share before the caller hears of it, so mayBeThere is already true when
  // the share of 1 is noted.
  const { delivery, sent } = sendInSteps(phone.steps, end, (share) =>
    seen.push([share, delivery.jobs.mayBeThere]),
  );
  await sent;
  expect(seen).toEqual(phone.shares.map((share) => [share, share === 1]));
});

test('old firmware may have a small job that was sent at one go, though its answer got lost', async () => {
  // The 1 is first read as 0.01, since no smaller fraction came before it. When the post then
  // fails with 1 as the last step, it is taken for the whole after all, and the error is still
  // passed on.
  const { delivery, sent } = sendInSteps([0, 1], () => Promise.reject(new Error('uploadGcode error')));
  await expect(sent).rejects.toThrow();
  expect(delivery.jobs.mayBeThere).toBe(true);
});

test('a job that has waited for a stop goes to the present address of old firmware', async () => {
  const uploadGcode = vi.fn(async (_: { url: string }) => ({ code: 0 }));
  const info = { baseUrl: 'http://10.0.0.2', url: '/upload' };
  // Answers with a copy, so an address that was asked for too early would keep the old baseUrl and
  // fail the test.
  const ext = createFakeLaser(undefined, {
    apis: { uploadGcode: async () => ({ ...info }) },
    deviceContext: { uploadGcode },
  });
  // The test keeps this object to clear isStopDue later. Until then the order waits.
  const connector = { ...ext.connector!, isStopDue: true };
  ext.connector = connector;
  const job = { upload: ext.delivery.beginJob(), path: 'task/tmp.xf', logger: ext.createLogger('') };
  const sent = sendJobByPhone(ext, job, {});
  await sleep(50);
  info.baseUrl = 'http://10.0.0.3';
  connector.isStopDue = false;
  await sent;
  // Compared only up to the question mark, since the order to the machine follows as the query.
  expect(uploadGcode.mock.calls[0]![0].url).toMatch(/^http:\/\/10.0.0.3\/upload\?/);
});

test.each([
  ['that it has begun already is on the machine', 'START_PROCESS', 'T1', 'done'],
  ['that it holds has not been begun', 'BEFORE_START', 'T1', 'The machine has not taken the job.'],
  ["that meets another phone's has failed", 'START_PROCESS', 'T2', 'The machine has not taken the job.'],
] as const)('old firmware is busy, and a job %s', async (_, currentStatus, taskAtWork, end) => {
  // The machine changes its state only while the phone sends, so the checks before the post still
  // find it free. A 503 then counts as success only if the task at work is this one and its stage
  // is a burning one: T1 in START_PROCESS passes, T1 in BEFORE_START and T2 do not.
  const uploadGcode = vi.fn(async () => {
    ext.realtimeTaskId = taskAtWork;
    ext.deviceInfo = { currentStatus };
    return { code: 503 };
  });
  const ext = createFakeLaser(undefined, { deviceContext: { uploadGcode } });
  const upload = ext.delivery.beginJob();
  const job = { upload, taskId: 'T1', path: 'task/tmp.xf', logger: ext.createLogger('') };
  // Turns success and failure into plain text, so that one column of the table can hold either.
  const sent = sendJobByPhone(ext, job, { autoStart: 1 }).then(
    () => 'done',
    ({ message }) => message,
  );
  expect(await sent).toBe(end);
});

test.each([
  ['red', true],
  ['blue', false],
])('an LR360 is warmed up for a %s job: %s', async (light, needPreheat) => {
  const setConfigs = vi.fn();
  const focusControl = vi.fn();
  const ext = createFakeLaser(LR360Ext, { apis: { setConfigs, focusControl } });
  ext.setTaskLightUsage([light]);
  ext.beforeRepeat();
  await vi.waitFor(() => expect(setConfigs).toHaveBeenCalled());
  // The setting is sent for a blue job too, with false. The lists must also be equally long, so a
  // second call would fail here.
  expect(setConfigs.mock.calls).toMatchObject([[{ data: { kv: { needPreheat } } }]]);
  expect(focusControl.mock.calls).toHaveLength(needPreheat ? 1 : 0);
});

test('an LR360 is warmed up although the first order for that got lost', async () => {
  // Refuses every try, not just the first. The second must still be made, and beforeRepeat must
  // end without an error.
  const setConfigs = vi.fn().mockRejectedValue(new Error('timeout'));
  const ext = createFakeLaser(LR360Ext, { apis: { setConfigs, focusControl: vi.fn() } });
  ext.setTaskLightUsage(['red']);
  await ext.beforeRepeat();
  expect(setConfigs).toHaveBeenCalledTimes(2);
});

test('a red job that is cancelled while its LR360 keeps silent ends at once, and no frame with it', async () => {
  // Never settles, so the upload can end only through the cancelling.
  const setConfigs = vi.fn(() => new Promise(() => {}));
  const ext = createFakeLaser(LR360Ext, { apis: { setConfigs } });
  ext.setTaskLightUsage(['red']);
  ext.programs.sent = { folder: 'job/' };
  const endFrame = vi.spyOn(ext.processor, 'end');
  const upload = ext.processor.uploadGCodeCore();
  // Waits until the warm-up is under way, so that the cancelling falls into it and not before it.
  await vi.waitFor(() => expect(setConfigs).toHaveBeenCalled());
  ext.deviceInfo = { currentStatus: 'FRAME_WORKING' };
  ext.delivery.abandon();
  // The reason is the bare value false and no Error.
  await expect(upload).rejects.toBe(false);
  expect(endFrame).not.toHaveBeenCalled();
});
