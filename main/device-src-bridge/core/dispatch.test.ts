/*
 * Checks the way of a call through the dispatcher: the payload is held against the request schema,
 * the handler runs, and its result or whatever it throws becomes a JSON envelope. Each test loads
 * the bridge anew, registers its own handlers with `define` and reads the envelope through `call`.
 * Console output goes to the shared mock `logged`, so that tests can also check what is written to
 * the log. Only tests that run `initBridgeRpc` have the demonstration endpoints and the global
 * dispatcher.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import * as z from 'zod';

type Registry = typeof import('./registry');

let call: (url: string, payload?: unknown) => Promise<unknown>;
let registry: Registry;
let initBridgeRpc: () => void;
const logged = vi.fn();

beforeEach(async () => {
  vi.resetModules();
  const bridge = await import('./bridge-rpc');
  registry = await import('./registry');
  initBridgeRpc = bridge.initBridgeRpc;
  // The dispatcher resolves to JSON text even on failure. A rejection or a broken text would make
  // the test itself fail here.
  call = async (url, payload) => JSON.parse(await bridge.dispatch(url, payload));
  logged.mockClear();
  for (const level of ['log', 'warn', 'error'] as const) {
    // Joins the arguments to one line, so a test can search the text without knowing how it was
    // split.
    vi.spyOn(console, level).mockImplementation((...args) => logged(level, args.join(' ')));
  }
  return () => {
    vi.restoreAllMocks();
    // The global outlives a module reset, so it has to be cleared by hand.
    globalThis.__orvelBridgeDispatch = undefined;
  };
});

/**
 * The response schema accepts anything, so that only the request check and the handler decide the
 * outcome.
 */
function define(url: string, request: z.ZodType, handler: (payload: unknown) => unknown) {
  registry.defineEndpoint({
    url,
    description: '',
    request,
    response: z.any(),
    handler: async (payload) => registry.answer(await handler(payload)),
  });
}

test('the demonstration family shows each kind of envelope', async () => {
  initBridgeRpc();
  const toast = (text: string, type: string) => [{ type: 'toast', data: { text, type } }];
  const dispatch = globalThis.__orvelBridgeDispatch!;
  // Compares the raw text, which also fixes the order of the keys and shows that `handlers` is
  // part of the envelope only when there are some.
  expect(await dispatch('_demo/successWithHandlers')).toBe(
    '{"code":"SUCCESS","msg":"","data":{"ok":true},"handlers":[{"type":"toast","data":{"text":"demo success","type":"success"}}]}',
  );
  expect(await call('_demo/echo', [1, null])).toEqual({
    code: 'SUCCESS',
    msg: '',
    data: { echo: [1, null], receivedAt: expect.any(Number) },
  });
  expect(await call('_demo/errorBusiness')).toEqual({
    code: '_DEMO_BUSINESS_ERROR',
    msg: 'demo business error',
    data: null,
    handlers: toast('demo business error', 'warning'),
  });
  expect(await call('_demo/errorUncaught')).toEqual({
    code: 'HANDLER_EXCEPTION',
    msg: 'demo uncaught exception',
    data: null,
  });
  // A lookup in a plain object would find its prototype under this name instead of no handler.
  expect(await call('__proto__')).toEqual({
    code: 'ROUTE_NOT_FOUND',
    msg: 'no handler for url: __proto__',
    data: null,
  });
});

test('a second start keeps the dispatcher and its endpoints', async () => {
  initBridgeRpc();
  const first = globalThis.__orvelBridgeDispatch;
  // The echo endpoint is registered first, so it is the one that the error names.
  expect(initBridgeRpc).toThrow('[BridgeRpc] duplicate handler registration for url: _demo/echo');
  expect(globalThis.__orvelBridgeDispatch).toBe(first);
});

test.each<[string, unknown, boolean]>([
  ['nothing', undefined, true],
  ['an empty object', {}, true],
  ['null', null, false],
  ['a list', [], false],
  ['an object with members', { a: 1 }, false],
])('an endpoint that takes nothing is given %s', async (_, payload, accepted) => {
  // Answers true only if it got undefined, so the row with the empty object also shows that {} is
  // turned into nothing before the handler runs.
  define('none', z.void(), (received) => received === undefined);
  expect(await call('none', payload)).toMatchObject(
    accepted ? { code: 'SUCCESS', data: true } : { code: 'INVALID_PAYLOAD', data: null },
  );
});

test('a payload that does not fit is answered with its issues and never reaches the handler', async () => {
  const handler = vi.fn();
  define('pm/startTask', z.object({ id: z.string(), steps: z.array(z.number()) }), handler);
  const one = { path: ['id'], code: 'invalid_type', message: expect.any(String), expected: 'string' };
  const two = { path: ['steps', 1], code: 'invalid_type', message: expect.any(String), expected: 'number' };

  expect(await call('pm/startTask', { id: 5, steps: [1, 'x'] })).toEqual({
    code: 'INVALID_PAYLOAD',
    msg: 'invalid request payload for pm/startTask (2 issues)',
    data: null,
    details: { issues: [one, two] },
  });
  // An empty list of steps is valid, so only the missing id is counted and the message uses the
  // singular.
  expect(await call('pm/startTask', { steps: [] })).toMatchObject({
    msg: 'invalid request payload for pm/startTask (1 issue)',
  });
  // Covers a JSON text that is cut off, values of other types, and a list of 20,000 wrong entries.
  for (const garbled of ['{"id":', 0, true, null, undefined, [[]], new Array(20_000).fill('x')]) {
    expect(await call('pm/startTask', garbled)).toMatchObject({ code: 'INVALID_PAYLOAD' });
  }
  // The same mock served all the calls above, so this holds for each of them.
  expect(handler).not.toHaveBeenCalled();
});

test('the handler gets only what the schema lets through', async () => {
  const handler = vi.fn();
  define('set', z.object({ level: z.number().default(3) }), handler);
  // JSON.parse creates a real member called __proto__, whereas an object literal would set the
  // prototype.
  const hostile = JSON.parse('{"__proto__":{"isAdmin":true},"constructor":{"prototype":{}},"more":1}');
  expect(await call('set', hostile)).toMatchObject({ code: 'SUCCESS' });
  const received = handler.mock.calls[0]![0];
  // The unknown members are gone, and `level` is there only because the schema fills in its
  // default.
  expect(Object.keys(received)).toEqual(['level']);
  expect(received.isAdmin).toBeUndefined();
});

// The ring refers to itself, and the list is nested 100,000 levels deep. Both get past the handler
// and fail only when the envelope is written, which must still end in an envelope.
test('an answer that no JSON can hold is a failure, not a rejection', async () => {
  const ring: Record<string, unknown> = {};
  ring.self = ring;
  define('ring', z.any(), () => ring);
  define('deep', z.any(), (payload) => payload);
  let deep: unknown = [];
  for (let i = 0; i < 100_000; i++) deep = [deep];
  expect(await call('ring')).toMatchObject({ code: 'HANDLER_EXCEPTION', data: null });
  expect(await call('deep', deep)).toMatchObject({ code: 'HANDLER_EXCEPTION', data: null });
});

const warning = (text: string) => [{ type: 'toast', data: { text, type: 'warning' } }];

// A code of -1 with a key and a message takes the key as its code and shows the message as a
// warning. A number such as 42 becomes text, but the code 5 on an Error is ignored. A toast of
// unknown type is shown as a warning, and the message of an Error goes before the text of its
// toast. Business errors are known by their name, so a plain object will do. Whatever has no
// usable text or code ends as HANDLER_EXCEPTION, with plain objects written out as JSON.
test.each<[string, unknown, object]>([
  [
    'a refused pre-check',
    { code: -1, key: 'flammability', message: 'burns' },
    { code: 'flammability', msg: 'burns', handlers: warning('burns') },
  ],
  ['a numeric code', { code: 42, message: 'no' }, { code: '42', msg: 'no' }],
  [
    'a toast of unknown type',
    { toast: { text: 'wait', type: 'loud' } },
    { code: 'BIZ_ERROR', msg: 'wait', handlers: warning('wait') },
  ],
  [
    'an error with a toast',
    Object.assign(new Error('busy'), { toast: { text: 'wait', type: 'info' } }),
    { code: 'BIZ_ERROR', msg: 'busy', handlers: [{ type: 'toast', data: { text: 'wait', type: 'info' } }] },
  ],
  [
    'a business error of another module',
    { name: 'BusinessError', code: 'COMMON_BUSY', message: 'busy', handlers: [] },
    { code: 'COMMON_BUSY', msg: 'busy' },
  ],
  ['a message without code', { message: 'odd' }, { code: 'HANDLER_EXCEPTION', msg: '{"message":"odd"}' }],
  [
    'a refusal that shows no text',
    { code: -1, key: 'gap', message: '' },
    { code: 'HANDLER_EXCEPTION', msg: '{"code":-1,"key":"gap","message":""}' },
  ],
  ['an empty toast', { toast: { text: '' } }, { code: 'HANDLER_EXCEPTION', msg: '{"toast":{"text":""}}' }],
  [
    'an error with a code',
    Object.assign(new Error('io'), { code: 5 }),
    { code: 'HANDLER_EXCEPTION', msg: 'io' },
  ],
  ['a text', 'gone', { code: 'HANDLER_EXCEPTION', msg: 'gone' }],
  ['nothing', undefined, { code: 'HANDLER_EXCEPTION', msg: 'undefined' }],
])('a handler that throws %s', async (_, thrown, envelope) => {
  define('fail', z.any(), () => Promise.reject(thrown));
  // The comparison is exact, so a row without `handlers` also proves that none are sent.
  expect(await call('fail')).toEqual({ data: null, ...envelope });
});

// The same password is put in three places: the thrown data, the payload and the request attached
// to an Error.
test('credentials of a failed request stay out of the log and of the envelope', async () => {
  define('text', z.any(), () => Promise.reject({ status: 500, data: { ssid: 'home', passwd: 'hunter2' } }));
  const request = { headers: { token: 'hunter2' } };
  define('error', z.any(), () => Promise.reject(Object.assign(new Error('refused'), { request })));
  expect(await call('text', { password: 'hunter2' })).toMatchObject({
    msg: '{"status":500,"data":{"ssid":"home","passwd":"***"}}',
  });
  await call('error');
  const lines = JSON.stringify(logged.mock.calls);
  expect(lines).toContain('refused');
  // The network name must remain, which shows that single values are masked and not the whole
  // object.
  expect(lines).toContain('home');
  expect(lines).not.toContain('hunter2');
});

test('an answer that does not fit its schema goes out unchanged', async () => {
  registry.defineEndpoint({
    url: 'odd',
    description: '',
    request: z.void(),
    response: z.object({ n: z.number() }),
    // The text in `n` breaks the schema and `more` is unknown to it. Both must arrive, so the
    // schema is used to check the answer and not to rewrite it.
    handler: async () => ({ data: { n: 'x', more: 1 } }),
  });
  expect(await call('odd')).toEqual({ code: 'SUCCESS', msg: '', data: { n: 'x', more: 1 } });
  // The mismatch shows up only as a warning in the log, while the caller still gets SUCCESS.
  expect(logged).toHaveBeenCalledWith('warn', expect.stringContaining('response schema mismatch'));
});
