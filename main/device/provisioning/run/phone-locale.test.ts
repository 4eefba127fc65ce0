/*
 * Checks that regionCode takes a two-letter region from the browser's language and otherwise falls
 * back to US.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { regionCode } from './phone-locale';

afterEach(() => vi.unstubAllGlobals());

test.each([
  ['de-AT', 'AT'],
  ['zh-Hans-CN', 'CN'],
  ['es-419', 'US'],
  ['de', 'US'],
  ['', 'US'],
])('the region of %j is %s', (language, region) => {
  vi.stubGlobal('navigator', { language });
  expect(regionCode()).toBe(region);
});
