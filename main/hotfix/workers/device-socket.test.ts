/*
 * Drives a DeviceSocket with a fake socket and fake timers, and compares what it posts and what it
 * sends. Before each test a socket is created and opened, so the posted list already begins with
 * the reply to createSocket and the open report; tests that don't want these empty the list first.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { DeviceSocket } from './device-socket';

/** A socket that is controlled by the test. */
class TestSocket extends EventTarget {
  /**
   * OPEN and readyState are what isOpen() compares, so heartbeats are sent only after open() has
   * set the state to 1.
   */
  readonly OPEN = 1;
  readyState = 0;
  sent: string[] = [];
  send = (text: string) => this.sent.push(text);
  open() {
    this.readyState = 1;
    this.dispatchEvent(new Event('open'));
  }
  receive(data: unknown) {
    this.dispatchEvent(new MessageEvent('message', { data }));
  }
  close(code: number, reason: string) {
    this.readyState = 3;
    this.dispatchEvent(Object.assign(new Event('close'), { code, reason }));
  }
}

let socket: TestSocket;
let posted: unknown[];
let device: DeviceSocket;
const call = (type: keyof DeviceSocket['operations'], data?: unknown) =>
  device.operations[type]({ type, reqId: 5, data } as never);

beforeEach(async () => {
  // The fake clock must be in place before the device starts its timers.
  vi.useFakeTimers();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  posted = [];
  device = new DeviceSocket({ send: (message) => posted.push(message) }, () => {
    socket = new TestSocket();
    return socket as unknown as WebSocket;
  });
  await call('createSocket', { url: 'ws://device' });
  socket.open();
});

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('the socket reports its opening, its heartbeats, its texts and its end', async () => {
  // Two seconds bring two heartbeats.
  vi.advanceTimersByTime(2000);
  socket.receive('state idle');
  // The ten digits fill the header, so only "ok" is text. The next message is a header alone and
  // gives no report.
  socket.receive(new TextEncoder().encode('0123456789ok').buffer);
  socket.receive(new ArrayBuffer(10));
  await call('closeSocket');
  // No heartbeat may follow the close, however long the wait.
  vi.advanceTimersByTime(20_000);
  expect(posted).toEqual([
    { type: 'createSocket', reqId: 5 },
    { type: 'open', data: true },
    { type: 'heartbeat', data: true },
    { type: 'heartbeat', data: true },
    { type: 'message', data: 'state idle' },
    { type: 'message', data: 'ok' },
    { type: 'close', data: { reason: 'active disconnect', code: 3001 } },
  ]);
  expect(socket.sent).toEqual([socket.sent[0], socket.sent[0]]);
  expect(socket.sent[0]).toMatch(/^([0-9a-f]{2}:){5}[0-9a-f]{2}$/);
});

test('commands wait side by side for the first line that begins like them', async () => {
  posted.length = 0;
  const commands = [
    call('execCmd', { cmd: 'speed', args: 'x', type: 'get' }),
    call('execCmd', { cmd: 'power', type: 'get', timeout: 300 }),
    call('execCmd', { cmd: 'home', type: 'set' }),
    call('request', 'anything'),
  ];
  // All four lines go out before any answer arrives.
  expect(socket.sent).toEqual(['speed x\n', 'power\n', 'home\n', 'anything\n']);
  // The request takes any text, so "noise" answers it, while speed and power go on waiting. The
  // next line becomes "12" for speed, and power ends empty after its 300 ms.
  socket.receive('noise');
  socket.receive('speed: 12 ');
  await vi.advanceTimersByTimeAsync(300);
  await Promise.all(commands);
  const answers = posted.filter((message) => (message as { type?: string }).type !== 'message');
  expect(answers).toHaveLength(4);
  expect(answers).toEqual(
    expect.arrayContaining([
      'noise',
      { type: 'execCmd', reqId: 5, data: '12' },
      { type: 'execCmd', reqId: 5, data: '' },
      { type: 'execCmd', reqId: 5, data: { cmd: 'home', type: 'set' } },
    ]),
  );
});

test('without a socket nothing is sent, and the command ends with its time', async () => {
  socket.close(1006, '');
  posted.length = 0;
  const command = call('execCmd', { cmd: 'speed', type: 'get' });
  // One millisecond before the default limit of 5000 there is no reply yet.
  await vi.advanceTimersByTimeAsync(4999);
  expect(posted).toEqual([]);
  await vi.advanceTimersByTimeAsync(1);
  await command;
  expect(posted).toEqual([{ type: 'execCmd', reqId: 5, data: '' }]);
  expect(socket.sent).toEqual([]);
});
