/*
 * Tests the simulated phone from outside, through its web port and its socket, and looks at the
 * disk for the effects. Most tests share one phone and one page, whose files, notices and events
 * pile up from test to test, so new tests need paths and task ids of their own. Calls on the page
 * are matched to answers by id, while events are collected in a list that the transfer tests poll.
 */
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { strToU8, zipSync } from 'fflate';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { startPhone } from '@/tests/harness/phone';
import { callPage } from './call';

// The relay warns about failed calls, and several tests provoke such failures on purpose.
vi.spyOn(console, 'warn').mockImplementation(() => {});

const phone = await startPhone();
const web = `http://${phone.address}:12332`;
const onDisk = (path: string) => `${phone.files.root}/${path}`;

/** A page as the phone sees it: one socket, calls by id, events as they come. */
async function openPage(address = phone.address) {
  const socket = new WebSocket(`ws://${address}:9527`);
  // Holds the resolver of each call under its id, so answers may come back in any order.
  const answers = new Map<number, (answer: { code: number; data?: unknown; message?: string }) => void>();
  const events: { eventName: string; data: unknown }[] = [];
  let count = 0;
  socket.on('message', (text) => {
    const { type, data } = JSON.parse(String(text));
    // What is not a response counts as an event, kept in order of arrival.
    if (type === 'response') answers.get(data.id)?.(data);
    else events.push(data);
  });
  // This rejects if the socket fails before it opens, so a refused connection doesn't leave the
  // test hanging.
  await once(socket, 'open');
  const call = async (service: string, method: string, ...params: unknown[]) => {
    const id = ++count;
    socket.send(JSON.stringify({ id, service, method, params }));
    // The resolver is stored in the same turn as the send, before an answer can be read from the
    // socket.
    const answer = await new Promise<{ code: number; data?: unknown; message?: string }>((resolve) =>
      answers.set(id, resolve),
    );
    // A failure on the phone becomes a rejection with the phone's message, which the tests match
    // with `toThrow`.
    if (answer.code !== 0) throw new Error(answer.message);
    return answer.data;
  };
  return { socket, call, events };
}

let page: Awaited<ReturnType<typeof openPage>>;
beforeAll(async () => {
  page = await openPage();
});
afterAll(() => {
  page.socket.close();
  vi.restoreAllMocks();
});

const save = (query: Record<string, string>, body: string) =>
  fetch(`${web}/savefile?${new URLSearchParams(query)}`, { method: 'POST', body }).then((it) => it.json());
/**
 * The path goes into the address as it stands, so a caller encodes it where needed and can also
 * send escapes of its own, such as `%2e%2e`.
 */
const read = (path: string) => fetch(`${web}/readFile?filePath=${path}`, { method: 'POST' });

describe('files', () => {
  // Left is the path as a page sends it, right the file below the phone's root. A relative path
  // gets `AppData` in front, a leading `localhost` is dropped, and steps upwards end at the root:
  // `/AppData/../../../escaped.txt` becomes `escaped.txt`.
  test.each([
    ['/AppData/a/full.txt', 'AppData/a/full.txt'],
    ['AppData/a/no-slash.txt', 'AppData/a/no-slash.txt'],
    ['a/relative.txt', 'AppData/a/relative.txt'],
    ['localhost/AppData/served.txt', 'AppData/served.txt'],
    ['/AppData/ü 100% #1&2+3.txt', 'AppData/ü 100% #1&2+3.txt'],
    ['/AppData/../../../escaped.txt', 'escaped.txt'],
    ['../../../../escaped.txt', 'escaped.txt'],
    ['/etc/passwd', 'etc/passwd'],
  ])('%s is stored below the data folder', async (path, file) => {
    const saved = await save({ type: 'fullpath', path, isAppend: 'false' }, 'one');
    expect(saved).toEqual({ result: true, filePath: `/${file}` });
    // The first save starts the file anew and this one adds to it. All three ways of naming the
    // file, by save, web read and socket call, must then agree on the place.
    await save({ type: 'fullpath', path, isAppend: 'true' }, ',two');
    expect(readFileSync(onDisk(file), 'utf8')).toBe('one,two');
    expect(await (await read(encodeURIComponent(path))).text()).toBe('one,two');
    expect(await page.call('xfile', 'read2String', path)).toBe('one,two');
  });

  test("files that can't be read or written are reported", async () => {
    expect((await read('/AppData/missing')).status).toBe(404);
    // The escaped dots lead to `etc/hostname` below the phone's root, where no test writes a file.
    // An answer other than 404 could mean that the host's own file was reached.
    expect((await read('/AppData/%2e%2e/%2e%2e/%2e%2e/%2e%2e/etc/hostname')).status).toBe(404);
    // The target is the data folder itself, and a folder can't be written as a file.
    expect(await save({ type: 'fullpath', path: '/AppData' }, 'x')).toMatchObject({ result: false });
    await expect(page.call('xfile', 'read2String', '/AppData/missing')).rejects.toThrow('ENOENT');
  });

  test('a temporary folder is found by the name under which it was written', async () => {
    const { filePath } = await save({ type: 'temporary', path: '/pictures/1' }, 'x');
    expect(existsSync(onDisk(filePath))).toBe(true);
    // The folder is named as in the save, with the same type, while `filePath` is the place where
    // the phone really put the file. Both calls have to map the name alike.
    await page.call('xfile', 'deleteDictory', 'temporary', '/pictures/');
    expect(existsSync(onDisk(filePath))).toBe(false);
  });

  test("a day's log grows until its cap", async () => {
    const query = { type: 'writeLog', path: 'dm_log/day.log', maxSize: '4', reWrite: 'false' };
    // The saves run one after the other, as their order decides the result: `a` and `b` with their
    // line breaks fill the 4 bytes, and `c` moves them to the `.old` file and starts a new log.
    for (const line of ['a\n', 'b\n', 'c\n']) await save(query, line);
    expect(readFileSync(onDisk('AppData/dm_log/day.log'), 'utf8')).toBe('c\n');
    expect(readFileSync(onDisk('AppData/dm_log/day.log.old'), 'utf8')).toBe('a\nb\n');
  });

  test('archives keep names and contents', async () => {
    await phone.files.write('job/gcode.txt', 'G0 X1');
    await phone.files.write('job/sub/border.txt', 'G0 Y1');
    // A listed file is stored under its bare name and a listed folder under its own name, so the
    // leading `job/` is missing in the listing below.
    await page.call(
      'xfile',
      'createTarFile',
      ['/AppData/job/gcode.txt', '/AppData/job/sub'],
      '/AppData/job.tar',
    );
    // The system's own gzip and tar check the archive, so an error shared by the phone's packing
    // and unpacking can't hide. Both programs must be installed on the computer that runs the
    // tests.
    execFileSync('gzip', ['-k', onDisk('AppData/job.tar')]);
    expect(String(execFileSync('tar', ['-tzf', onDisk('AppData/job.tar.gz')]))).toBe(
      'gcode.txt\nsub/border.txt\n',
    );
    await page.call('xfile', 'unzipGzToDir', 'job.tar.gz', 'from-tar');
    expect(await page.call('xfile', 'read2String', 'from-tar/sub/border.txt')).toBe('G0 Y1');

    await page.call('xfile', 'createZipFile', 'job', 'job.zip');
    await page.call('xfile', 'unzipFile', 'job.zip', 'from-zip');
    expect(await page.call('xfile', 'read2String', 'from-zip/sub/border.txt')).toBe('G0 Y1');

    // The entry climbs further than the target folder is deep. It has to end at the phone's root,
    // not above it.
    await phone.files.write('bad.zip', zipSync({ '../../../../outside.txt': strToU8('x') }));
    await page.call('xfile', 'unzipFile', 'bad.zip', 'from-zip');
    expect(existsSync(onDisk('outside.txt'))).toBe(true);
  });
});

describe('transfers', () => {
  // Three kinds of machine: `/broken` promises 1000 bytes, sends 4 and cuts the connection,
  // `/silent` sends 4 and then nothing more, and any other address echoes the request.
  const server = createServer(async (request, response) => {
    if (request.url === '/broken') {
      response.writeHead(200, { 'Content-Length': 1000 }).write('half');
      setTimeout(() => response.destroy(), 20);
    } else if (request.url === '/silent') {
      response.writeHead(200, { 'Content-Length': 1000 }).write('half');
    } else {
      const body = (await request.toArray()).join('');
      response.end(JSON.stringify({ method: request.method, url: request.url, body }));
    }
  });
  let origin = '';
  beforeAll(async () => {
    // Port 0 lets the system choose a free one, which is known only once the server listens.
    server.listen(0, phone.address);
    await once(server, 'listening');
    origin = `http://${phone.address}:${(server.address() as AddressInfo).port}`;
  });
  afterAll(() => {
    // `close` alone waits for running answers, and the one of `/silent` never ends by itself.
    server.closeAllConnections();
    server.close();
  });

  // Waits for the last event of a task whose code isn't 0, as 0 means that it still runs. The
  // throw makes `waitFor` try again until its time limit.
  const end = (taskId: string) =>
    vi.waitFor(() => {
      const events = page.events.map(({ data }) => data as { taskId: string; code: number });
      const last = events.findLast((event) => event.taskId === taskId && event.code !== 0);
      if (!last) throw new Error('still running');
      return last;
    });

  test('a download ends with its path, and a broken one leaves the old file alone', async () => {
    expect(await page.call('xfile', 'downloadFile', `${origin}/pack`, '/AppData/pack', '1')).toBe(true);
    expect(await end('1')).toEqual({ taskId: '1', code: 1, path: '/AppData/pack' });
    const content = readFileSync(onDisk('AppData/pack'), 'utf8');

    // The same target is used again, so that the content of the first download shows whether a
    // failed one touched it. The task ids differ because the events of earlier downloads stay in
    // the list.
    await page.call('xfile', 'downloadFile', `${origin}/broken`, '/AppData/pack', '2');
    expect((await end('2')).code).toBeLessThan(0);
    await page.call('xfile', 'downloadFile', `${origin}/silent`, '/AppData/pack', '3');
    await page.call('xfile', 'cancelDownloadFile', '3');
    expect(await end('3')).toEqual({ taskId: '3', code: -3 });
    expect(readFileSync(onDisk('AppData/pack'), 'utf8')).toBe(content);
    // A partial file must not stay behind after a failure or a cancelled download.
    expect(existsSync(onDisk('AppData/pack.part'))).toBe(false);
  });

  test("a program is sent between head and tail, and the machine's answer comes last", async () => {
    await phone.files.write('gcode.txt', 'G1\n');
    await page.call(
      'xfile',
      'uploadGcode',
      `${origin}/cnc`,
      'M3\n',
      'M5\n',
      'gcode.txt',
      false,
      'text/plain',
    );
    const answer = await vi.waitFor(() => {
      const last = page.events.findLast(({ eventName }) => eventName === 'uploadGcode')?.data;
      // Events whose data isn't a string are passed over: the echoed answer of the machine arrives
      // as text.
      if (typeof last !== 'string') throw new Error('still running');
      return JSON.parse(last);
    });
    expect(answer).toEqual({ method: 'POST', url: '/cnc', body: 'M3\nG1\nM5\n' });
  });

  test('the proxy forwards to this computer only', async () => {
    const proxy = (target: string) =>
      fetch(`${web}/native_proxy?a=1&req_time_out=500&req_target_url=${encodeURIComponent(target)}`);
    // The page's `a=1` is added behind the target's own `b=2`, and the two `req_` parameters are
    // left out.
    expect(await (await proxy(`${origin}/x?b=2`)).json()).toMatchObject({ url: '/x?b=2&a=1' });
    // The phone refuses this host before it sends anything, so the test needs no network.
    expect((await proxy('http://example.com/')).status).toBe(403);
  });
});

test('a restarted phone remembers, and an unknown call fails at once', async () => {
  const first = await startPhone();
  const before = await openPage(first.address);
  await before.call('xsecureStorage', 'setItem', 'token', 'abc');
  await before.call('process_task', 'save', { id: 'a', currentStatus: 'idle' });
  // A second save under the same id is merged: the task keeps its status and gains the order id.
  await before.call('process_task', 'save', { id: 'a', orderId: 7 });
  await first.close();

  // The same options bring the phone back at the same address with the data of the first run.
  await startPhone(first.options);
  const after = await openPage(first.address);
  expect(await after.call('xsecureStorage', 'getItem', 'token')).toBe('abc');
  // The order id was saved as a number and is looked up as text, so both forms have to match.
  expect(await after.call('process_task', 'getByOrderId', '7')).toEqual([
    { id: 'a', currentStatus: 'idle', orderId: 7 },
  ]);
  await expect(after.call('xfile', 'noSuchMethod')).rejects.toThrow('does not have it');
  after.socket.close();
});

test.each([
  ['deviceAuthState', { ip: '10.0.0.1', state: 'busy' }, 'The machine is busy'],
  ['mdSafetyAlert', { kind: 'emergencyStop' }, 'Emergency stop'],
  ['mdStartError', { code: 'LR_MD_DOOR_OPEN' }, 'The door of the room is open'],
])('its screen shows the last %s', async (name, payload, title) => {
  // The notice is put straight into the phone's list, without a page that sends it. Each row adds
  // one more, and the prompt has to follow the latest.
  phone.notices.push({ service: 'kwsExtService', method: 'bridgeNotify', value: { name, payload }, time: 1 });
  expect(await (await fetch(`${web}/prompt`)).json()).toMatchObject({ title, sign: '!' });
});

describe('remote calls', () => {
  const call = () => callPage('pm/state', { a: 1 }, { address: phone.address });

  test('reach the open page and come back', async () => {
    // This has to run before any page registers, as it expects the list of executors to be empty.
    await expect(call()).rejects.toThrow('no page is open');
    const executor = new WebSocket(`ws://${phone.address}:9527`);
    await once(executor, 'open');
    executor.send(JSON.stringify({ client: 'executor_1', type: 'executor_register' }));
    executor.on('message', (text) => {
      const { type, requestId, url, payload } = JSON.parse(String(text));
      // Dropping the connection before the answer is what makes the waiting call fail below.
      if (payload.a === 2) executor.terminate();
      const response = JSON.stringify({ code: 'SUCCESS', data: { type, url, payload } });
      executor.send(JSON.stringify({ type: 'rpcResult', requestId, response }));
    });
    // Registration isn't confirmed, so the call is repeated until the phone knows the page.
    // Earlier tries may be rejected because no page is open.
    await vi.waitFor(async () =>
      expect(await call()).toEqual({
        code: 'SUCCESS',
        data: { type: 'rpc', url: 'pm/state', payload: { a: 1 } },
      }),
    );
    const lost = callPage('pm/state', { a: 2 }, { address: phone.address });
    await expect(lost).rejects.toThrow('the page was closed');
  });
});

test("pages of other sites don't reach the phone", async () => {
  const foreign = { headers: { Origin: 'https://example.com' } };
  expect((await fetch(`${web}/readFile?filePath=/AppData/gcode.txt`, foreign)).status).toBe(403);
  const socket = new WebSocket(`ws://${phone.address}:9527`, foreign);
  // A refused handshake raises an error event on the client, which `once` turns into a rejection.
  await expect(once(socket, 'open')).rejects.toThrow('401');
});
