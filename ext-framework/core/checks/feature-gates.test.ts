/*
 * Pins what is reported for a gated feature: the package version counts before the plain one, and
 * an empty version or an unlisted model gives no entry rather than false.
 */
import { expect, test } from 'vitest';
import { allFeatureSupports } from './feature-gates';

test.each([
  ['SabloMax', { version: '40.52.020.00.ht1' }, { factoryReset: true }],
  ['SabloMax', { version: '40.52.017.00.ht0' }, { factoryReset: false }],
  ['SabloMax', { version: '1', firmware: { package_version: '40.52.018.00.ht0' } }, { factoryReset: true }],
  ['SabloMax', { version: '' }, {}],
  ['PV210', { version: '40.99.0.0' }, {}],
])('%s with %j supports %j', (id, deviceInfo, features) => {
  expect(allFeatureSupports({ id, deviceInfo })).toEqual(features);
});
