/*
 * Checks which machine or service a lookup picks, and with which error code it fails when there is
 * none. The lookups read getters kept in module state, so each test starts with a fresh module and
 * installs its own machines through `load`. A test that skips `load` sees the state before the
 * start-up. The machines are plain objects with just the members that the lookups read, and are
 * compared by identity.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest';
import type { Ext } from '@/ext-framework/contract/ext';

type Access = typeof import('./device-access');

const manager = { of: 'active' };
const active = { instanceId: 'SabloMax:ACT', deviceInfo: { snCode: 'ACT' }, processManager: manager };
const other = { instanceId: 'PV220:ABC', deviceInfo: { snCode: 'ABC' }, processManager: { of: 'other' } };
/**
 * Has no process manager, which the tests for that failure and for stopping through `job` rely on.
 */
const plain = { instanceId: 'LR310:XYZ', deviceInfo: { snCode: 'XYZ' } };

let access: Access;

beforeEach(async () => {
  // The getters are module state, so every test loads the module anew.
  vi.resetModules();
  access = await import('./device-access');
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  return () => vi.restoreAllMocks();
});

/**
 * The active machine is not added to the loaded ones by itself, so tests that want it in both
 * places pass it twice.
 */
function load(current: object | undefined, ...loaded: object[]) {
  access.setExtGetter(() => current as Ext | undefined);
  access.setExtsGetter(() => loaded as Ext[]);
}

describe('with three devices loaded', () => {
  // The rows take the module as a parameter because the table is built before `beforeEach` has
  // assigned `access`.
  test.each<[string, (a: Access) => unknown, unknown]>([
    ['the active extension', (a) => a.requireExt(), active],
    ['a serial in other letter case', (a) => a.requireExtBySn('abc'), other],
    ['a call without serial', (a) => a.requireExtBySn(''), active],
    ['a process manager by serial', (a) => a.requirePmBySn('abc'), other.processManager],
    ['a process manager without serial', (a) => a.requirePmBySn(), manager],
  ])('%s is found', (_, find, expected) => {
    load(active, active, other, plain);
    expect(find(access)).toBe(expected);
  });

  // Only ACT is loaded and ABC is asked for. Returning the active machine instead would send a
  // command to the wrong device.
  test.each(['requireExtBySn', 'requirePmBySn'] as const)('%s never falls back to another one', (find) => {
    load(active, active);
    expect(() => access[find]('ABC')).toThrow(
      expect.objectContaining({ code: 'COMMON_DISCONNECTED', message: 'no loaded ext matches snCode=ABC' }),
    );
  });
});

test.each<[keyof Access, string]>([
  ['requireExt', 'NO_ACTIVE_DEVICE'],
  ['requirePm', 'NO_ACTIVE_DEVICE'],
  ['requireExtService', 'SERVICE_NOT_AVAILABLE'],
  ['requireConfigWifi', 'SERVICE_NOT_AVAILABLE'],
  ['requireProcessingService', 'SERVICE_NOT_AVAILABLE'],
])('%s fails with %s before the start-up', (name, code) => {
  // No getter or service is installed here, so what fails is the missing installation and not an
  // empty result.
  expect(access[name] as () => unknown).toThrow(expect.objectContaining({ name: 'BusinessError', code }));
});

test('a device without process manager says so', () => {
  load(plain, plain);
  expect(access.requirePm).toThrow(expect.objectContaining({ code: 'PROCESS_MANAGER_UNAVAILABLE' }));
});

test('a machine without process manager is stopped by its serial number all the same', async () => {
  const job = { pause: vi.fn(), cancel: vi.fn() };
  // The serial leads to a machine that is not active. Its `job` stands in for the process manager,
  // so pausing and cancelling must end up in the two mocks.
  load(active, active, { ...plain, job });
  await access.requirePmToStop('XYZ').pauseProcessing();
  await access.requirePmToStop('XYZ').cancelProcessing();
  expect([job.pause, job.cancel].map(({ mock }) => mock.calls.length)).toEqual([1, 1]);
});

// In the first row the burning machine wins with time 1 against 2, as a flame counts before its
// time. In the second both burn, so the later time 2 wins. In the third neither burns, and the
// time 0 drops out as no flame at all.
test.each([
  ['which burns', { hasFlame: true, flameAt: 1 }, { hasFlame: false, flameAt: 2 }],
  ['that has reported it last', { hasFlame: true, flameAt: 2 }, { hasFlame: true, flameAt: 1 }],
  ['whose alarm was read on the page', { hasFlame: false, flameAt: 2 }, { hasFlame: false, flameAt: 0 }],
])('the answer to a flame reaches the machine %s, not the active one', (_, flamed, calm) => {
  const of = (deviceErrorManager: object) => ({ id: 'CM420', connected: true, deviceErrorManager });
  // Both have the same model id, so only the flame data can tell them apart.
  const [current, burning] = [of(calm), of(flamed)];
  load(current, current, burning);
  expect(access.requireExtOnFire('CM420')).toBe(burning);
});

describe('an extension with a capability', () => {
  const able = (instanceId: string, connected: boolean) => ({
    instanceId,
    connected,
    preview3d: { prepare() {} },
  });
  // Its instance id has no colon and thus no serial part, which ranks it behind `bound` when
  // neither is connected.
  const bare = able('PV220', false);
  const bound = able('PV220:1', false);
  const online = able('PV220:2', true);

  // The rows follow the order of preference. In the third one `bound` wins although `bare` comes
  // first in the list, and in the last one `plain` is passed over because it lacks the method.
  test.each([
    ['the active one first', bound, [online], bound],
    ['a connected one', active, [bare, bound, online], online],
    ['one with a serial', active, [bare, bound], bound],
    ['any loaded one', undefined, [plain, bare], bare],
  ])('is %s', async (_, current, loaded, expected) => {
    load(current, ...loaded);
    expect(await access.requireExtWithCapability('preview3d.prepare')).toBe(expected);
  });

  test('is loaded from the candidates, past those that fail or lack it', async () => {
    load(active, active);
    const loader = vi.fn(async (id: string) => {
      if (id === 'broken') throw new Error('no module');
      return (id === 'PV220' ? bare : plain) as unknown as Ext;
    });
    access.setExtLoader(loader);
    // The candidates are tried in order: the first one throws, the second lacks the method, the
    // third has it.
    const found = await access.requireExtWithCapability('preview3d.prepare', ['broken', 'LR310', 'PV220']);
    expect(found).toBe(bare);
    // When no candidate has the method either, the active extension is returned although it lacks
    // it, so a caller still has to check for the method.
    expect(await access.requireExtWithCapability('preview3d.prepare', ['LR310'])).toBe(active);
  });
});
