import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { bootEntry } from './boot';
import { middleCenter } from './hub';

class FakeSocket {
  readonly OPEN = 1;
  readyState = 0;
  readonly sent: Record<string, unknown>[] = [];
  onopen?: () => void;
  onclose?: (event: object) => void;
  onmessage?: (event: { data: string }) => void;

  constructor(readonly address: string) {}

  send(text: string): void {
    this.sent.push(JSON.parse(text));
  }

  open(): void {
    this.readyState = 1;
    this.onopen?.();
  }

  close(): void {
    this.readyState = 3;
    this.onclose?.({ code: 1006, reason: '' });
  }

  receive(message: unknown): void {
    this.onmessage?.({ data: typeof message === 'string' ? message : JSON.stringify(message) });
  }
}

let sockets: FakeSocket[];
const loadMainModule = vi.fn(async () => {});
const reload = vi.fn();

/** Starts a page outside of the app. Its first socket connects to the relay, the second to the executor. */
function boot(getAPPHomePath = async () => '/data/app/'): [relay: FakeSocket, executor: FakeSocket] {
  bootEntry({
    loadMainModule,
    getAPPHomePath,
    reload,
    isNative: false,
    phoneHost: '127.0.11.1',
    openSocket(address) {
      const socket = new FakeSocket(address);
      sockets.push(socket);
      return socket as unknown as WebSocket;
    },
  });
  return sockets as never;
}

beforeEach(() => {
  vi.useFakeTimers();
  sockets = [];
  vi.clearAllMocks();
  vi.stubGlobal('serverIp', undefined);
  vi.stubGlobal('appDataPath', undefined);
  vi.stubGlobal('__orvelBridgeDispatch', undefined);
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  middleCenter.delegate = undefined;
});

it('loads the main module once the phone has told the app home path', async () => {
  const [relay] = boot();
  expect([relay.address, globalThis.serverIp]).toEqual(['ws://127.0.11.1:9527', '127.0.11.1']);
  void middleCenter.request({ service: 's', method: 'too early' });
  relay.open();
  await vi.advanceTimersByTimeAsync(0);
  expect(globalThis.appDataPath).toBe('/data/app');
  expect(loadMainModule).toHaveBeenCalledOnce();

  void middleCenter.request({ service: 's', method: 'm' });
  const client = expect.stringMatching(/^pad_/);
  expect(relay.sent).toMatchObject([{ service: 's', method: 'm', url: 'ws://127.0.11.1:9527', client }]);
});

it('starts the page anew when the phone comes back', async () => {
  const [relay] = boot();
  relay.open();
  relay.close();
  await vi.advanceTimersByTimeAsync(4999);
  expect(sockets).toHaveLength(2);
  await vi.advanceTimersByTimeAsync(1);
  sockets[2]!.open();
  expect(reload).toHaveBeenCalledOnce();
  expect(loadMainModule).toHaveBeenCalledOnce();
});

it('stays empty until the phone knows its home path', async () => {
  const ask = vi.fn<() => Promise<string>>().mockRejectedValueOnce('原生处理超时').mockResolvedValueOnce('');
  const [relay] = boot(ask.mockResolvedValue('/data/app'));
  relay.open();
  await vi.advanceTimersByTimeAsync(0);
  expect(loadMainModule).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(3000);
  expect(loadMainModule).toHaveBeenCalledOnce();
  expect(globalThis.appDataPath).toBe('/data/app');
});

it('loads the main module once more when a file of it was lost', async () => {
  loadMainModule.mockRejectedValueOnce(new TypeError('Failed to fetch'));
  const [relay] = boot();
  relay.open();
  await vi.advanceTimersByTimeAsync(1000);
  expect(loadMainModule).toHaveBeenCalledTimes(2);
});

it('registers as executor at every open', async () => {
  const [, executor] = boot();
  executor.open();
  executor.close();
  await vi.advanceTimersByTimeAsync(5000);
  sockets[2]!.open();
  expect(sockets[2]!.sent).toEqual(executor.sent);
  expect(executor.sent).toEqual([{ type: 'executor_register', client: expect.stringMatching(/^executor_/) }]);
});

it('answers every remote call once', async () => {
  const [, executor] = boot();
  executor.open();
  executor.sent.length = 0;
  const call = async (url: string, requestId: unknown = url) => {
    executor.receive({ type: 'rpc', requestId, url, payload: { n: 1 } });
    await vi.advanceTimersByTimeAsync(0);
  };
  await call('before the start');

  const dispatch = vi.fn(async (url: string) => {
    if (url === 'failure') throw 'no';
    return url === 'text' ? '{"code":"SUCCESS"}' : {};
  });
  vi.stubGlobal('__orvelBridgeDispatch', dispatch);
  for (const url of ['text', 'record', 'failure']) await call(url);
  await call('text', 7);
  executor.receive('not json');
  expect(dispatch).toHaveBeenCalledWith('text', { n: 1 });
  expect(executor.sent).toEqual([
    {
      type: 'rpcResult',
      requestId: 'before the start',
      fatal: 'window.__orvelBridgeDispatch 未定义；确认 initBridgeRpc() 已执行',
    },
    { type: 'rpcResult', requestId: 'text', response: '{"code":"SUCCESS"}' },
    { type: 'rpcResult', requestId: 'record', fatal: 'dispatcher 返回非 string: object' },
    { type: 'rpcResult', requestId: 'failure', fatal: 'no' },
  ]);
});
