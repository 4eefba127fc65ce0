import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { type BridgeRequest, DMService, dispatchNativeMessage, MiddleCenter } from './hub';

let hub: MiddleCenter;
let sent: BridgeRequest[];

beforeEach(() => {
  vi.useFakeTimers();
  hub = new MiddleCenter();
  sent = [];
  hub.delegate = { request: (request) => sent.push(request) };
});

afterEach(() => {
  vi.useRealTimers();
});

it('matches answers to calls, whatever their order and envelope', async () => {
  const client = new DMService('xfile', hub);
  const [first, second, failed] = [client.request('a', ['x']), client.request('b'), client.request('c')];
  expect(sent).toEqual([
    { id: 1, service: 'xfile', method: 'a', params: ['x'] },
    { id: 2, service: 'xfile', method: 'b', params: {} },
    { id: 3, service: 'xfile', method: 'c', params: {} },
  ]);

  dispatchNativeMessage({ type: 'response', data: { id: 3, code: '0', message: 'no such file' } }, hub);
  dispatchNativeMessage(JSON.stringify({ type: 0, id: 2, code: 0, data: 'two' }), hub);
  dispatchNativeMessage({ type: 'response', data: JSON.stringify({ id: 1, code: 0, data: 'one' }) }, hub);
  await expect(Promise.all([first, second])).resolves.toEqual(['one', 'two']);
  await expect(failed).rejects.toBe('no such file');
});

it('ends a call at its own time-out and ignores the late answer', async () => {
  const outcome = vi.fn();
  const track = (name: string, timeout?: number) =>
    hub.request({ service: 's', method: 'm', timeout }).then(
      (data) => outcome(name, data),
      (message) => outcome(name, message),
    );
  void track('at once', 0);
  void track('later', 5000);
  void track('never');
  await vi.advanceTimersByTimeAsync(0);
  expect(outcome.mock.calls).toEqual([['at once', '原生处理超时']]);
  hub.onResponse({ id: 1, code: 0, data: 'late' });
  hub.onResponse({ id: 2, code: 0, data: 'in time' });
  await vi.advanceTimersByTimeAsync(86_400_000);
  expect(outcome.mock.calls.slice(1)).toEqual([['later', 'in time']]);
  expect(hub.gLinkMapRequest.size).toBe(1);
});

it('gives events to the latest client of their service', () => {
  const heard: string[] = [];
  const listen = (name: string) => {
    new DMService('xping', hub).processEvent = ({ data }) => heard.push(`${name}: ${data}`);
  };
  listen('old');
  listen('new');
  const push = (service: string) =>
    dispatchNativeMessage({ type: 1, data: { service, eventName: 'e', data: 1 } }, hub);
  push('xping');
  push('unknown');
  expect(heard).toEqual(['new: 1']);

  new DMService('xlog', hub);
  expect(() => push('xlog')).toThrow('Method not implemented.');
});
