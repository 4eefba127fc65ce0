/*
 * Checks with small tables of cases that package ids survive the trip to a host application's form
 * and back, and which version a firmware query ends up with.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { normalizeContentId, prefixContentIdForApp } from './content-ids';
import { hasPackageContentVersion, resolveFirmwareVersion } from './firmware-query';

afterEach(() => void vi.unstubAllGlobals());

// Only accessory ids change their prefix, so the last two rows must come through both functions
// untouched, whichever prefix they have.
test.each([
  ['vyx-airpump2.0-firmware', 'kws-airpump2.0-firmware'],
  ['vyx-dongle-firmware', 'kws-dongle-firmware'],
  ['vyx-velmora-firmware', 'vyx-velmora-firmware'],
  ['kws-sablo-max-firmware', 'kws-sablo-max-firmware'],
])('the package %s is asked for as %s and known again', (id, asked) => {
  expect(prefixContentIdForApp(id, 'kws')).toBe(asked);
  expect(normalizeContentId(asked)).toBe(id);
  expect(prefixContentIdForApp(id, 'vyx')).toBe(id);
});

// Leading zeros and the text at the end are dropped, a stored version wins over the machine's, and
// text without numbers gives no version.
test.each([
  ['40.52.018.00.ht0', '', '40.52.18.0'],
  ['1.0', '2.0.1', '2.0.1'],
  ['beta', '', undefined],
  ['', '', undefined],
])('the firmware %j with the stored version %j is queried as %j', (version, stored, contentVersion) => {
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => (key === 'mockFirmwareVersion' ? stored : null),
  });
  expect(resolveFirmwareVersion(version)).toEqual({
    version,
    mockVersion: stored || version,
    contentVersion,
  });
});

test('a query needs one version that is not blank', () => {
  expect(hasPackageContentVersion()).toBe(false);
  // Spaces are trimmed away, and the number 2 doesn't count because it isn't a string.
  expect(hasPackageContentVersion([{ contentVersion: ' ' }, { contentVersion: 2 }, {}])).toBe(false);
  expect(hasPackageContentVersion([{}, { contentVersion: '1.0' }])).toBe(true);
});
