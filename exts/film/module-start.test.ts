/*
 * Starts the module under different debug settings and checks what it publishes. A defined global
 * decides alone, even when it is false; the stored value counts only without one.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { mockupPreviewConfig, startFilmModule } from './module-start';

vi.mock('./colour/color-converter', () => ({
  ColorConverter: { getInstance: () => ({ initialized: true }) },
}));
afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

const published = () => (globalThis as { MOCKUP_PREVIEW_CONFIG?: unknown }).MOCKUP_PREVIEW_CONFIG;

it.each([
  [undefined, null, undefined],
  [undefined, 'true', mockupPreviewConfig],
  [false, 'true', undefined],
  [true, null, mockupPreviewConfig],
])('with the global %s and the stored %s, the mockup can be tried: %#', (global, stored, config) => {
  // Stubbed first, so that `unstubAllGlobals` also removes what the module assigns here.
  vi.stubGlobal('MOCKUP_PREVIEW_CONFIG', undefined);
  vi.stubGlobal('debugMockup', global);
  vi.stubGlobal('localStorage', { getItem: () => stored });
  const log = vi.spyOn(console, 'log').mockReturnValue();
  const { printCanvasBanner } = startFilmModule();
  expect(published()).toBe(config);
  // Starting has already printed the banner, and a second call must stay silent.
  log.mockClear();
  printCanvasBanner('2.14.2');
  expect(log).not.toHaveBeenCalled();
});
