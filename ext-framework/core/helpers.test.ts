/*
 * Checks small helpers for jobs, speed ranges, processing states, accessories, downloads and
 * parsing, largely with tables of cases that sit on both sides of a limit. Inputs are plain
 * objects cast to the types the helpers expect, holding just the members that matter for the case.
 * Nothing waits or reaches a network: `fetch` is stubbed, the delay is passed in as a mock and the
 * current time as a number.
 */
import { describe, expect, it, vi } from 'vitest';
import { reactive } from 'vue';
import type { ReportedState } from '@/ext-framework/contract/machine-state';
import type { ElementGroup } from '@/gcode/job/types';
import { waitAccessoryConnected } from '../accessories/accessory-connection';
import type { SpeedRange } from '../contract/definition';
import type { DeviceInfo } from '../contract/device-info';
import { abortOnDisconnect } from './base/abort-on-disconnect';
import { interceptMethod } from './base/intercept-method';
import { safeJsonParse } from './base/safe-json-parse';
import { exportCheckKeys, processCheckKeys, walkBorderCheckKeys } from './checks/job-check-keys';
import { generatorUrlToFile } from './files/download-file';
import { findDefaultElement } from './job/default-parameters';
import { hasLaserWork, isFlammable, isOverTravelling } from './job/job-elements';
import {
  currentProcessingState,
  isFramingState,
  isProcessingState,
  mapProcessingState,
} from './job/processing-state';
import { findSpeedRange, type SpeedQuery, speedScope } from './job/speed-table';
import { isLearningGuideRecent } from './state/learning-guide';

/**
 * Builds an element from its parameters and any number of boxes. Without boxes `elementConfig` is
 * empty, which is enough for helpers that look at the parameters alone.
 */
const element = (
  processingParams: object,
  ...boxes: [x: number, y: number, width: number, height: number][]
) =>
  ({
    processingParams,
    elementConfig: boxes.map(([x, y, width, height]) => ({ x, y, width, height })),
  }) as unknown as ElementGroup;

describe('job elements', () => {
  // Both limits belong to the dangerous range: 90 at speed 10 counts, while one less power or one
  // more speed doesn't.
  it.each([
    [89, 10, false],
    [90, 10, true],
    [90, 11, false],
  ])('power %i at speed %i may burn: %s', (power, speed, expected) => {
    expect(isFlammable([element({ power, speed })])).toBe(expected);
  });

  it('counts a job without prepared elements as laser work', () => {
    expect(hasLaserWork([])).toBe(true);
    expect(hasLaserWork([element({ processingType: 'INK_PRINT' })])).toBe(false);
  });

  // The run-up is the speed squared over twice the acceleration, so here 0.5 at speed 100, 2 at
  // 200 and 8 at 400. The box starts 1 from the left edge and 5 from the top. A run-up of 2 is
  // therefore too long from left to right but fits from top to bottom, where it takes 8 to run
  // past the edge.
  it.each([
    [100, 'leftToRight', false],
    [200, 'leftToRight', true],
    [200, 'topToBottom', false],
    [400, 'topToBottom', true],
  ])('speed %i %s runs past the area: %s', (speed, direct, expected) => {
    const engraving = element({ processingType: 'BITMAP_ENGRAVING', speed }, [1, 5, 10, 10]);
    const params = { processDirection: { direct }, accel: 10_000 };
    expect(isOverTravelling([engraving], params, { width: 400, height: 300 })).toBe(expected);
    // The cut lies right at the corner with no room at all, and still passes, because a cut has no
    // run-up to check.
    const cut = element({ processingType: 'VECTOR_CUTTING', speed }, [0, 0, 1, 1]);
    expect(isOverTravelling([cut], params, { width: 400, height: 300 })).toBe(false);
  });

  // Each row holds the type, the element's parameters, the model's defaults and the expected tip
  // and value. The first row has a default for `cutPressure` but none for `cutValue`, so the
  // former decides. An undithered bitmap is judged by its power range, the one with `bitmapMode`
  // "Floyd" by its power, so its equal range isn't reported. With no default at all nothing is
  // found, although both values are undefined, and ink printing isn't checked even at its default.
  it.each([
    ['KNIFE_CUTTING', { cutPressure: 5 }, { cutPressure: 5 }, 'cut', 5],
    ['ACTIVE_PRESS', { cutValue: 2 }, { cutValue: 2 }, 'pressure', 2],
    ['VECTOR_CUTTING', { power: 10 }, { power: 10 }, 'power', 10],
    [
      'BITMAP_ENGRAVING',
      { powerMinMaxRange: [0, 20] },
      { powerMinMaxRange: [0, 20], power: 1 },
      'power',
      '0~20',
    ],
    [
      'BITMAP_ENGRAVING',
      { bitmapMode: 'Floyd', powerMinMaxRange: [0, 20], power: 60 },
      { powerMinMaxRange: [0, 20], power: 20 },
      '',
      '',
    ],
    ['VECTOR_CUTTING', { power: 11 }, { power: 10 }, '', ''],
    ['VECTOR_CUTTING', {}, {}, '', ''],
    ['INK_PRINT', { power: 1 }, { power: 1 }, '', ''],
  ])('finds %s left at its defaults', (processingType, params, defaults, tip, data) => {
    const found = findDefaultElement([element({ processingType, ...params })], {
      [processingType]: defaults,
    });
    // `tip &&` keeps the expected key empty for the rows in which nothing is found.
    expect(found).toEqual({ tips: tip && `device.process.before_process_default_data_${tip}_tips`, data });
  });
});

describe('checks of a job', () => {
  it('puts the common ones around the own', () => {
    const clamped = { mode: 'LASER_CYLINDER', isRoller: false } as const;
    const keys = ['own'];
    // `excluded` takes `rotateMultiple` out of the answer, which is why it is absent between the
    // common keys.
    expect(processCheckKeys(keys, { ...clamped, excluded: ['rotateMultiple'] })).toEqual([
      'forceUpdate',
      'elementCount',
      'boundary',
      'own',
      'paramsHasSet',
    ]);
    // The list started with "own" alone, so the call has added `rotateMultiple` to the caller's
    // own array. A caller that reuses its list sees that key again.
    expect(keys).toContain('rotateMultiple');
    const curved = { mode: 'LASER_CYLINDER_CURVED_SURFACE', isRoller: true } as const;
    expect(exportCheckKeys(['own'], curved)).toEqual(['curveModel', 'elementCount', 'boundary', 'own']);
    expect(walkBorderCheckKeys(['own'], { ...curved, isPadBuild: false })).toEqual([
      'elementCount',
      'boundary',
      'own',
    ]);
    // In a pad build the element count and the boundary are not among the checks for walking the
    // border.
    expect(walkBorderCheckKeys(['own'], { ...clamped, isPadBuild: true })).toEqual(['rotateMultiple', 'own']);
  });
});

describe('speed ranges', () => {
  // `min` differs in each range of the table, so it serves to tell which one was found.
  const range = (min: number, power: number[], type = 'VECTOR_ENGRAVING', rest = {}) =>
    ({ type, min, max: 200, power, ...rest }) as SpeedRange;
  const table = {
    LASER_PLANE: [range(1, [], 'VECTOR_CUTTING'), range(2, [10]), range(3, [20])],
    LASER_CYLINDER: [range(4, [20]), range(5, [10], undefined, { roller: true })],
  };

  // At 5 W, which no range lists, the first engraving range of the mode is taken. A roller gets
  // the range marked for it, even though that one lists 10 W and another one lists the 20 W asked
  // for. A mode that isn't in the table ends at the first range of `LASER_PLANE`, which is for
  // another processing type.
  it.each([
    [{ mode: 'LASER_PLANE' }, 20, 3],
    [{ mode: 'LASER_PLANE' }, 5, 2],
    [{ mode: 'LASER_CYLINDER', rotaryAttachmentType: 'roller' }, 20, 5],
    [{ mode: 'LASER_CYLINDER', rotaryAttachmentType: 'catch' }, 20, 4],
    [{ mode: 'RELIEF_PROCESS' }, 20, 1],
  ] as [SpeedQuery, number, number][])('%o at %i W takes range %i', (query, power, min) => {
    expect(findSpeedRange(table, query, { processingType: 'VECTOR_ENGRAVING' }, power)?.min).toBe(min);
  });

  // The last column is the highest speed allowed. A missing diameter, null or undefined, gives the
  // same limit as 32. Without an attachment the range keeps its own maximum of 200.
  it.each([
    ['catch', 20, 74],
    ['catch', 32, 120],
    ['catch', undefined, 120],
    ['catch', null, 120],
    ['roller', 20, 25],
    [undefined, 20, 200],
  ])('a turned piece on %s with diameter %s reaches %i', (rotaryAttachmentType, diameter, max) => {
    const query = { rotaryAttachmentType, diameter };
    expect(speedScope(range(1, []), query, { processingType: 'VECTOR_ENGRAVING' })).toEqual({ min: 1, max });
  });
});

describe('processing state', () => {
  // `rest` is spread last, so a test can replace `deviceInfo` as a whole.
  const ext = (currentStatus: string, rest = {}) => ({
    config: { process: { processingStateMap: { P_WORKING: 'START_PROCESS', DISCONNECT: 'IDLE' } as const } },
    deviceInfo: { currentStatus: currentStatus as ReportedState, connected: true },
    ...rest,
  });

  // The map would turn `DISCONNECT` into `IDLE`, but a lost device must stay recognizable. A state
  // that the map doesn't list gives undefined, whereas a model without any map passes the state
  // through.
  it('translates what the model lists, and never a lost device', () => {
    expect(currentProcessingState(ext('P_WORKING'))).toBe('START_PROCESS');
    expect(currentProcessingState(ext('P_NEW'))).toBeUndefined();
    expect(currentProcessingState(ext('DISCONNECT'))).toBe('DISCONNECT');
    expect(mapProcessingState({}, 'P_NEW')).toBe('P_NEW');
  });

  it('tells processing and framing apart', () => {
    expect(isProcessingState(ext('P_WORKING'))).toBe(true);
    // The same state doesn't count as processing while the extension is measuring.
    expect(isProcessingState(ext('P_WORKING', { measuring: true }))).toBe(false);
    expect(isFramingState(ext('FRAME_WORKING'))).toBe(true);
    // The replaced `deviceInfo` has no `connected`, so the framing state alone isn't enough.
    expect(isFramingState(ext('', { deviceInfo: { currentStatus: 'FRAME_WORKING' } }))).toBe(false);
  });

  it('aborts a transfer with the connection, but not after its end', () => {
    // The object is reactive because the helper has to notice the later change of `connected`.
    const deviceInfo = reactive<DeviceInfo>({ connected: true });
    const [running, done] = [abortOnDisconnect({ deviceInfo }), abortOnDisconnect({ deviceInfo })];
    done.dispose();
    deviceInfo.connected = false;
    // Checked without waiting, so the abort has to happen in the same step as the change, not in a
    // later tick.
    expect([running.signal.aborted, done.signal.aborted]).toEqual([true, false]);
    // A transfer that begins after the connection is lost starts out aborted.
    expect(abortOnDisconnect({ deviceInfo }).signal.aborted).toBe(true);
  });
});

// The limit is inclusive: 4320 * 60_000 after the stored time still counts, one more doesn't. A
// `learningStatus` of "true" is enough without a time, and a time that is no number counts as
// none.
it.each([
  [{ lastWatchTime: '1000' }, 4320 * 60_000 + 1000, true],
  [{ lastWatchTime: '1000' }, 4320 * 60_000 + 1001, false],
  [{ learningStatus: 'true' }, 0, true],
  [{ lastWatchTime: 'x' }, 0, false],
  [{}, 0, false],
])('the learning guide of %o is recent at %i: %s', (stored: Record<string, string>, now, expected) => {
  const storage = { getItem: (key: string) => stored[key] ?? null, setItem: () => undefined };
  expect(isLearningGuideRecent(storage, now)).toBe(expected);
});

it('finds an accessory that turns up late, past failed reads', async () => {
  // One entry per read: a failure, an empty list, then the accessory. Its id has spaces and small
  // letters, so it must be trimmed and compared regardless of case to match the address asked for.
  const lists = [Promise.reject(new Error('busy')), [], [{ id: ' aa:bb ' }]];
  const delay = vi.fn(async () => undefined);
  const onAttemptError = vi.fn();
  const fetchConnectedList = async () => (await lists.shift()) ?? [];
  const options = { mac: 'AA:BB', fetchConnectedList, delay, onAttemptError };
  expect(await waitAccessoryConnected(options)).toBe(true);
  // Three reads took three delays, and the failed one was reported but didn't end the search.
  expect([delay.mock.calls.length, onAttemptError.mock.calls.length]).toEqual([3, 1]);
  expect(await waitAccessoryConnected(options)).toBe(false);
  // The lists are used up, so the second search finds nothing and gives up after five more delays,
  // 3 + 5 = 8.
  expect(delay).toHaveBeenCalledTimes(8);
});

it('names a downloaded picture after its type', async () => {
  // The length equals the four bytes of the body, so the last progress report is 100. The
  // parameter after the semicolon must not end up in the file's type.
  const headers = { 'content-type': 'image/svg+xml; charset=utf-8', 'content-length': '4' };
  vi.stubGlobal('fetch', async () => new Response('<svg', { headers }));
  const onProgress = vi.fn();
  const file = await generatorUrlToFile({ url: 'http://phone/a', onProgress });
  // Restored before the assertions, so a failing one doesn't leave the stub to later tests.
  vi.unstubAllGlobals();
  expect([file.name, file.type, await file.text()]).toEqual(['imageName.svg', 'image/svg', '<svg']);
  expect(onProgress).toHaveBeenLastCalledWith(100);
});

// A parsed null gives way to the default unless `allowNull` is set. For broken text the answer is
// the default, so undefined for empty options, but null when no options are given. A value that
// isn't a string comes back as it is.
it.each([
  ['null', { defaultValue: 5 }, 5],
  ['null', { defaultValue: 5, allowNull: true }, null],
  ['{', {}, undefined],
  ['{', undefined, null],
  [12, undefined, 12],
])('parses %s with %o to %s', (value, options, parsed) => {
  expect(safeJsonParse(value, options)).toBe(parsed);
});

// The guard gets the method as its first argument and decides whether to call it. Both are
// ordinary functions, since arrow functions would not receive the printer as `this`.
it('hands a method to its guard on the same receiver', () => {
  type Named = { name: string };
  const printer = {
    name: 'P',
    print: interceptMethod(
      function (this: Named, method: (this: Named, copies: number) => string, copies: number) {
        // `call` passes the receiver on. Without it the method couldn't read `name` for "P2".
        return copies > 0 ? method.call(this, copies) : 'refused';
      },
      function (copies: number) {
        return `${this.name}${copies}`;
      },
    ),
  };
  expect([printer.print(2), printer.print(0)]).toEqual(['P2', 'refused']);
});
