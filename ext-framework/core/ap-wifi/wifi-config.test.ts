/*
 * Checks which request each model gets for the user's network, and how the answer becomes true or
 * false. Each case goes through handOver, which stubs fetch, makes one call and returns both the
 * result and the request.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { WifiConfig } from './wifi-config';

afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

async function handOver(extId: string, answer: string | Error) {
  const send = vi.fn(async (_url: string, _request: RequestInit) => {
    if (answer instanceof Error) throw answer;
    return new Response(answer);
  });
  vi.stubGlobal('fetch', send);
  const isTaken = await new WifiConfig().setWifiInfoByExtId('My Home', 'se"cret', extId);
  const [url, { method, body }] = send.mock.calls[0]!;
  return { isTaken, request: `${method} ${url} ${body}` };
}

const ok = '{"result":"ok"}';
const json = '{"username":"My Home","passwd":"se\\"cret"}';

test.each([
  ['Brisel', `/net/setWifi ${json}`],
  ['FennowMax', `/net/set_wifi ${json}`],
  ['LR350', `/net/set_wifi ${json}`],
  ['Fennow', '/net?action=connsta "My Home" "se"cret"'],
  ['LR360', '/net?action=connsta My Home se"cret'],
])('%s takes the network its own way', async (extId, request) => {
  expect(await handOver(extId, ok)).toEqual({
    isTaken: true,
    request: `POST http://192.168.40.1:8080${request}`,
  });
});

// LR360 needs an explicit ok in JSON, while LR350 also accepts an answer without a result, such as
// {}. A page or a failed request counts as refused there, but not for Fennow.
test.each([
  ['LR360', 'ok', false],
  ['LR360', '{"result":"fail"}', false],
  ['LR350', '{"result":"fail"}', false],
  ['LR350', '{}', true],
  ['LR350', '<html>Sign in to the Wi-Fi</html>', false],
  ['LR350', new TypeError('Failed to fetch'), false],
  ['Fennow', new TypeError('Failed to fetch'), true],
])('%s with the answer %s has taken the network: %s', async (extId, answer, isTaken) => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  expect((await handOver(extId, answer)).isTaken).toBe(isTaken);
  // An error object could bring the request and its password into the log, so just strings may get
  // there.
  expect(log.mock.calls.flat().every((value) => typeof value === 'string')).toBe(true);
  expect(String(log.mock.calls)).not.toContain('se"cret');
});
