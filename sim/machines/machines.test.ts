/*
 * Drives the simulated machines from outside: through an app's socket, the old HTTP port, the
 * cloud's calls and MQTT messages, and the page that sets switches. One cloud, one folder and one
 * set of machines are started before the tests and shared by them. A test that changes a switch, a
 * session or a job therefore has to put it back, or the next test starts from the wrong state.
 * `connect` does this for connections and jobs, and the other tests clean up by themselves.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { connectAsync } from 'mqtt';
import { afterAll, describe, expect, onTestFinished, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { buildFrame, parseFrame } from '@/main/device/wire/frame';
import { freeAddress } from '@/tests/harness/free-address';
import { startCloud } from '../cloud';
import { writeTar } from '../phone/archives';
import type { Neighbour } from '../phone/service';
import { startMachines } from '.';
import { joinCloud } from './cloud-link';
import { encodeFrame, FrameReader } from './frames';
import { shortenedTimes } from './job';
import { Machine } from './machine';
import { runningStatus } from './operations';
import { command } from './request';
import type { SimulatedModel } from './simulated-model';
import { switchLabels } from './switch-labels';
import { TestApp } from './test-app';

const address = await freeAddress();
const folder = await mkdtemp(join(tmpdir(), 'machines-'));
const cloud = await startCloud({ address });
const phone = { neighbours: [] as Neighbour[], push: vi.fn() };
/**
 * With 60_000 for a job and a frame, neither runs out during a test. A job therefore stays in its
 * phase until a test stops it or calls `job.finish()`.
 */
const machines = await startMachines({
  address,
  cloud,
  phone,
  dataFolder: folder,
  times: { job: 60_000, frame: 60_000, done: 20 },
});
// The machines stop before the cloud they are joined to, and the folder goes last because it holds
// the machines' data.
afterAll(async () => {
  await machines.stop();
  await cloud.stop();
  await rm(folder, { recursive: true });
});

const sablo = machines.machineOf('LR320SIM0001');
const oldSablo = machines.machineOf('LR320SIM0002');
const { uuid: owner } = cloud.state.users[0]!;

/**
 * Without a body this is a GET. `JSON.stringify(undefined)` gives `undefined`, so no body is
 * passed, which matters because `fetch` rejects a GET that has one.
 */
const cloudCall = (path: string, body?: object) =>
  fetch(`${cloud.url}/production/orvel/kelto-api/v1/device/user/${path}`, {
    method: body ? 'POST' : 'GET',
    headers: { uToken: 'desktop-user-token' },
    body: JSON.stringify(body),
  }).then((reply) => reply.json());

/**
 * Packs the program as `motion.gcode` into an archive and returns its bytes. The file names are
 * fixed, so a second call overwrites the files of the first; the returned buffer is not affected.
 */
async function jobPackage(program: string): Promise<Buffer> {
  const file = join(folder, 'motion.gcode');
  await writeFile(file, program);
  await writeTar([{ name: 'motion.gcode', file }], join(folder, 'job.xf'));
  return readFile(join(folder, 'job.xf'));
}
const program = await jobPackage('G0X10Y10');

/** Connects an app with the token that the cloud keeps for the machine's owner. */
async function connect(machine = sablo): Promise<TestApp> {
  const app = await TestApp.connect(`wss://${machine.address}:28900`);
  // Registered before the login, so the cleanup also runs when the login fails. It waits for zero
  // connections because a socket closes with a delay and would otherwise still count in the next
  // test.
  onTestFinished(async () => {
    app.close();
    machine.job.stop();
    await vi.waitFor(() => expect(machine.connections).toBe(0));
  });
  const { data } = await cloudCall(`permanent-token?deviceId=${machine.model.cloudId}`);
  const reply = await app.parity(owner, data[0].permanentToken);
  expect(reply.code).toBe(0);
  return app;
}

/**
 * Keeps the order of arrival and drops notices of other modules, so tests can compare the whole
 * list with `toEqual`.
 */
const workOf = (app: TestApp) =>
  app.notices
    .map(({ data }) => data as { module: string; type: string; info: unknown })
    .filter(({ module }) => module === 'STATUS_CONTROLLER')
    .map(({ type }) => type);

/**
 * The lower-case method works because the machine upper-cases it before it looks up `PUT
 * /processing/state`.
 */
const state = (action: string) => ({ method: 'put', params: { action } });
/**
 * `data` is spread last, so a caller can replace the type: `start({ gcodeType: 'frame' })`
 * prepares a frame and not a job.
 */
const start = (data: object) => ({ method: 'put', data: { gcodeType: 'processing', ...data } });

test('each switch is named on the page of the machines', () => {
  const names = new Set(machines.list.flatMap(({ allSwitches }) => Object.keys(allSwitches)));
  // Names made of capitals and underscores alone need no label. `lidOpen` has to be in
  // `switchLabels`, while a name such as `LID_OPEN` would pass without.
  const isAlarm = (name: string) => /^[A-Z_]+$/.test(name);
  expect([...names].filter((name) => !isAlarm(name) && !switchLabels[name])).toEqual([]);
});

test('the machines and the app read each other’s frames, whole or in pieces', () => {
  // The Chinese character takes three bytes in UTF-8, so the payload has 23 characters but 25
  // bytes. A length counted in characters would cut the frame short.
  const payload = Buffer.from('{"url":"/a","text":"焊"}');
  expect(encodeFrame(payload).equals(buildFrame(payload))).toBe(true);
  expect(Buffer.from(parseFrame(new Uint8Array(encodeFrame(payload)))).equals(payload)).toBe(true);

  const frames = new FrameReader();
  // The first piece below holds the five bytes of noise and only four bytes of the first frame.
  // The reader has to skip the noise and keep the incomplete start until the next piece arrives.
  const bytes = Buffer.concat([Buffer.from('noise'), buildFrame(payload), buildFrame(payload)]);
  const found = [bytes.subarray(0, 9), bytes.subarray(9, 50), bytes.subarray(50)].flatMap((part) =>
    frames.read(part),
  );
  expect(found.map(String)).toEqual([String(payload), String(payload)]);
});

describe('the new protocol', () => {
  test('lets nobody in without a token until the button is pressed', async () => {
    const app = await TestApp.connect(`wss://${sablo.address}:28900`);
    // Each refusal has its own code: 401 for a wrong key, 406 for a right key without a token, and
    // 403 for a call outside `/user/` without a session.
    expect(await app.parity(owner, '', 'the key of somebody else')).toMatchObject({ code: 401 });
    expect(await app.parity(owner)).toMatchObject({ code: 406 });
    expect(await app.request('/device/machineInfo')).toMatchObject({ code: 403 });

    // While the first app is still waiting to be let in, a second one is turned away with 409.
    const second = await TestApp.connect(`wss://${sablo.address}:28900`);
    expect(await second.parity(owner)).toMatchObject({ code: 409 });
    second.close();

    // Not awaited here, because the answer comes only after the button is pressed. The next line
    // waits until the request has reached the machine; a press before that would find nobody
    // waiting.
    const answer = app.request('/user/auth-status');
    await vi.waitFor(() => expect(sablo.admission.isWaitingForButton).toBe(true));
    sablo.pressButton();
    const { sessionToken, token } = (await answer).data as { sessionToken: string; token: string };
    app.sessionToken = sessionToken;
    expect(await app.request('/device/machineInfo')).toMatchObject({ data: { sn: sablo.model.sn } });
    app.close();

    // The token outlives the connection: a new one gets in with it and needs no button. Ending the
    // sessions leaves the socket open but makes its next call fail with 403.
    const again = await TestApp.connect(`wss://${sablo.address}:28900`);
    expect(await again.parity(owner, token)).toMatchObject({ code: 0 });
    sablo.admission.endSessions();
    expect(await again.request('/device/machineInfo')).toMatchObject({ code: 403 });
    again.close();
    // Later tests log in as this owner with the token from the cloud, so the machine is set up for
    // the owner again.
    sablo.admission.setUp(owner);
  });

  test('runs a job from start to end, and continues it when the app is gone', async () => {
    const app = await connect();
    expect(await app.upload('tmp.xf', program)).toMatchObject({ code: 0 });
    // Without `autoStart` the job is only prepared, and the `start` that follows sets it going.
    // The same action later continues the paused job.
    await app.request('/processing/upload/config', start({ taskId: 'task-1' }));
    await app.request('/processing/state', state('start'));
    await app.request('/processing/state', state('pause'));
    expect(await app.request('/device/runtime-infos')).toMatchObject({
      data: { taskId: 'task-1', curMode: { mode: 'Work', subMode: 'workPause' } },
    });
    await app.request('/processing/state', state('start'));
    app.close();

    const next = await connect();
    expect(await next.request('/processing/progress')).toMatchObject({ data: { taskId: 'task-1' } });
    sablo.job.finish();
    // At the end the mode changes after the report of the work, whereas in the four steps before
    // it changes first.
    await vi.waitFor(() => expect(workOf(next)).toEqual(['WORK_FINISHED', 'MODE_CHANGE']));
    const events = ['WORK_PREPARED', 'WORK_STARTED', 'WORK_PAUSED', 'WORK_STARTED'];
    // The first app left before the end, so it has exactly eight notices: a mode change and an
    // event for each of start-up, start, pause and continuation.
    expect(workOf(app)).toEqual(events.flatMap((event) => ['MODE_CHANGE', event]));
    expect(sablo.program?.motion).toBe('G0X10Y10');
  });

  test.each(['before the start', 'while the program loads', 'while it runs', 'while it frames'])(
    'is idle after a stop %s',
    async (moment) => {
      const app = await connect();
      const isFrame = moment === 'while it frames';
      await app.upload(isFrame ? 'tmpFrame.gcode' : 'tmp.xf', program);
      const order = isFrame ? { gcodeType: 'frame', loopPrint: '1' } : {};
      // With 0 the job stays prepared, which gives the moment before the start. In the other cases
      // it starts as soon as it is loaded.
      const autoStart = moment === 'before the start' ? 0 : 1;
      const started = app.request('/processing/upload/config', start({ ...order, autoStart }));
      // Skipping the wait lets the stop arrive while the program is still loading. The later
      // `await started` then shows that the finished loading does not start the job after all.
      if (moment !== 'while the program loads') await started;
      expect(await app.request('/processing/state', state('stop'))).toMatchObject({ code: 0 });
      await started;
      expect(sablo.job.phase).toBe('idle');
    },
  );

  test('keeps nothing of a file that did not arrive whole', async () => {
    const app = await connect();
    // A whole file comes first, so the 404 below proves that the broken upload leaves not even the
    // earlier file usable.
    await app.upload('tmp.xf', program);
    const data = {
      filetype: 1,
      filename: 'tmp.xf',
      filesize: 100,
      digestdata: '',
      packetsize: 10,
      channel: 3,
    };
    // Announces 100 bytes and then finishes without sending a single packet.
    await app.request('/v1/filetransfer/upload', { method: 'PUT', data });
    await app.request('/v1/filetransfer/finish', { method: 'PUT', data: { channel: 3, code: 1 } });
    expect(await app.request('/processing/upload/config', start({ autoStart: 1 }))).toMatchObject({
      code: 404,
    });
    // One name climbs out of its folder and the other is absolute. Both are refused when the
    // upload is announced, before any content is sent.
    for (const filename of ['../1/tmp.xf', '/etc/passwd']) {
      const outside = { method: 'PUT', data: { ...data, filename } };
      expect(await app.request('/v1/filetransfer/upload', outside)).toMatchObject({ code: 400 });
    }
  });

  test('gets nothing while the cable is out, and goes on afterwards', async () => {
    const app = await connect();
    sablo.setSwitches({ lan: false });
    // The switch takes effect on the network only after some time, so the test waits before it
    // sends anything.
    await sablo.ready;
    const answer = app.request('/user/ping');
    await expect(TestApp.connect(`wss://${sablo.address}:28900`)).rejects.toThrow('ECONNREFUSED');
    // `setTimeout` hands its third argument to `resolve`, so the race yields `silence` if no
    // answer comes within 100 ms.
    const first = await Promise.race([answer, new Promise((resolve) => setTimeout(resolve, 100, 'silence'))]);
    expect(first).toBe('silence');
    expect(phone.neighbours.map(({ ip }) => ip)).not.toContain(sablo.address);
    sablo.setSwitches({ lan: true });
    // This is the answer to the ping sent while the cable was out: the connection survives and the
    // request is delivered late, not lost.
    expect(await answer).toMatchObject({ code: 0 });
  });

  test('works without encryption over USB', async () => {
    sablo.setSwitches({ usb: true });
    await sablo.ready;
    // The machine's address on the cable is known only from what it last pushed to the phone, in
    // the third argument of that call.
    const { ip, port } = phone.push.mock.lastCall![2];
    const app = await TestApp.connect(`ws://${ip}:${port}`);
    // An app that is connected by a cable needs no press of the button.
    expect(await app.parity('somebody new')).toMatchObject({ code: 0 });
    sablo.setSwitches({ usb: false });
    // Pulling the cable is what closes this app's connection, so no separate cleanup is
    // registered.
    await vi.waitFor(() => expect(sablo.connections).toBe(0));
  });
});

describe('switches', () => {
  test('a machine without power ends its job without a report', () => {
    const said = vi.fn();
    oldSablo.on('report', said);
    onTestFinished(() => {
      oldSablo.off('report', said);
      oldSablo.setSwitches({ power: true });
    });
    oldSablo.job.prepare({ kind: 'frame' });
    oldSablo.job.start();
    expect(said).toHaveBeenCalled();
    // Forgets the reports of preparing and starting, so that only those after the loss of power
    // count. Nothing is awaited afterwards: the job has to be idle as soon as `setSwitches`
    // returns.
    said.mockClear();
    oldSablo.setSwitches({ power: false });
    expect([oldSablo.job.phase, said.mock.calls]).toEqual(['idle', []]);
  });

  test('refused commands change nothing, an open lid pauses the job', async () => {
    const app = await connect();
    await app.upload('tmp.xf', program);
    await app.request('/processing/upload/config', start({ autoStart: 1 }));
    // `turn` is declared further down, which works because the tests run only after the whole
    // `describe` body has been executed.
    await turn({ refuses: true });
    expect(await app.request('/processing/state', state('stop'))).toMatchObject({ code: 500 });
    expect(sablo.job.phase).toBe('running');
    expect(await turn({ refuses: false, lidOpen: true })).toMatchObject({ phase: 'paused' });
    // With the lid open the call gets an answer with `LOCK` and not a refusal, and the job remains
    // paused until the lid is closed and the button pressed.
    expect(await app.request('/processing/state', state('start'))).toMatchObject({ data: { info: 'LOCK' } });
    await turn({ lidOpen: false });
    await fetch(`${machines.url}/machines/${sablo.model.sn}/button`, { method: 'POST' });
    expect(sablo.job.phase).toBe('running');
  });

  // Sets switches through the page's HTTP interface and returns the machine's state from the
  // reply, including the `phase` of its job.
  const turn = (switches: object) =>
    fetch(`${machines.url}/machines/${sablo.model.sn}/switches`, {
      method: 'POST',
      body: JSON.stringify(switches),
    }).then((reply) => reply.json());
});

test('the old protocol takes a program over HTTP and reports over its socket', async () => {
  const web = `http://${oldSablo.address}:8080`;
  const call = (path: string, init?: RequestInit) => fetch(web + path, init).then((reply) => reply.json());
  expect(await call('/device/machineInfo')).toMatchObject({ code: 0, data: { deviceCode: 'LR320' } });

  const socket = new WebSocket(`ws://${oldSablo.address}:8081`);
  const types: string[] = [];
  socket.on('message', (bytes: Buffer) => {
    // The JSON starts after the first ten bytes. Messages of ten bytes or fewer carry none, and
    // parsing them would throw.
    if (bytes.length > 10) types.push(JSON.parse(bytes.subarray(10).toString()).type);
  });
  // Reports go only to sockets the machine already knows, so the job must not start before the
  // connection is counted.
  await vi.waitFor(() => expect(oldSablo.connections).toBe(1));
  const order = 'gcodeType=processing&fileType=xf&taskId=task-2&autoStart=1';
  expect(
    await call(`/processing/upload?${order}`, { method: 'POST', body: new Uint8Array(program) }),
  ).toMatchObject({
    code: 0,
  });
  expect(await call('/processing/progress')).toMatchObject({ data: { taskId: 'task-2' } });
  expect(await call('/processing/stop')).toMatchObject({ code: 0 });
  // The spelling is the one the machine sends, so it must not be corrected here alone.
  await vi.waitFor(() => expect(types).toContain('WORK_STOPED'));
  expect(oldSablo.job.phase).toBe('idle');
  socket.close();
});

test('the cloud lists the machines, passes requests on to them, and their reports to the app', async () => {
  const { data: config } = await cloudCall('mqtt-config');
  const client = await connectAsync(config.url, { username: config.user, password: config.password });
  onTestFinished(async () => {
    await client.endAsync();
  });
  const messages: Record<string, unknown>[] = [];
  // The last level of the topic is the id of the device: a topic ending in `/down/user/880100`
  // gives `880100`. The `+` in the subscription covers one such level, hence every device of the
  // user.
  client.on('message', (topic, payload) => {
    messages.push({ device: topic.split('/').at(-1), ...JSON.parse(payload.toString()) });
  });
  await client.subscribeAsync(`${config.topicPrefix}/user/down/${config.user}/+`);
  // Searches all messages collected so far, so it also finds one that arrived before the call.
  const heard = (message: object) =>
    vi.waitFor(() => expect(messages).toContainEqual(expect.objectContaining(message)));

  const { cloudId: device, sn } = sablo.model;
  const envelope = { transactionId: 9, method: 'GET', deviceID: device, path: '/v1/device/machineInfo' };
  const reply = { transactionId: 9, code: 0, data: expect.objectContaining({ sn }) };
  // The same answer is expected twice, once in the HTTP reply and once as an MQTT message, matched
  // by `transactionId`.
  expect(await cloudCall('device-request', { ...envelope, params: {}, data: {} })).toMatchObject({
    data: reply,
  });
  await heard({ device, ...reply });

  sablo.setSwitches({ lidOpen: true });
  await heard({ device, method: 'REPORT', url: '/gap/status' });
  sablo.setSwitches({ lidOpen: false, cloud: false });
  await heard({ device, url: '/v1/cloud/device/online', data: { isOnline: false } });
  const { data: bound } = await cloudCall('bind-devices');
  expect(bound.list.find(({ id }: { id: string }) => id === device)).toMatchObject({ sn, isOnline: false });
  expect(await cloudCall('device-request', { ...envelope, params: {}, data: {} })).not.toMatchObject({
    code: 0,
  });
  sablo.setSwitches({ cloud: true });
});

test('a model such as a press without a LAN, which queues its tasks, brings its own calls, states and switches', async () => {
  const press: SimulatedModel = {
    ...{ name: 'Press', deviceCode: 'CM420', sn: 'CM420SIM0001', cloudId: '880100', firmware: '1.0.0' },
    // Runs for each machine, so every machine gets a queue and switches of its own. Declared
    // outside, they would be shared by all machines of the model.
    createWays(machine) {
      const queue: string[] = [];
      const switches = { hasPaper: true };
      return {
        switches,
        configs: { heat: 180 },
        // A function, so that each request reads the current switches. A fixed object would still
        // say `hasPaper: true` after the switch is turned.
        status: () => ({ queue, ...switches }),
        calls: { new: { 'POST /task': command((_, { data }) => queue.push(data.id)) } },
        topics: { PAPER: '/paper/status' },
        onSwitch: () => machine.notice('PAPER', switches.hasPaper ? 'IN' : 'OUT'),
      };
    },
  };
  const options = { address, dataFolder: folder, times: shortenedTimes };
  // Only the first machine joins the cloud. The second is there to show that a task and a switch
  // of the first leave it untouched.
  const [machine, other] = [new Machine(press, options), new Machine(press, options)];
  const { devices, users } = cloud.state;
  const forward = vi.spyOn(devices, 'forward');
  joinCloud(machine, devices, users[0]!);
  onTestFinished(() => {
    forward.mockRestore();
    devices.unbind(press.cloudId);
  });
  const ask = async (method: string, path: string, data = {}) =>
    (
      await cloudCall('device-request', {
        transactionId: 1,
        method,
        deviceID: press.cloudId,
        path,
        params: {},
        data,
      })
    ).data;

  expect(await ask('POST', '/v1/task', { id: 'a' })).toMatchObject({ code: 0 });
  expect(await ask('GET', '/v1/device/configs')).toMatchObject({ data: { heat: 180, taskId: '' } });
  // `JSON.parse` returns `any`, which lets the type checker accept a switch that only this model
  // has.
  machine.setSwitches(JSON.parse('{"hasPaper":false}'));
  expect(await ask('GET', '/v1/device/runtime-infos')).toMatchObject({
    data: { queue: ['a'], hasPaper: false },
  });
  expect(forward).toHaveBeenCalledWith(press.cloudId, expect.objectContaining({ url: '/paper/status' }));
  expect(runningStatus(other)).toEqual({ queue: [], hasPaper: true });
  expect(machine.isOn('lan')).toBe(false);
});
