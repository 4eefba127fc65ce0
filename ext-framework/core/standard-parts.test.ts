/*
 * Builds a fake extension from the standard parts and checks that they work together, from check
 * codes to the handling of a device message.
 */
import { expect, it } from 'vitest';
import { createFakeExt } from './fake-ext';
import { standardParts } from './standard-parts';

it('puts a whole extension together', () => {
  const ext = createFakeExt({ parts: standardParts });
  expect(ext.resolveCheckCode('isInGrave')).toBe('COMMON_BUSY');
  expect(ext.resolveCheckCode('elementCount')).toBeUndefined();
  expect(ext.isScreenPrintLayerProcess).toBe(false);
});

it('serves photo messages of the own device and no others', async () => {
  const ext = createFakeExt({ parts: standardParts });
  ext.deviceInfo = { snCode: 'A1' };
  ext.connected = true;
  ext.extInfo = { showScan: true };
  const scanned = (sn: string, module?: string) => ({ module, event: 'scaned', data: { sn } });
  // Each message fails one condition: a foreign serial number, another module, or no module at
  // all.
  for (const message of [scanned('A2', 'ext:photo_transfer'), scanned('A1', 'other'), scanned('A1')]) {
    await ext.handleMqttMessage(message);
  }
  // Still true, so the flag can only be cleared by the last message, which matches in both.
  expect(ext.extInfo.showScan).toBe(true);
  await ext.handleMqttMessage(scanned('A1', 'ext:photo_transfer'));
  expect(ext.extInfo.showScan).toBe(false);
});
