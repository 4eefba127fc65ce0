/*
 * Checks three pure functions by tables: how a cloud record becomes a list row, when firmware is
 * too old for the cloud, and which last reports mean that a machine has a job. The records are
 * partial; each test body fills in the fields that its rows leave out.
 */
import { expect, it } from 'vitest';
import { type BindDeviceRecord, handleBindDevice, isReportedAtWork } from './bind-device';
import { isCloudFirmwareTooOld } from './cloud-firmware';

/**
 * Its sn and deviceName fill gaps in the record, while the whole object is also expected back, as
 * the reported fields are spread last into deviceInfo.
 */
const info = { deviceCode: 'LR360', laserPower: 20, sn: 'SN1', deviceName: 'Workshop', name: 'LR' };

// Each row holds a title, the fields of the record and the part of the result that matters. In the
// first, the hex pairs 0a 00 00 05 give 10.0.0.5. In the row of wrong types, numbers turn into
// text, objects and arrays are dropped, and '0' is offline because only what converts to 1 is
// online.
it.each<[string, Partial<BindDeviceRecord>, object]>([
  ['the address from the host name', { domain: '0a000005.device.orvel.local' }, { ip: '10.0.0.5' }],
  ['a host name that hides no address', { domain: 'laser.local' }, { ip: 'laser.local' }],
  ['a model of its own name', { deviceCode: 'LR390-CLASS-1' }, { deviceCode: 'LR390' }],
  [
    'null as missing',
    {
      domain: null,
      deviceName: null,
      sn: null,
      attribute: { '/device/info': { info: { ...info, sn: null } } },
    } as never,
    { ip: '', deviceName: 'Workshop', sn: '', deviceInfo: { snCode: '' } },
  ],
  [
    'texts that are none',
    { sn: 17, firmwareVersion: 40.52, deviceName: {}, deviceCode: ['LR360'], isOnline: '0' } as never,
    { isOnline: false, sn: '17', firmwareVersion: '40.52', deviceName: '', deviceCode: '' },
  ],
  [
    'the reported name for a blank one',
    { deviceName: ' ', attribute: { '/device/info': { info } } },
    { deviceName: 'Workshop' },
  ],
  [
    'a first info record',
    { deviceCode: 'LR360', attribute: { '/device/info': { info } } },
    { deviceInfo: { extId: 'LR360', power: 20, snCode: 'SN1', status: {}, ...info } },
  ],
  [
    'a first info record of a printer',
    {
      deviceCode: 'PV220',
      domain: '10.0.0.9',
      attribute: { '/v1/project/peripheral/temp_humity': { temperature: 21, humidity: 40 } },
    },
    {
      deviceInfo: {
        extId: 'PV220',
        power: 0,
        snCode: '',
        deviceId: '7',
        id: '7',
        ip: '10.0.0.9',
        temperature: 21,
        humidity: 40,
      },
    },
  ],
])('reads %s', (_, record, expected) => {
  // The numeric id must come out as the text '7'. toMatchObject ignores fields that a row doesn't
  // name.
  expect(handleBindDevice({ id: 7, ...record })).toMatchObject({ id: '7', isBind: true, ...expected });
});

// The first two rows enclose the limit for LR320: 017 is too old, 018 is not. An empty version
// isn't too old, so unknown firmware doesn't take a machine offline.
it.each([
  ['LR320', '40.52.017.00.ht0', true],
  ['LR320', '40.52.018.00.ht0', false],
  ['LR360', '40.56.001.00.ht0', false],
  ['LR320', '', false],
])('judges whether %s with firmware "%s" is too old for the cloud: %s', (code, version, isTooOld) => {
  expect(isCloudFirmwareTooOld(code, version)).toBe(isTooOld);
});

/**
 * Only the mode decides; the subMode is there to resemble a full report.
 */
const lastReport = (mode: string, subMode = '') => ({
  '/device/status': { info: { curMode: { mode, subMode } } },
});
/**
 * This path is read last, when the status report gives no mode, workStatus or type.
 */
const lastState = (mode: string) => ({ '/v1/platform/device/state': { mode } });
// P_TESTING stands here twice with opposite results: as a mode it means no job, as a workStatus it
// does. WorkPause matches by its start "Work", from which WorkCancel alone is excepted.
it.each<[what: string, record: Partial<BindDeviceRecord>, isAtWork: boolean]>([
  ['a laser that burns', { attribute: lastReport('Work', 'working') }, true],
  ['a laser that has lost its link since', { isOnline: false, attribute: lastReport('Work') }, false],
  [
    'a laser that has told its start alone',
    { attribute: { '/device/status': { type: 'WORK_STARTED' } } },
    true,
  ],
  ['a laser whose firmware writes a leading blank', { attribute: lastReport(' P_WORKING') }, true],
  ['a laser at rest', { attribute: lastReport('P_IDLE') }, false],
  ['a laser in its test mode', { attribute: lastReport('P_TESTING') }, false],
  ['a Gavro that is held', { attribute: lastState('WorkPause') }, true],
  ['a Gavro whose job was cancelled', { attribute: lastState('WorkCancel') }, false],
  [
    'a heat press that presses',
    { attribute: { '/device/status': { info: { workStatus: 'P_WORKING' } } } },
    true,
  ],
  [
    'a heat press that is calibrated',
    { attribute: { '/device/status': { info: { workStatus: 'P_TESTING' } } } },
    true,
  ],
  ['a machine that has told nothing', {}, false],
])('tells by the last reports whether %s is at work', (_, record, isAtWork) => {
  // The record is spread last, so a row can overrule isOnline, as the one with the lost link does.
  expect(isReportedAtWork(handleBindDevice({ id: 7, isOnline: true, ...record }))).toBe(isAtWork);
});
