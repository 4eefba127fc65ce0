/*
 * Calls the page as the native screens do and checks both ways back: the envelope that answers a
 * call and the messages pushed to the screens. A call goes through the phone to the page, which
 * acts on a simulated machine, and pushes collect in phone.notices. Phone, cloud, machines and
 * page are shared by all the tests, and the notices are not emptied between them. The exact lists
 * of pushes therefore depend on the order of the tests and on the calls made before.
 */
import { expect, test } from 'vitest';
import type { BridgeNotification } from '@/main/device-src-bridge/core/notifications';
import { callPage } from '@/sim/phone/call';
import { startCloud } from './harness/cloud';
import { startMachines } from './harness/machines';
import { openPage } from './harness/page';
import { startPhone } from './harness/phone';

const phone = await startPhone();
const cloud = await startCloud(phone.address);
/**
 * The machines need both the phone and the cloud, so these have to be started first.
 */
const machines = await startMachines(phone, cloud);
const { machineOf } = machines;
const sablo = machineOf('LR320SIM0001');
const { page, errors } = await openPage(phone.address, cloud.url);
// Calls from the phone end in this dispatch function, so none may be sent before the page has set
// it.
await page.waitForFunction(() => globalThis.__orvelBridgeDispatch && document.querySelector('#app > *'));

const call = (url: string, payload?: unknown) => callPage(url, payload, { address: phone.address });

/** The messages to the native screens with these names, oldest first. */
function pushes(...names: string[]): [name: string, payload: unknown][] {
  // Pushes of different names stay in the order in which they were sent, not in that of the
  // arguments, so one call can check how several states follow each other.
  return phone.notices
    .filter(({ method }) => method === 'bridgeNotify')
    .map(({ value }) => value as BridgeNotification)
    .filter(({ name }) => names.includes(name))
    .map(({ name, payload }) => [name, payload]);
}
/**
 * Gives undefined as long as nothing with this name was pushed, which lets a poll start before the
 * first message.
 */
const lastPush = (name: string) => pushes(name).at(-1)?.[1];
/**
 * The whole envelope of a call that succeeds and has nothing to return.
 */
const done = { code: 'SUCCESS', msg: '', data: null };

test('the native screens find a machine, connect it, rename it and let it go', async () => {
  // With its link to the cloud, the machine would stay connected until the end.
  sablo.setSwitches({ cloud: false });
  await sablo.ready;
  // Runs the calls side by side and merges their data into one object. If two answers share a key,
  // the later URL wins.
  const answers = async (...urls: string[]) => {
    const data = await Promise.all(urls.map(async (url) => (await call(url)).data));
    return Object.assign({}, ...data);
  };
  // Looks only at the newest list and gives undefined until the machine is in it and reachable
  // locally, so it can be polled.
  const findSablo = () =>
    (lastPush('onlineDeviceList') as Record<string, unknown>[] | undefined)?.find(
      ({ deviceName, isLocalOnline }) => deviceName === 'Sablo Max' && isLocalOnline,
    );

  expect(await call('scanDevice')).toEqual(done);
  await expect.poll(findSablo).toBeDefined();
  // The item goes back just as the page pushed it, taken from the newest list at this moment.
  expect(await call('connectExt', { deviceItem: findSablo() })).toEqual(done);
  await expect.poll(() => lastPush('currentDeviceConnected')).toBe(true);
  const state = await answers('currentInstanceId', 'extId', 'currentStatus', 'connected', 'deviceInfo');
  const instanceId = 'SabloMax:LR320SIM0001';
  expect(state).toMatchObject({ instanceId, extId: 'SabloMax', status: 'IDLE', deviceName: 'Sablo Max' });

  expect(await call('setDeviceName', { name: 'Workshop' })).toEqual(done);
  // The answer to the call doesn't carry the new name. It comes as a push of its own, so it is
  // polled for.
  await expect.poll(() => lastPush('currentDeviceInfo')).toMatchObject({ name: 'Workshop' });

  expect(await call('closeConnect', { instanceId })).toEqual(done);
  await expect.poll(() => lastPush('currentDeviceStatus')).toBe('DISCONNECT');
  expect(await answers('connected')).toEqual({ connected: false });

  const states = ['currentInstanceId', 'currentExtId', 'currentDeviceStatus', 'currentDeviceConnected'];
  // The comparison is exact, so a repeated or additional push fails it. On connecting, the ID and
  // extension come first, then the status, and 'connected' last. On closing, 'connected' turns
  // false before the status changes.
  expect(pushes(...states)).toEqual([
    // The page before may have left others.
    ['currentInstanceId', ''],
    ['currentExtId', ''],
    ['currentDeviceStatus', ''],
    ['currentDeviceConnected', false],
    ['currentInstanceId', instanceId],
    ['currentExtId', 'SabloMax'],
    ['currentDeviceStatus', 'IDLE'],
    ['currentDeviceConnected', true],
    ['currentDeviceConnected', false],
    ['currentDeviceStatus', 'DISCONNECT'],
  ]);
  expect(errors).toEqual([]);
});

test('they frame a design, burn it, pause it and cancel it', async () => {
  // The outline fits the box of the display below: x runs from 10 to 60, which is the width 50,
  // and y from 20 to 50, which is the height 30.
  const path = 'M10 20L60 20L60 50L10 50Z';
  const displays = [{ id: 'a', type: 'PATH', x: 10, y: 20, width: 50, height: 30, path }];
  await phone.files.write(
    'design.vyx',
    JSON.stringify({ canvasId: 'one', canvas: [{ id: 'one', displays }] }),
  );
  // This is the file written above, named by the path that the page uses for it.
  const vyxPath = '/AppData/design.vyx';
  // Reduces the pushes to their stages. It covers the time since the page was opened, not only
  // this test.
  const stages = () => pushes('processingState').map(([, state]) => (state as { stage: string }).stage);
  const expectStage = (stage: string) => expect.poll(() => stages().at(-1)).toBe(stage);

  // The address alone is enough here, with no scan before and no item from the list.
  expect(await call('connectExtSimple', { ip: sablo.address })).toEqual(done);
  expect((await call('subscribeProcessingState')).data).toEqual({ subscribed: true });
  await expectStage('IDLE');

  // There are two codes: the outer one tells that the call was carried out, and the one in data is
  // the result of framing.
  expect(await call('walkBorder', { vyxPath })).toMatchObject({ code: 'SUCCESS', data: { code: 0 } });
  await expectStage('FRAME_WORKING');
  expect(await call('lr/stopWalkBorder')).toEqual(done);
  await expectStage('IDLE');

  // The upload below names no design, so the G-code has to be generated first.
  expect(await call('pm/generateGcodeFromVyx', { vyxPath, canvasId: 'one' })).toEqual(done);
  expect((await call('uploadGCodeWithCheck')).data).toEqual({ success: 1 });
  await expectStage('BEFORE_START');
  expect(await call('pm/startProcess')).toEqual(done);
  await expectStage('START_PROCESS');
  const busy = { success: 0, failKey: 'isInGrave', code: 'COMMON_BUSY' };
  // A refusal for a busy machine comes as data with success 0 and a failKey, so callers have to
  // look into the data.
  expect((await call('uploadGCodeWithCheck')).data).toEqual(busy);
  // The serial number is matched without regard to case, as the machine is LR320SIM0001. Another
  // number is refused further down as COMMON_DISCONNECTED, and a call without one goes to the
  // connected machine.
  expect(await call('pm/pauseProcessing', { snCode: 'lr320sim0001' })).toEqual(done);
  await expectStage('PAUSE_PROCESS');
  // The machine itself goes on only by its own button.
  expect(await call('pm/continueProcess')).toEqual(done);
  // The success above only means that the call was accepted; the job is still paused.
  expect(sablo.job.phase).toBe('paused');
  sablo.pressButton();
  await expectStage('START_PROCESS');
  expect((await call('pm/cancelProcessing', { snCode: 'another' })).code).toBe('COMMON_DISCONNECTED');
  expect(await call('pm/cancelProcessing')).toEqual(done);
  await expectStage('CANCEL_PROCESS');
  expect(sablo.job.phase).toBe('idle');

  // The polls look only at the latest stage, so this list shows that none was skipped or sent
  // twice. The refused upload and the refused cancel left no entry.
  expect(stages()).toEqual([
    'IDLE',
    'FRAME_WORKING',
    'IDLE',
    'BEFORE_START',
    'START_PROCESS',
    'PAUSE_PROCESS',
    'START_PROCESS',
    'CANCEL_PROCESS',
  ]);
  expect(errors).toEqual([]);
});

// The first payload is text that breaks off within an object, and the second holds 100,000 × 100 =
// 10 million characters. The third is made by JSON.parse because that creates an own property
// called __proto__, while an object literal would set the prototype.
test.each([
  ['a garbled', '{"name":'],
  ['a huge', { name: new Array(100_000).fill('x'.repeat(100)) }],
  ['a hostile', JSON.parse('{"__proto__":{"name":"x"},"constructor":{"prototype":{}}}')],
])('%s payload is refused with its envelope', async (_, payload) => {
  expect(await call('setDeviceName', payload)).toMatchObject({ code: 'INVALID_PAYLOAD', data: null });
  expect(errors).toEqual([]);
});

test('a call that can’t be carried out or answered says so', async () => {
  const vyxPath = '/AppData/none.vyx';
  const msg = `The project can't be read: ${vyxPath}`;
  expect(await call('generateGcodeByVyx', { vyxPath })).toMatchObject({ code: 'HANDLER_EXCEPTION', msg });
  // A name of blanks has the right type, so it is not an INVALID_PAYLOAD but an operation that
  // fails.
  expect((await call('setDeviceName', { name: '  ' })).code).toBe('COMMON_OPERATION_FAIL');
  expect(await call('connectExtSimple', { ip: machineOf('CM420SIM0042').address })).toEqual(done);
  // With no estimate to give, the call still succeeds and returns null for the seconds.
  expect((await call('estimatedTime')).data).toEqual({ seconds: null });
  const { code } = await call('pv/deviceCtrlStepMove', { axis: 'x', dir: 0, distance: 5 });
  expect(code).toBe('INVALID_PAYLOAD');
  expect(await call('connectExtSimple', { ip: machineOf('LR310SIM0008').address })).toEqual(done);
  // The same call worked with the Sablo Max above, so which calls are available depends on the
  // connected machine.
  expect((await call('uploadGCodeWithCheck')).code).toBe('METHOD_NOT_AVAILABLE');
});
