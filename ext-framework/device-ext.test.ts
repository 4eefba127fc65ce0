/*
 * Checks that a `DeviceExt` made from a bare definition works with the standard parts alone, and
 * which messages it acts on.
 */
import { expect, it } from 'vitest';
import { fakeContexts, fakeDefinition } from './core/fake-ext';
import { DeviceExt } from './device-ext';

const appContext = { info: () => ({ connected: true }) };
const createExt = () => new DeviceExt(fakeDefinition(), fakeContexts({ appContext }), 'Mobile');

it('is whole with a record alone', async () => {
  const ext = createExt();
  expect(ext.resolveCheckCode('isInGrave')).toBe('COMMON_BUSY');
  expect(ext.resolveCheckCode('elementCount')).toBeUndefined();
  expect(ext.isScreenPrintLayerProcess).toBe(false);
  expect(ext.queryProcessingRightSideBarCom('IDLE')).toBeUndefined();
  expect(await ext.checkFirmwareHasUpdate()).toBeNull();
  // Passes if the check doesn't reject, as an error would fail the test here.
  await ext.parts.checks.run(ext, ['forceUpdate']);
});

it('serves photo messages of the own device and no others', async () => {
  const ext = createExt();
  ext.deviceInfo = { snCode: 'A1' };
  ext.connected = true;
  ext.extInfo = { showScan: true };
  const scanned = (sn: string, module?: string) => ({ module, event: 'scaned', data: { sn } });
  // Each differs in one point: another serial number, a wrong module, no module. 'toString' is a
  // name that every plain object inherits, so a careless lookup of handlers by module would find
  // something.
  for (const message of [scanned('A2', 'ext:photo_transfer'), scanned('A1', 'toString'), scanned('A1')]) {
    await ext.handleMqttMessage(message);
  }
  expect(ext.extInfo.showScan).toBe(true);
  await ext.handleMqttMessage(scanned('A1', 'ext:photo_transfer'));
  expect(ext.extInfo.showScan).toBe(false);
});
