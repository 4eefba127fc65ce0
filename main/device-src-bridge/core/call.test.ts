/*
 * Checks endpoints that are built from one declaration row by sending payloads through the real
 * dispatcher and reading the parsed envelope. Before each test the modules are loaded anew and a
 * fake extension is installed as the active one. A test then registers its rows with `defineCall`
 * and reaches them by url with `call`. Dispatcher, registry and device access must come from the
 * same load, as they share module state.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import * as z from 'zod';
import type { Ext } from '@/ext-framework/contract/ext';
import type { callEndpoint } from './call';

let defineCall: typeof callEndpoint;
let core: typeof import('./call') & typeof import('./shapes');
let call: (url: string, payload?: unknown) => Promise<unknown>;

const ext = {
  position: { X: 1.5, Y: 'far' },
  async move(x: number, y: number) {
    // The raw values 1, undefined and a sum are there for the shape to turn into true, an empty
    // text and a number.
    return { success: 1, reason: undefined, errCode: x + y };
  },
  // Like methods of extensions, this one needs its owner as `this`.
  apis: {
    async getPosition() {
      // Gives the position only if the dotted path was bound to `apis`, not to the extension.
      return ext.apis === this ? ext.position : undefined;
    },
  },
  async refuse() {
    throw { code: 2 };
  },
};

beforeEach(async () => {
  // Must come before the imports below, which would otherwise return modules that still hold
  // earlier endpoints.
  vi.resetModules();
  const { dispatch } = await import('./dispatch');
  const access = await import('./device-access');
  access.setExtGetter(() => ext as unknown as Ext);
  core = { ...(await import('./call')), ...(await import('./shapes')) };
  const { defineEndpoint } = await import('./registry');
  defineCall = (row) => {
    const endpoint = core.callEndpoint(row);
    defineEndpoint(endpoint);
    return endpoint;
  };
  call = async (url, payload) => JSON.parse(await dispatch(url, payload));
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // Vitest runs the returned function after each test.
  return () => vi.restoreAllMocks();
});

test('one row of a table defines a whole endpoint', async () => {
  const { record, flag, text, numberOrNull, number } = core;
  defineCall({
    url: 'move',
    description: '',
    request: z.object({ x: z.number(), y: z.number() }),
    response: z.object({ success: z.boolean(), reason: z.string(), errCode: z.number().nullable() }),
    method: 'move',
    // Turns the payload into positional arguments: { x: 1, y: 2 } becomes move(1, 2), whose
    // errCode is 3.
    args: ({ x, y }) => [x, y],
    shape: record({ success: flag, reason: text, errCode: numberOrNull }),
  });
  defineCall({
    url: 'position',
    description: '',
    response: z.object({ X: z.number(), Y: z.number() }),
    method: 'apis.getPosition',
    shape: record({ X: number, Y: number }),
  });
  // Has no response schema, so the answer is null although the method returns a position.
  defineCall({ url: 'silent', description: '', method: 'apis.getPosition' });

  expect(await call('move', { x: 1, y: 2 })).toMatchObject({
    data: { success: true, reason: '', errCode: 3 },
  });
  expect(await call('move', { x: 1 })).toMatchObject({ code: 'INVALID_PAYLOAD' });
  // Y is the text 'far', which the `number` shape turns into 0.
  expect(await call('position')).toMatchObject({ data: { X: 1.5, Y: 0 } });
  expect(await call('silent')).toEqual({ code: 'SUCCESS', msg: '', data: null });
});

test('a call that the model lacks is answered as its guard says', async () => {
  const unavailable = (name: string) => ({
    code: 'METHOD_NOT_AVAILABLE',
    msg: `${name} is not available on current ext`,
  });
  defineCall({ url: 'api', description: '', method: 'apis.enterLowPower' });
  // The target is looked up before the method, so the message names the service and not `restore`.
  defineCall({ url: 'service', description: '', target: core.extMember('inkGuide'), method: 'restore' });
  defineCall({ url: 'optional', description: '', method: 'getRedCrossCalibData', guard: 'optional' });
  defineCall({ url: 'none', description: '', method: 'autoFocus', guard: 'none' });

  expect(await call('api')).toMatchObject(unavailable('apis.enterLowPower'));
  expect(await call('service')).toMatchObject(unavailable('inkGuide'));
  expect(await call('optional')).toMatchObject({ code: 'SUCCESS', data: null });
  // With this guard the missing method throws a TypeError, which carries no business code.
  expect(await call('none')).toMatchObject({ code: 'HANDLER_EXCEPTION' });
});

test('a family maps the failures of its methods', async () => {
  // The key added here becomes the envelope's code, ahead of the thrown code 2.
  const mapError = (error: unknown) => ({
    ...(error as object),
    message: 'already running',
    key: 'UPGRADING',
  });
  defineCall({ url: 'refuse', description: '', method: 'refuse', mapError });
  expect(await call('refuse')).toMatchObject({ code: 'UPGRADING', msg: 'already running' });
});
