/*
 * Runs a `RequestPipeline` whose owner records each request instead of sending it and replies with
 * whatever the test supplies. One half of the checks looks at the records, to see how entry and
 * call were merged, and the other at what the caller gets back. API tables go through the same
 * path, as their operations end in `request`.
 */
import { expect, test, vi } from 'vitest';
import { createTaggedLogger } from '@/common/log';
import type { ApiEntry } from '@/ext-framework/contract/device-api';
import type { RequestRecord } from './connector-context';
import { RequestPipeline } from './request-pipeline';

/**
 * `sent` holds the finished records, with their ids, in the order of sending. The default reply is
 * a success without data.
 */
function createPipeline(answer: (record: RequestRecord) => unknown = () => ({ code: 0 })) {
  const sent: RequestRecord[] = [];
  const pipeline = new RequestPipeline({
    logger: createTaggedLogger('[test]'),
    buildRequestBaseUrl: (address, port) => (port ? `http://${address}:${port}` : ''),
    sendRequest: async (_entry, record) => {
      sent.push(record);
      return answer(record);
    },
  });
  return { pipeline, sent };
}

test('request ids start again after 60000', () => {
  const { pipeline } = createPipeline();
  // The call at index 59,999 returns 60,000 and leaves the counter at 60,001, which the next call
  // resets to 1.
  const ids = Array.from({ length: 60_001 }, () => pipeline.getRequestIdAndAutoIncrement());
  expect([ids[0], ids[59_999], ids[60_000]]).toEqual([1, 60_000, 1]);
});

test('a call is merged over its entry, later fields win', async () => {
  const { pipeline, sent } = createPipeline();
  const entry = {
    url: '/a',
    type: 'post',
    method: 'PUT',
    params: { a: { x: 1, y: 1 } },
    data: { keep: 1 },
    timeout: 5,
  };
  // URLs are joined, while `params` are merged field by field: `y` becomes 2 and `x` stays. `PUT`
  // beats `post`, because an entry's `method` is spread over its `type`.
  await pipeline.request(entry, { url: '/b', params: { a: { y: 2 } }, timeout: 7 });
  // An array is not a record, so it replaces the whole body and `keep` is gone.
  await pipeline.request(entry, { data: [1, 2] });
  await pipeline.request({ url: '/c' });
  expect(sent).toMatchObject([
    { url: '/a/b', method: 'PUT', params: { a: { x: 1, y: 2 } }, data: { keep: 1 }, timeout: 7, reqId: 1 },
    { url: '/a', data: [1, 2], reqId: 2 },
    { url: '/c', method: 'get', reqId: 3 },
  ]);
  // Entries are reused for many calls, so a merge must not write into them.
  expect(entry.params).toEqual({ a: { x: 1, y: 1 } });
});

const double = (value: number) => value * 2;

// A null becomes undefined, so the default parameter of `transformResult` applies. A text is
// returned before any transform, or `double` would make it NaN.
test.each<[string, unknown, Partial<ApiEntry>, unknown]>([
  ['a success without data', { code: 0 }, {}, {}],
  ['the data of a success', { code: 0, data: 4 }, { transformResult: double }, 8],
  ['nothing, where the device says null', { code: 0, data: null }, { transformResult: (at = 7) => at }, 7],
  ['a record without code', { a: 1 }, {}, { a: 1 }],
  ['a text', 'ok', { transformResult: double }, 'ok'],
])('resolves with %s', async (_, reply, entry, expected) => {
  const { pipeline } = createPipeline(() => reply);
  await expect(pipeline.request(entry)).resolves.toEqual(expected);
});

// Without a `code`, a `result` of "error" marks the refusal. The caller gets the very same object
// and can read the device's code from it.
test.each([{ code: 5, message: 'busy' }, { result: 'error' }])('fails with the refusal %o', async (reply) => {
  const { pipeline } = createPipeline(() => reply);
  await expect(pipeline.request({ url: '/x' })).rejects.toBe(reply);
  await expect(pipeline.request({ url: '/x', isOptional: true })).resolves.toEqual({});
});

test('an API table becomes operations', async () => {
  // Each reply names its own URL, which shows whose result reaches the next request.
  const { pipeline, sent } = createPipeline(({ url }) => ({ code: 0, data: { from: url } }));
  const apis = pipeline.apiParserNext(
    [
      { name: 'status', url: '/status', port: 8080, transformResult: (data) => data.from },
      {
        name: 'both',
        does: 'make',
        list: [{ url: '/one' }, { url: '/two' }],
        requireSequentialExecution: true,
        useLastResult: true,
        transformResult: (results) => results.length,
      },
    ],
    '10.0.0.1',
  );
  // `info` only describes the request. The owner here has no `ip`, so the address given to the
  // parser is used.
  await expect(apis.status!({ method: 'info' })).resolves.toEqual({
    url: '/status',
    baseUrl: 'http://10.0.0.1:8080',
  });
  expect(sent).toHaveLength(0);
  await expect(apis.status!()).resolves.toBe('/status');
  // The first result, `{ from: '/one' }`, is merged into the arguments of the second request, so
  // `from` appears at the top level of its record. `does` is handed down from the table entry to
  // both.
  await expect(apis.both!({ params: { a: 1 } })).resolves.toBe(2);
  expect(sent).toMatchObject([
    { url: '/status', baseURL: 'http://10.0.0.1:8080' },
    { url: '/one', params: { a: 1 }, does: 'make' },
    { url: '/two', params: { a: 1 }, from: '/one', does: 'make' },
  ]);
});

test('neither credentials nor whole files reach the log', async () => {
  const log = vi.spyOn(console, 'log');
  const { pipeline } = createPipeline(() => ({ code: 0, data: { sessionToken: 'secret-1' } }));
  await pipeline.request({ url: '/user/parity', data: { userKey: 'secret-2', token: 'secret-3' } });
  await pipeline.request({ url: '/file' }, { data: new Uint8Array(5000) });
  const lines = JSON.stringify(log.mock.calls);
  // Restored before the checks, so that a failing one does not leave the console spied on.
  log.mockRestore();
  expect(lines).not.toContain('secret');
  // Also proves that something was logged, as the check above would pass on an empty log.
  expect(lines).toContain('<5000 bytes>');
});
