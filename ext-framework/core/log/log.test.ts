/*
 * Checks the way of a log line from the decorator through the logger to the shortened payload. The
 * host's logger is replaced by a mock, so the tests compare exactly what would reach the log file.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { classMethodLogger } from './class-method-logger';
import { extLogger } from './ext-logger';
import { sanitizeLogPayload } from './log-payload';

const emit = vi.fn();

beforeEach(() => {
  emit.mockClear();
  vi.stubGlobal('QoApi', { logger: { emit } });
});

afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

it('cuts lists and records and drops what the disk log cannot take', () => {
  // Of twelve numbers ten are kept, and 12 - 10 = 2 are counted in the closing text. A record
  // names its surplus keys instead.
  const numbers = Array.from({ length: 12 }, (_, at) => at);
  const record = Object.fromEntries(numbers.map((at) => [`k${at}`, at]));
  expect(sanitizeLogPayload([numbers])).toEqual([[...numbers.slice(0, 10), '... 2 more data.']]);
  expect(sanitizeLogPayload(record)).toMatchObject({ k9: 9, '... more': ['k10', 'k11'] });
  const mixed = {
    map: new Map(),
    date: new Date(),
    run: () => 1,
    error: new TypeError('no'),
    deep: { one: 1 },
  };
  // The map, the date and the function are left out. The error stays, because it has been turned
  // into a plain record before the values are filtered.
  expect(sanitizeLogPayload(mixed)).toEqual({
    error: { message: 'no', stack: mixed.error.stack },
    deep: { one: 1 },
  });
});

it('writes an error alone unless a text comes first, and debug lines to the console only', () => {
  const error = new Error('lost');
  // The first value is the error itself, so the text after it isn't sent. In the next call the
  // text comes first, and both values are.
  extLogger.error(error, 'text');
  extLogger.error('text', error);
  extLogger.debug('text');
  expect(emit.mock.calls).toEqual([
    ['error', { message: 'lost', stack: error.stack, reason: undefined }],
    ['error', ['text', { message: 'lost', stack: error.stack }]],
  ]);
});

it('loses a line that cannot be written without failing its caller', () => {
  const report = vi.spyOn(console, 'error').mockReturnValue();
  const loop: Record<string, unknown> = {};
  loop.self = loop;
  // The payload is built before the host is called. The cycle throws there, so emit is never
  // reached and the logger reports the failure on the console.
  extLogger.info(loop);
  expect(emit).not.toHaveBeenCalled();
  expect(report).toHaveBeenCalledWith(['=> write error', expect.any(TypeError), 'info', [loop]]);
});

it('traces the own methods of a class once, without changing what they do', async () => {
  vi.stubGlobal('localStorage', { getItem: () => 'true' });
  class Printer {
    ink = 1;
    async print(copies: number) {
      if (copies > this.ink) throw new Error('empty');
      return copies;
    }
    stop() {
      return null;
    }
    hidden() {}
  }
  const trace = classMethodLogger({ className: 'PV', excludeMethods: ['hidden'] });
  trace(Printer);
  // The second pass finds its own wrappers and leaves them, so there is still one "params" line
  // for each call below.
  trace(Printer);
  const printer = new Printer();
  expect([await printer.print(1), printer.stop()]).toEqual([1, null]);
  await expect(printer.print(2)).rejects.toThrow('empty');
  printer.hidden();
  // The null of stop() is logged as an empty text, although the caller got null. The excluded
  // method leaves no line.
  expect(emit.mock.calls.map(([, line]) => line)).toMatchObject([
    ['[PV.print]: params:', 1],
    ['[PV.print]: result:', 1],
    ['[PV.stop]: params:'],
    ['[PV.stop]: result:', ''],
    ['[PV.print]: params:', 2],
    ['[PV.print]: error:', { message: 'empty' }],
  ]);
});
