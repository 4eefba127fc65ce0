/*
 * Pins down how version texts are normalized for a query and compared with an installed version,
 * and two timing rules for accessories.
 */
import { expect, it } from 'vitest';
import { isAccessoryScanExpired, isCloudOnlyTimeout } from '../accessories/accessory-timing';
import { isInstalled } from './installed-version';
import { buildCheckPackages, normalizeFirmwareVersion } from './package-versions';

it.each([
  ['V1.0.12', '1.0.12'],
  ['40.52.018.00.ht0', '40.52.18.0'],
  ['40.208.007.3D28', '40.208.7.28'],
  ['1.2.3.4', '1.2.3.4'],
  ['12', '12'],
  ['beta', undefined],
  [undefined, undefined],
])('the version %s is sent as %s', (version, sent) => {
  expect(normalizeFirmwareVersion(version)).toBe(sent);
});

it('asks for the package of an unknown version only when told to', () => {
  expect(buildCheckPackages('', 'a')).toEqual([]);
  expect(buildCheckPackages('', 'a', true)).toEqual([{ contentId: 'a', contentVersion: '0.0.0.0' }]);
});

// Leading zeros and the suffix make no difference, so one report satisfies both spellings of the
// target.
it.each(['40.102.2.0', '40.102.002.00.ht0'])('a text without a number does not count as %s', (target) => {
  expect(['40.102.002.00.ht0', 'unknown'].map((told) => isInstalled(told, target))).toEqual([true, false]);
});

it.each(['V2.0.0', '2_0_0', '2.0.ht0'])('a machine with 1.4.2 has not installed %s', (target) => {
  expect(['V1.4.2', 'V2.0.0'].map((told) => isInstalled(told, target))).toEqual([false, true]);
});

// Each refused case changes one condition: a local link is added, or the failure is no timeout.
// For the scans, at 200,000 an age of 170,000 still holds and 170,001 has expired.
it('takes a lost answer for delivered only through the cloud alone', () => {
  const failure = new Error('wsRequest timeout: M9039');
  expect(isCloudOnlyTimeout({ isCloudConnected: true }, failure)).toBe(true);
  expect(isCloudOnlyTimeout({ isCloudConnected: true, isLocalConnected: true }, failure)).toBe(false);
  expect(isCloudOnlyTimeout({ isCloudConnected: true }, 'refused')).toBe(false);
  // The last scan began before the clock was set back.
  expect([0, 30_000, 29_999, 900_000].map((start) => isAccessoryScanExpired(start, 200_000))).toEqual([
    true,
    false,
    true,
    true,
  ]);
});
