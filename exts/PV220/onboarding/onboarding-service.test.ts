/*
 * Tests how the set-up of a new printer is resumed and offered, with a fake printer that records
 * what it tells the app. Each test gets its own printer and service from `createOnboarding`, feeds
 * in device info, and checks either the decision or the recorded events.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { readBaseConfig } from '../api/answers';
import { createMovingPrinter } from '../fake-moving-printer';
import type { UvInfo } from '../uv-info';
import type { UvPrinter } from '../uv-printer';
import { OnboardingService } from './onboarding-service';

afterEach(() => vi.unstubAllGlobals());

/**
 * A new `device` object stands for a new connection, so calling this again lets the set-up be
 * offered once more.
 */
const connect = (ext: UvPrinter) => Object.assign(ext, { device: {} });

function createOnboarding(info: UvInfo, appType = 'vyx') {
  const { ext, told } = createMovingPrinter();
  Object.assign(ext.appContext, { appType });
  ext.updateDeviceInfo(info);
  connect(ext);
  return { ext, told, onboarding: new OnboardingService(ext) };
}

const segments = ['inkGuide', 'init', 'scanAlign'];
const all = { guideStep: 6, initCaliComplete: true, cisAlignCaliComplete: true };
const none = { action: 'none', segments: [], focus: '' };

// Step 5 gives the welcome even with both calibrations done. From step 6 on, the focus is the
// first one missing, `init` before `scanAlign`.
test.each<[UvInfo, string, object]>([
  [{ ...all, guideStep: 5 }, 'vyx', { action: 'welcome', segments: [], focus: '' }],
  [{ guideStep: 6 }, 'vyx', { action: 'resume', segments, focus: 'init' }],
  [{ ...all, cisAlignCaliComplete: false }, 'vyx', { action: 'resume', segments, focus: 'scanAlign' }],
  [all, 'vyx', none],
  [{ guideStep: 0 }, 'kws', none],
])('a printer with %o in the app "%s" goes on with %o', async (info, appType, expected) => {
  expect(await createOnboarding(info, appType).onboarding.decide()).toEqual(expected);
});

test.each([
  ['its progress', { guideStep: 0 }],
  ['none of it, as nobody has begun', readBaseConfig({})],
])(
  'the set-up is offered once on each connection, but only for a printer that has reported %s',
  (_, settings) => {
    // Begins without any progress, so the first call must stay silent and must not use up the
    // offer for this connection.
    const { ext, told, onboarding } = createOnboarding({});
    onboarding.emitAutoStartIfNeeded();
    expect(told).not.toHaveBeenCalled();
    ext.updateDeviceInfo(settings);
    for (let count = 0; count < 2; count++) onboarding.emitAutoStartIfNeeded();
    expect(told.mock.calls).toEqual([['ext:onboarding:auto', {}]]);
    connect(ext);
    onboarding.emitAutoStartIfNeeded();
    expect(told).toHaveBeenCalledTimes(2);
  },
);
