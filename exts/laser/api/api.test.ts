import { expect, it } from 'vitest';
import type { ApiEntry } from '@/ext-framework/contract/device-api';
import { lr330Definition } from '../../LR330/definition';
import { SabloMaxExt } from '../device/sablo-max-ext';
import { createFakeLaser, useFakePage } from '../fake-laser';
import { convertingLight } from '../series/fill-light';

useFakePage();

function entryOf(name: string, isNew = false): ApiEntry {
  const ext = createFakeLaser(SabloMaxExt);
  ext.useNewProtocol = isNew;
  return ext.getProtocolConfig('WIFI')!.findLast((entry) => entry.name === name)!;
}

it.each([
  [
    'getConfigs',
    { laserOffsetRed: 'X1.5Y-2', laserOffsetBlue: 'X1.5Y-2', ConveyorURate: '0.7459' },
    { laserOffsetRed: { x: -1.5, y: -2 }, laserOffsetBlue: { x: 1.5, y: -2 }, ConveyorURate: 100 },
  ],
  ['getConfigs', { ConveyorURate: '' }, { ConveyorURate: 100 }],
  ['getConfigs', { fillLightBrightness: 20, fillLightBrightBack: 255 }, { fillLight: 100 }],
  [
    'listWifi',
    [
      { ssid: 'b', level: 2 },
      { ssid: 'a', level: 3 },
      { ssid: 'b', level: 4 },
      { ssid: '', level: 5 },
    ],
    ['b', 'a'],
  ],
  ['listWifi', undefined, []],
  [
    'workingInfo',
    { worktime: 5400, standbyTime: 36_000, numOfflineWorking: 1, numOnlineWorking: 2 },
    { workTime: 1.5, workTimes: 3, standByTime: 10 },
  ],
])('%s makes %o to %o', (name, answer, result) => {
  for (const isNew of [false, true]) {
    const read = entryOf(name, isNew).transformResult!;
    expect(read(structuredClone(answer))).toMatchObject(result);
  }
});

it('a setting that the machine tells as null stays as it was told before', () => {
  const told = { gapCheck: null, laserOffsetRed: null, beepEnable: true };
  expect(entryOf('getConfigs').transformResult!(told)).toEqual({ beepEnable: true });
});

it.each([
  ['cooling', 'START_PROCESS'],
  [undefined, 'START_PROCESS'],
  ['error', 'error'],
])('a laser that is found at its work, told as %s, is shown as %s', (subMode, currentStatus) => {
  const read = entryOf('getRunningStatus', true).transformResult!;
  expect(read({ curMode: { mode: 'Work', subMode } })).toEqual({ currentStatus });
});

it('sends what each firmware reads', () => {
  const switched = entryOf('modeSwitch', true).transformRequest!({ data: { state: 'P_IDLE' } });
  expect(switched.data).toEqual({ mode: 'P_IDLE' });
  expect(entryOf('uploadWalkBorder').transformRequest!({ data: { gcode: 'G0' } }).data).toBe('G0');
});

it('keeps the password of a network out of the log', () => {
  const secret = [entryOf('configWifi'), entryOf('configWifi', true), entryOf('getHostpotInfo', true)];
  expect(secret.map(({ noLog }) => noLog)).toEqual([true, true, true]);
});

it('reads the cloud’s copy, and nothing from half of one', () => {
  const ext = createFakeLaser(SabloMaxExt);
  const { transformResult: read } = ext.config.protocols
    .networkNew(ext)
    .find(({ name }) => name === 'getAllDeviceInfo')!;
  const info = { deviceName: 'Mine', ip: { 'wlan0-ip': '10.0.0.9' }, firmware: { package_version: '1.2' } };
  const attribute = {
    '/device/info': { info },
    '/device/config': { info: { fillLightBrightness: 255 } },
    '/device/status': { info: { curMode: { mode: 'Work', subMode: 'other', desc: 'frameExt' } } },
    '/machine_lock/status': { type: 'OPEN' },
  };
  const { '/machine_lock/status': _, ...withoutLock } = attribute;
  read!({ attribute: withoutLock });
  expect(ext.deviceInfo.UsbKeyLockStatus).toBeUndefined();
  expect(read!({ attribute })).toMatchObject({
    deviceInfo: { name: 'Mine', ip: '10.0.0.9', version: '1.2', currentStatus: 'FRAME_WORKING' },
    configInfo: { fillLight: 100 },
  });
  expect(ext.deviceInfo.UsbKeyLockStatus).toBe(false);
  for (const attribute of [{ '/device/info': { info } }, null]) expect(read!({ attribute })).toEqual({});
});

it('a laser in an unknown state counts as working', () => {
  const ext = createFakeLaser(SabloMaxExt);
  ext.connected = true;
  ext.deviceInfo = { currentStatus: 'PAUSE_PROCESS' };
  const status = { curMode: { mode: 'Work', subMode: 'cooling' } };
  const attribute = {
    '/device/info': { info: {} },
    '/device/config': { info: {} },
    '/device/status': { info: status },
  };
  const read = (name: string, answer: object) =>
    ext.config.protocols.networkNew(ext).find((entry) => entry.name === name)!.transformResult!(answer);
  const copy = read('getAllDeviceInfo', { attribute }) as { deviceInfo: object };
  for (const told of [read('getRunningStatus', status), copy.deviceInfo]) {
    expect(told).toMatchObject({ currentStatus: 'PAUSE_PROCESS' });
  }
});

it.each([
  ['offset', 0, 0],
  ['offset', 20, 1],
  ['offset', 255, 100],
  ['linear', 0, 0],
  ['linear', 255, 100],
] as const)('by the mapping "%s" the brightness %i is %i %%', (mapping, brightness, percent) => {
  expect(convertingLight(brightness, true, mapping)).toBe(percent);
  expect(convertingLight(percent, false, mapping)).toBe(brightness);
});

it('a model’s own records leave those of the series alone', () => {
  const { config } = createFakeLaser(SabloMaxExt);
  expect([config.id, config.version, config.extContentId]).toEqual([
    'SabloMax',
    '1.3.0',
    'kws-sablo-max-ext',
  ]);
  expect(config.socketInfo.notice).toHaveProperty('EMERGENCY_STOP');
  expect(lr330Definition.socketInfo.notice).not.toHaveProperty('EMERGENCY_STOP');
  expect(lr330Definition.version).toBe('1.0.0');
});
