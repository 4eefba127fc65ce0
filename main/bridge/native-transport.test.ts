import { afterEach, expect, it, vi } from 'vitest';
import { MiddleCenter } from './hub';
import { connectNative } from './native-transport';

afterEach(() => {
  vi.unstubAllGlobals();
});

it('talks to the Android bridge, and to the message handler of iOS', async () => {
  const page = {} as Window;
  Object.assign(page, { parent: page });
  const android = vi.fn();
  const ios = vi.fn();
  const hub = new MiddleCenter();
  vi.stubGlobal('openApi', undefined);
  vi.stubGlobal('webkit', { messageHandlers: { LinkNative: { postMessage: ios } } });
  connectNative(hub, page);

  const answer = hub.request({ service: 'xapp', method: 'exit', params: [] });
  const id = hub.count;
  const text = JSON.stringify({ id, service: 'xapp', method: 'exit', params: [] });
  expect(ios).toHaveBeenCalledWith({ parameters: text });
  globalThis.openApi?.linkNativeCallBack?.({ type: 0, id, code: 0, data: 'bye' } as never);
  await expect(answer).resolves.toBe('bye');

  vi.stubGlobal('LinkNative', { postMessage: android });
  void hub.request({ service: 'xapp', method: 'exit', params: [] });
  expect(android).toHaveBeenCalledWith(text.replace(String(id), String(id + 1)));
});

it('a page that was loaded again does not get the answers to the last page’s calls', () => {
  const ask = () => {
    const page = {} as Window;
    Object.assign(page, { parent: page });
    const hub = new MiddleCenter();
    connectNative(hub, page);
    void hub.request({ service: 'xwasm', method: 'genGCode' });
    return hub;
  };
  vi.stubGlobal('openApi', undefined);
  const [last, next] = [ask(), ask()];
  const answer = (id: number) => globalThis.openApi?.linkNativeCallBack?.({ type: 0, id, code: 0 } as never);
  answer(last.count);
  expect(next.gLinkMapRequest.size).toBe(1);
  answer(next.count);
  expect(next.gLinkMapRequest.size).toBe(0);
});

it('takes answers in a frame only from the windows that can speak for the app', () => {
  let receive: (event: object) => void = () => {};
  const top = {};
  const parent = {};
  const page = { parent, top, addEventListener: (_: string, listener: never) => (receive = listener) };
  const hub = new MiddleCenter();
  connectNative(hub, page as never);

  const onResponse = vi.spyOn(hub, 'onResponse');
  const message = (data: number) => ({ from: 'app', resultData: { type: 'response', data } });
  for (const [at, source] of [{}, null, page, parent, top].entries()) receive({ source, data: message(at) });
  receive({ source: parent, data: { from: 'devtools' } });
  expect(onResponse.mock.calls.flat()).toEqual([2, 3, 4]);
});
