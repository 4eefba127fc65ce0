/*
 * Tests the LR390 camera on a fake laser that records its requests in order in `told`. The tests
 * cover the measured height and its zero, the state in which the blue laser and the lights are
 * left, and when photos are sharpened. As the camera sleeps while it works, the tests that measure
 * start the action, run the fake timers to their end and only then await the result.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { sleepPhone } from '@/common/fake-sleep';
import { createFakeLaser, useFakePage } from '../laser/fake-laser';
import { Lr390Ext } from './lr390-ext';

useFakePage({ isNative: true });
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

type Call = { data?: Record<string, unknown>; params?: Record<string, unknown> };

/** A machine with its lights at 30 and 60 %, and what it is told. */
function createLaser(measured: object = { code: 0, data: { measure_z: 12.5 } }, { isFull = false } = {}) {
  // Stands for the photo file on the phone. It starts as true, like a photo left over from an
  // earlier measurement.
  let hasPhoto = true;
  const told: [string, unknown][] = [];
  // Notes the `data` of a call, or its `params` if it has no data.
  const note = (name: string) => (call?: Call) => void told.push([name, call?.data ?? call?.params]);
  const ext = createFakeLaser<Lr390Ext>(Lr390Ext, {
    apis: {
      ...Object.fromEntries(
        ['setSharpness', 'exposure', 'turnLight', 'controlLed', 'controlLaserHead'].map((n) => [n, note(n)]),
      ),
      captureGlobalImage: () => {
        told.push(['photo', undefined]);
        return new Blob(['x']);
      },
    },
    deviceContext: {
      fileHelper: {
        async writeData() {
          // On a full phone the write succeeds but creates nothing, so an old photo stays and a
          // removed one stays gone.
          hasPhoto ||= !isFull;
        },
        async removeSync() {
          hasPhoto = false;
        },
      },
      zqm: { lr340MeasureLOCALSync: async () => (hasPhoto ? measured : { code: -1 }) },
    },
  });
  ext.deviceInfo = { fillLightBrightFront: 30, fillLightBrightBack: 60, globalOffsetZ: 0.5 };
  const last = (name: string) => told.findLast(([call]) => call === name)?.[1];
  /** What the lights are at in the end, in the machine's units. */
  const lights = () => Object.assign({}, ...told.filter(([n]) => n === 'turnLight').map(([, data]) => data));
  return { ext, told, last, lights };
}

/**
 * Converted by the device's own function, so that the expected values follow its scale.
 */
const inMachineUnits = (ext: Lr390Ext) => ({
  front: ext.utils.convertingLight(30),
  back: ext.utils.convertingLight(60),
});

// The fake measures 12.5 and the zero is at 0.5, so the height is 12. During calibration the zero
// is not subtracted, which leaves 12.5.
test.each([
  [false, 12],
  [true, 12.5],
])('measures the height; while its zero is calibrated: %s', async (isCalibrating, height) => {
  const { ext } = createLaser();
  const measuring = ext.camera.preciseFocus(isCalibrating);
  await vi.runAllTimersAsync();
  expect(await measuring).toBe(height);
});

// Passes only if the old photo is removed before the new one is written. Then the fake finds no
// photo and answers with code -1, which ends as a failed focus.
test('measures no height on the last photo when a full phone only calls the new one written', async () => {
  const { ext } = createLaser(undefined, { isFull: true });
  // The expectation is attached before the timers run, as the rejection would otherwise come while
  // nothing handles it.
  const measuring = expect(ext.camera.preciseFocus()).rejects.toThrow('autoFocusFail');
  await vi.runAllTimersAsync();
  await measuring;
});

test('measures from the zero that another phone has calibrated, of which the machine need not tell', async () => {
  const { ext } = createLaser();
  // The settings are read again beside the measurement, so 2.5 replaces the stored 0.5 and the
  // height is 12.5 - 2.5 = 10.
  Object.assign(ext.apis!, { getConfigs: async () => ({ globalOffsetZ: 2.5 }) });
  const measuring = ext.camera.preciseFocus();
  await vi.runAllTimersAsync();
  expect(await measuring).toBe(10);
});

// 120 is the power for measuring, and 0 is sent when the light goes off after it. Without a
// cancel, the laser ends at the safe power of 10.
test.each([
  { leftAt: undefined, power: 10 },
  { leftAt: 120, power: 0 },
  { leftAt: 0, power: 0 },
])(
  'after a measurement the blue laser is a pointer, or off when the machine was left as it got the power $leftAt',
  async ({ leftAt, power }) => {
    const { ext, told, last } = createLaser();
    ext.deviceInfo = { safePower: 10, customFocusPower: 120 };
    // Bound before the spy takes its place, so that the mock can still call the real method.
    const setPower = ext.control.setBlueLaserHeadPower.bind(ext.control);
    vi.spyOn(ext.control, 'setBlueLaserHeadPower').mockImplementation(async (value) => {
      await setPower(value);
      // Cancels only after the machine has got the power, the moment at which a light could be
      // left burning.
      if (value === leftAt) ext.runs.cancel(new Error('left'));
    });
    const measuring = ext.camera.preciseFocus().catch(() => 'left');
    await vi.runAllTimersAsync();
    await measuring;
    // Proves that the laser was lit at all, as a last power of 0 alone would not show that.
    expect(told).toContainEqual(['controlLaserHead', expect.objectContaining({ value: 120 })]);
    expect(last('controlLaserHead')).toMatchObject({ value: power });
  },
);

test('the blue laser stays dark when the phone has slept since the focus was ordered', async () => {
  const { ext, told } = createLaser();
  ext.deviceInfo = { safePower: 10, customFocusPower: 120 };
  // The phone sleeps between the order and the focus, so `measureHeight` refuses before it sends
  // anything and `told` stays empty.
  const focusing = ext.runs.move(() => {
    sleepPhone(45);
    return ext.camera.preciseFocus();
  });
  const refused = expect(focusing).rejects.toMatchObject({ name: 'OrderLapsed' });
  await vi.runAllTimersAsync();
  await refused;
  expect(told).toEqual([]);
});

// Two ways to fail: an error code, and a success that carries no height.
test.each([{ code: 1 }, { code: 0, data: { measure_z: null } }])(
  'a measurement that fails with %j leaves the lights as the user has set them',
  async (measured) => {
    const { ext, last, lights } = createLaser(measured);
    const measuring = expect(ext.camera.preciseFocus()).rejects.toThrow('autoFocusFail');
    await vi.runAllTimersAsync();
    await measuring;
    expect(lights()).toMatchObject(inMachineUnits(ext));
    expect(last('exposure')).toMatchObject({ exp: 0, stream: '1' });
    expect(last('controlLed')).toMatchObject({ action: 'on' });
  },
);

test('the photo of the blue frame leaves the lights as the user has set them, also when it fails', async () => {
  const { ext, last, lights } = createLaser();
  vi.spyOn(ext.camera, 'onlyGetBgImg').mockRejectedValue(new Error('no photo'));
  await expect(ext.camera.calibrationComposeForPassThrough()).rejects.toThrow('no photo');
  expect(lights()).toMatchObject(inMachineUnits(ext));
  expect(last('controlLed')).toMatchObject({ action: 'on' });
  // The camera must also count as free again after a failed photo.
  expect(ext.camera.takingPhoto).toBe(false);
});

test('a photo is sharpened only when it asks for it', async () => {
  const { ext, told } = createLaser();
  for (const useSharpness of [true, undefined]) {
    const photo = ext.camera.takeGlobalPhoto({ useSharpness });
    await vi.runAllTimersAsync();
    await photo;
  }
  const steps = told.map(([name, data]) => (name === 'photo' ? name : (data as Call['data'])?.sharpness));
  // With sharpening, 170 goes out before the photo and 0 after it. Without it, 0 is sent both
  // times.
  expect(steps).toEqual([170, 'photo', 0, 0, 'photo', 0]);
});
