/*
 * Connects simulated machines to the app's page and checks that each is sent only a job prepared
 * for it, and that a running job can still be stopped once its machine has left the account. A
 * test connects a serial, prepares G-code through a native call or by writing task/gcode.txt,
 * uploads it, and compares the answer with the simulator's program, job phase or connection count.
 * Phone, page and cloud are shared by the tests, so files, bindings and the connected machine
 * carry over from one to the next.
 */
import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { expect, test, vi } from 'vitest';
import { sleep } from '@/common/timing';
import { restBetweenSteps } from '@/sim/machines/join-extension';
import { twinSerial } from '@/sim/machines/models';
import { workpieceOf } from '@/sim/machines/workpiece';
import { startNativeScreens } from './harness/native-screens';

const { cloud, phone, page, errors, isReady, machineOf, ask, call, lastPush, connect } =
  await startNativeScreens({
    speed: 20,
    twins: ['CM420SIM0042', 'HN690SIM0020'],
  });

/**
 * Compared with toMatchObject, so an answer may have more fields. The negated checks pass as soon
 * as the code is another one.
 */
const done = { code: 'SUCCESS' };
/** Another machine, for which a job is made meanwhile. */
const otherThan = (sn: string) => (sn === 'LR380SIM0005' ? 'LR360SIM0004' : 'LR380SIM0005');

const vyxPath = '/AppData/design.vyx';

/** Saves a project with a square of 10 mm, and makes its job or its frame for the current machine. */
async function make(x: number, isWalkBorder = false): Promise<void> {
  // For x = 20 this is M20 20L30 20L30 30L20 30Z, so the smallest x of what is burnt tells which
  // call of make it came from.
  const path = `M${x} 20L${x + 10} 20L${x + 10} 30L${x} 30Z`;
  const displays = [{ id: 'a', type: 'PATH', x, y: 20, width: 10, height: 10, path }];
  // Each call overwrites the same design, so the project has to be on the phone before the next
  // call reads it by its path.
  await phone.files.write(
    'design.vyx',
    JSON.stringify({ canvasId: 'one', canvas: [{ id: 'one', displays }] }),
  );
  await call('pm/generateGcodeFromVyx', { vyxPath, canvasId: 'one', isWalkBorder });
}

test.each([
  'LR320SIM0001',
  'LR320SIM0002',
  'LR330SIM0003',
  'LR360SIM0004',
  'LR380SIM0005',
  'LR390SIM0090',
  'LR390SIM0091',
  'LR390SIM0094',
])('%s burns the job that was made for it, or none', async (sn) => {
  const machine = machineOf(sn);
  await connect(sn);
  // Three positions tell the results apart: 20 is the job for this machine, 90 a later frame for
  // it, and 70 a job for another machine. The upload has to bring 20, though that is the oldest of
  // them.
  await make(20);
  await make(90, true);
  await connect(otherThan(sn));
  await make(70);
  await connect(sn);
  expect(await call('uploadGCodeWithCheck')).toEqual({ success: 1 });
  const { motion, frame } = machine.program!;
  // Each burn has an x at its first and third place. The smallest of them is 20 for the right
  // square, and would be 70 for the other machine's.
  expect(Math.min(...workpieceOf(motion).burns.flatMap(([x1, , x2]) => [x1, x2]))).toBe(20);
  expect(frame).toContain('X20.000');
  expect(frame).not.toContain('X90.000');
  machine.job.stop();
  // The job was stopped at the machine, so the app learns of it with a delay. Going on earlier
  // would mix the old job into the next checks.
  await expect.poll(() => call('pm/getProcessingState')).toMatchObject({ isProcessing: false });

  // The phone's kit can't convert the next design.
  await phone.files.write('design.vyx', JSON.stringify({ canvasId: 'none', canvas: [] }));
  // No canvas has the id 'none', so both calls must fail. The job at x = 20 was good until then,
  // and must not be sent in place of the design that failed.
  for (const url of ['walkBorder', 'pm/generateGcodeFromVyx']) {
    expect(await ask(url, { vyxPath, canvasId: 'none' })).not.toMatchObject(done);
  }
  expect(await ask('uploadGCodeWithCheck', { autoStart: 1 })).not.toMatchObject({
    ...done,
    data: { success: 1 },
  });
  // With autoStart a wrongly sent job would begin by itself, so an idle machine shows that nothing
  // arrived.
  expect(machine.job.phase).toBe('idle');
  expect(errors).toEqual([]);
});

test.each([
  { sn: 'CM420SIM0042', send: () => ask('uploadGCodeWithCheck') },
  { sn: 'HN690SIM0020', send: () => ask('uploadGCodeWithCheck') },
  { sn: 'LR310SIM0008', send: () => ask('lr310/uploadGcode', { gcodePath: '/AppData/task/gcode.txt' }) },
  { sn: 'LR350SIM0009', send: () => ask('lr310/uploadGcode', { gcodePath: '/AppData/task/gcode.txt' }) },
])(
  '$sn burns what the native side has written for it, and no job of another machine',
  async ({ sn, send }) => {
    const machine = machineOf(sn);
    // Makes one boolean of the answers of both upload calls. An answer without data counts as not
    // sent.
    const isSent = async () => Boolean(((await send()).data as { success?: unknown } | undefined)?.success);
    await connect(otherThan(sn));
    await make(70);
    await connect(sn);
    expect(await isSent()).toBe(false);
    // This holds only while no earlier test has given this machine a program.
    expect(machine.program).toBeUndefined();
    // The last line carries the serial, so the exact comparison below can't be met by the text
    // written for another row.
    const gcode = `G90\nG0X10Y10S0\nG1X40Y10S500F600\nG1X40Y30\n# ${sn}\n`;
    await phone.files.write('task/gcode.txt', gcode);
    expect(await isSent()).toBe(true);
    expect(machine.program!.motion).toBe(gcode);
    machine.job.stop();
    expect(errors).toEqual([]);
  },
);

test.each([
  { model: 'Gavro', sn: 'CM420SIM0042', other: { module: 2 } },
  { model: 'Fennow Max', sn: 'HN690SIM0020', other: { head: 3 } },
  { model: 'Fennow Max', sn: 'HN690SIM0020', other: { riser: true, baseboard: false } },
])('a $model with $other burns nothing that was written for another one', async ({ sn, other }) => {
  const second = machineOf(twinSerial(sn));
  // Copies the switches before they are changed, so that the end of the test can put the old
  // values back.
  const { ...before } = second.switches;
  second.setSwitches(other as object);
  // The time in the last line makes the second text differ from the first, though both have the
  // same moves.
  const write = () =>
    phone.files.write('task/gcode.txt', `G90\nG0X190Y150\nG1X210S500F600\n# ${Date.now()}\n`);
  await connect(sn);
  // Written while the first machine is connected, so the second must refuse it. Further down the
  // same moves are written with the second connected, and are accepted: only the machine present
  // at the writing differs.
  await write();
  await connect(second.model.sn);
  // A Gavro takes a while to recognise its head.
  await expect.poll(async () => JSON.stringify(await call('deviceInfo'))).not.toContain('RECOGNIZE');
  expect((await ask('uploadGCodeWithCheck')).data).not.toMatchObject({ success: 1 });
  expect(second.job.phase).toBe('idle');
  await write();
  expect(await call('uploadGCodeWithCheck')).toMatchObject({ success: 1 });
  await call('pm/cancelProcessing', {});
  second.setSwitches(before);
});

test('a phone that becomes full sends neither half a job nor the one before it', async () => {
  const sn = 'LR360SIM0004';
  const machine = machineOf(sn);
  await connect(sn);
  for (const room of [0, 4, 8]) {
    await make(20);
    expect(await call('uploadGCodeWithCheck')).toEqual({ success: 1 });
    await call('pm/cancelProcessing');
    await make(60);
    // The room shrinks only after the design at x = 60 was prepared, so it is the upload that runs
    // out of it. The job at x = 20, which was sent just before, must not take its place.
    phone.files.room = room;
    expect(await ask('uploadGCodeWithCheck', { autoStart: 1 })).not.toMatchObject(done);
    // The next round has to write its design again, which needs the room back.
    phone.files.room = Number.POSITIVE_INFINITY;
    expect(machine.job.phase).toBe('idle');
  }
  expect(errors).toEqual([]);
});

test('a program that the phone still writes after its page was closed is sent to no machine', async () => {
  const sn = 'LR330SIM0003';
  await connect(sn);
  const kit = { isAtWork: false, isSlow: true };
  const { files } = phone;
  // Keeps the real method, bound to its object. Calling files.target inside the mock would call
  // the mock again.
  const findTarget = files.target.bind(files);
  const target = vi.spyOn(files, 'target').mockImplementation(async (path) => {
    // Once the G-code file is asked for, this stays true, and every later lookup of a path waits
    // too until isSlow is cleared.
    kit.isAtWork ||= path.endsWith('task/gcode.txt');
    while (kit.isAtWork && kit.isSlow) await sleep(20);
    return findTarget(path);
  });
  // Not awaited, because the reload cuts the call off while it hangs. The empty catch keeps its
  // rejection from failing the run.
  void make(20).catch(() => undefined);
  await expect.poll(() => kit.isAtWork).toBe(true);
  await page.reload().then(isReady);
  await connect(sn);
  // Released only after the new page has connected, so the old page's file is finished while a
  // machine is there that could get it.
  kit.isSlow = false;
  await sleep(500);
  target.mockRestore();
  expect(await ask('uploadGCodeWithCheck', { autoStart: 1 })).not.toMatchObject(done);
  expect(machineOf(sn).job.phase).toBe('idle');
});

test.each(['LR360SIM0004', 'HN690SIM0020'])(
  '%s, which leaves the account in the middle of a job, can still be stopped, and is disconnected then',
  async (sn) => {
    const machine = machineOf(sn);
    await connect(sn);
    await phone.files.write('task/gcode.txt', `G90\nG0X10Y10S0\nG1X40Y10S500F600\n# ${sn} leaves\n`);
    await call('uploadGCodeWithCheck');
    machine.pressButton();
    await expect.poll(() => call('pm/getProcessingState')).toMatchObject({ stage: 'START_PROCESS' });
    const { id } = await call<{ id: string }>('deviceInfo');
    cloud.state.devices.unbind(id);
    // Longer than it takes to look at the job once more.
    await restBetweenSteps(machine, 600);
    machine.pressButton();
    await sleep(5000);
    // The account no longer lists the machine, but the connection has to last until this cancel
    // has ended the job. Only then may the count of connections fall to 0.
    await call('pm/cancelProcessing');
    expect(machine.job.phase).toBe('idle');
    await expect.poll(() => machine.connections).toBe(0);
  },
);

test('a machine that gets a job while the cloud still removes it can be stopped, and is disconnected then', async () => {
  const sn = 'LR330SIM0003';
  const machine = machineOf(sn);
  await connect(sn);
  const { id } = await call<{ id: string }>('deviceInfo');
  let answer = () => {};
  // The executor runs at once, so answer already is the resolver when the route below starts to
  // wait for it.
  const answered = new Promise<void>((resolve) => {
    answer = resolve;
  });
  // Holds the request back until answer is called. The job can thus be sent and started after the
  // user has removed the machine, but before the cloud knows of it.
  await page.route('**/unbind-device', (route) => answered.then(() => route.continue()));
  await call('ble/unBindDevice', { deviceId: id });
  await phone.files.write('task/gcode.txt', `G90\nG0X10Y10S0\nG1X40Y10S500F600\n# ${sn} is removed\n`);
  await call('uploadGCodeWithCheck', { autoStart: 1 });
  await expect.poll(() => call('pm/getProcessingState')).toMatchObject({ stage: 'START_PROCESS' });
  // The cloud's own notice of it is lost.
  const notices = vi.spyOn(cloud.state.devices, 'emit').mockReturnValue(true);
  answer();
  await expect.poll(() => lastPush('bleUnBindSuccess')).toBeDefined();
  notices.mockRestore();
  await call('pm/cancelProcessing', {});
  expect(machine.job.phase).toBe('idle');
  await expect.poll(() => machine.connections).toBe(0);
});

test('a machine that has left the account is found again after a gap, and its job can be stopped', async () => {
  const sn = 'LR380SIM0005';
  const machine = machineOf(sn);
  await connect(sn);
  // Gives 400 strokes of about 50 mm, from X60 at Y10 to X10 at Y49.9, enough for the job to be
  // still running after the gap.
  const lines = Array.from({ length: 400 }, (_, row) => `G1X${row % 2 ? 10 : 60}Y${10 + row / 10}S500F600`);
  await phone.files.write('task/gcode.txt', ['G90', 'G0X10Y10S0', ...lines, ''].join('\n'));
  await call('uploadGCodeWithCheck');
  machine.pressButton();
  await expect.poll(() => call('pm/getProcessingState')).toMatchObject({ stage: 'START_PROCESS' });
  const { id } = await call<{ id: string }>('deviceInfo');
  cloud.state.devices.unbind(id);
  // The loss of the cloud must have been noticed before the LAN goes too, so that the gap begins
  // with a machine known only locally.
  await expect.poll(() => lastPush('latestConnectStatus')).toMatchObject({ cloudConnected: false });
  machine.setSwitches({ lan: false });
  // Longer than it takes to look at the job once more.
  await sleep(3000);
  machine.setSwitches({ lan: true });
  await expect.poll(() => ask('pm/getProcessingState')).toMatchObject({ data: { stage: 'START_PROCESS' } });
  expect(machine.job.phase).toBe('running');
  await call('pm/cancelProcessing', {});
  expect(machine.job.phase).toBe('idle');
});

test('a phone disconnects from its machine though it was not told that somebody else has bound it', async () => {
  const sn = 'LR390SIM0090';
  await connect(sn);
  const { id } = await call<{ id: string }>('deviceInfo');
  const { devices, users } = cloud.state;
  const { device } = devices.find(users[0]!, id)!;
  // With the broker down, the new binding can't be announced to the phone, which has to find out
  // by itself.
  cloud.state.setSwitches({ brokerDown: true });
  devices.bind(device, users[1]!);
  cloud.state.setSwitches({ brokerDown: false });
  await expect.poll(() => machineOf(sn).connections).toBe(0);
  expect(await ask('uploadGCodeWithCheck', { autoStart: 1 })).toMatchObject({ code: 'NO_ACTIVE_DEVICE' });
  // Gives the machine back to the first user, so that later tests find the account as before.
  devices.bind(device, users[0]!);
  devices.setOnline(id, true);
});

test('of the jobs that have ended only the last ones stay on the phone', async () => {
  const sn = 'LR320SIM0001';
  const machine = machineOf(sn);
  await connect(sn);
  // Squares at x = 21 to 25 make five different jobs, more than the two that may stay.
  for (let count = 1; count <= 5; count++) {
    await make(20 + count);
    expect(await call('uploadGCodeWithCheck')).toEqual({ success: 1 });
    machine.pressButton();
    await expect.poll(() => call('pm/getProcessingState')).toMatchObject({ stage: 'START_PROCESS' });
    machine.job.finish();
    // The app must have seen the end of this job before the next is made, since only ended jobs
    // may be removed.
    await expect.poll(() => call('pm/getProcessingState')).toMatchObject({ isProcessing: false });
  }
  const inFolder = async (path: string) => (await readdir(phone.files.onDisk(path))).length;
  const tasks = (await readdir(phone.files.onDisk('task'))).filter((name) => name.includes(sn));
  expect(tasks.length).toBeLessThanOrEqual(2);
  expect(await inFolder(`prepared/SabloMax/${sn}`)).toBeLessThanOrEqual(2);
  // This function runs in the browser, where the variables of the test don't exist, so the serial
  // is passed as an argument.
  const records = await page.evaluate(async (snCode) => {
    const settle = <T>(request: IDBRequest<T>) =>
      new Promise<T>((resolve) => request.addEventListener('success', () => resolve(request.result)));
    const database = await settle(indexedDB.open('vyx_processing_tasks'));
    const all = await settle(
      database.transaction('processing_tasks').objectStore('processing_tasks').getAll(),
    );
    database.close();
    return all.filter((record) => record.snCode === snCode).length;
  }, sn);
  expect(records).toBeLessThanOrEqual(2);
});

test('signing out removes what the user has prepared, even if no machine was connected since the start', async () => {
  await connect('LR320SIM0001');
  await make(20);
  // The new page has not connected to a machine, so signing out can't rely on one to find the
  // prepared files.
  await page.reload();
  await isReady();
  await page.waitForFunction('_userManager.userId.value');
  const isThere = (path: string) => existsSync(phone.files.onDisk(path));
  // Without this check the last one would also pass if nothing had ever been prepared.
  expect(isThere('prepared')).toBe(true);
  await page.evaluate('_userManager.logout()');
  await expect.poll(() => ['prepared', 'task/gcode.txt'].some(isThere)).toBe(false);
});
