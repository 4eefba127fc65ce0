/*
 * Checks that switching the shared dark-mode flag redraws the pictures that depend on the theme,
 * and that guides and covers match the model. The pictures are computed from that flag, so reading
 * them before and after the switch gives two sets to compare.
 */
import { afterEach, expect, it } from 'vitest';
import { DarkModeManager } from '@/main/shell/theme/dark-mode-manager';
import { commonDeviceIcons, coverOf, deviceAssetsByModel } from './device-assets';

const { isDarkMode } = DarkModeManager;

// The flag outlives a test. Left on, the next comparison would start dark and find every picture
// unchanged.
afterEach(() => {
  isDarkMode.value = false;
});

const THEMELESS = [
  'defaultIcon',
  'deviceEmptyIcon',
  'netErrorImageIcon',
  'deviceNotFoundIcon',
  'noDeviceFoundIcon',
  'cover',
  'calibrationStepResult',
];

it.each(['LR320', 'QB7', 'PV230'])('redraws the pictures of a %s with the theme', (model) => {
  const light = { ...commonDeviceIcons.value, ...deviceAssetsByModel.value[model] };
  isDarkMode.value = true;
  const dark = { ...commonDeviceIcons.value, ...deviceAssetsByModel.value[model] };
  const unchanged = Object.keys(light).filter((key) => light[key as 'cover'] === dark[key as 'cover']);
  // Filtered because `calibrationStepResult` is present only for a model with that guide.
  expect(unchanged.sort()).toEqual(THEMELESS.filter((key) => key in light).sort());
});

it('knows which guides a model has', () => {
  const { LR320, LR310, PV210 } = deviceAssetsByModel.value;
  expect([LR320, LR310, PV210].map((assets) => assets?.smartPaperPlaceGuide !== undefined)).toEqual([
    true,
    false,
    false,
  ]);
  expect(PV210).toMatchObject({ processHint: expect.any(String), waitingIcon: expect.any(String) });
  expect(PV210).not.toHaveProperty('ready');
});

it('has no cover for an unknown model', () => {
  expect(coverOf('HN690')).toBe('');
});
