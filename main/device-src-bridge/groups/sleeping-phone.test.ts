/*
 * Checks which calls are refused when they were held while the phone slept, and which still go
 * through. Each test loads a fake device, moves the clock a minute ahead, makes the call and then
 * looks at both the answer and the spies. What begins or changes something must answer "asleep"
 * and leave its spy untouched, while what ends or prevents something must still reach the device.
 * The order matters: the device is loaded at the real time, and only then does `wakePhone` make
 * the gap.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { able, modelOf, startSurface } from './fake-surface';

/**
 * One surface serves all tests, so each of them has to load its own device first.
 */
const { call, load } = await startSurface();

function wakePhone(): void {
  // The spy still passes through to the real clock while the argument is worked out, so the new
  // time is the real one plus 60,000 ms. From then on the clock stands still at that value.
  const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 60_000);
  // Also runs after a failed test; otherwise the shifted clock would leak into the tests that
  // follow.
  onTestFinished(() => void clock.mockRestore());
}

test('a film print that was made when the phone fell asleep is sent, but not started', async () => {
  const [startRipProcessForKws, startProcess] = [vi.fn(), vi.fn()];
  const appContext = { formatMsg: (key: string) => key };
  load(able({ appContext, processManager: { startRipProcessForKws, startProcess } }));
  wakePhone();
  expect((await call('pv/startRipProcessForKws', {})).code).toBe('SUCCESS');
  // Same device and same clock as the call before, so only the kind of call explains the different
  // answer.
  expect((await call('pm/startProcess', {})).msg).toContain('asleep');
  expect(startRipProcessForKws).toHaveBeenCalledOnce();
  expect(startProcess).not.toHaveBeenCalled();
});

test('a tap that was held during a sleep of the phone ends the frame of focus marks, but begins none', async () => {
  const frame = { isRunning: false };
  const focusWalkBorder = vi.fn();
  const appContext = { formatMsg: (key: string) => key };
  load(able({ instanceId: 'A', appContext, frame, focusWalkBorder }));
  await call('lr/focusReset');
  wakePhone();
  expect((await call('lr/focusWalkBorder')).msg).toContain('asleep');
  expect(focusWalkBorder).not.toHaveBeenCalled();
  // The loaded device holds this very object, so the change makes its frame run without a new
  // load. The same call now ends the frame and is let through.
  frame.isRunning = true;
  expect((await call('lr/focusWalkBorder')).code).toBe('SUCCESS');
  expect(focusWalkBorder).toHaveBeenCalledOnce();
});

// For some of these the value decides: `autoStart` true, the action "start" and the lid check set
// to false are refused. The opposite values of the first two are tested at the end.
test.each([
  ['ew/setSelect', { type: 'hotpress', select: 2 }],
  ['ew/setSelectAndConfig', { type: 'hotpress', select: 2, material: [{ index: 2, Temp: 220 }] }],
  ['ew/setProcessConfigs', { parType: 'hotpress', configs: { select: 2 } }],
  ['ew/setAutoStart', { type: 'hotpress', autoStart: true }],
  ['ew/setFramePreHeatTime', { framePreHeatTime: 900 }],
  ['ew/deleteMaterial', { type: 'hotpress', id: 1 }],
  ['ew/clearDeviceData', undefined],
  ['ew/updateFirmware', { updateInfo: {} }],
  ['fennowm/resetFactory', undefined],
  ['fennowm/startFirmwareUpdate', undefined],
  ['cm420/clearDeviceData', undefined],
  ['cm420/startFirmwareUpdate', { updateInfo: {} }],
  ['pv/resetFactory', undefined],
  ['pv/startFirmwareUpdate', undefined],
  ['pv/startHeating', { headType: 0 }],
  ['lr/calibSetOffset', { redX: 0, redY: 0, blueX: 0, blueY: 0 }],
  ['lr/calibV2Save', { uv: { x: 0, y: 0 }, blue: { x: 0, y: 0 } }],
  ['lr/setPowerResume', { action: 'start' }],
  ['lr/replaceWalkBorder', { source: 'M0 0H9V9Z' }],
  ['lr310/replaceWalkBorder', { gcode: 'G1X9' }],
  ['updateFirmware', { updateInfo: {} }],
  ['startAccessoryFirmwareUpdate', {}],
  ['setPurifierGear', { level: 0 }],
  ['deletePurifier', {}],
  ['fennowm/setFlameAlarm', { value: 0 }],
  ['lr310/setGapCheck', { value: false }],
])('%s does nothing when it was held during a sleep of the phone', async (url, payload) => {
  // "lr310/setGapCheck" gives the family "lr310" and the method "setGapCheck". "updateFirmware"
  // has no slash, so `method` is undefined and the family serves as the name.
  const [family, method] = url.split('/') as [string, string?];
  const change = vi.fn();
  const methods = { [method ?? family]: change };
  const appContext = { formatMsg: (key: string) => key };
  // The same spy sits under `apis` and on the extension itself. A family that `modelOf` does not
  // list is tested as a CM420.
  load(able({ id: modelOf[family] ?? 'CM420', appContext, apis: methods, ...methods }));
  wakePhone();
  expect((await call(url, payload)).msg).toContain('asleep');
  expect(change).not.toHaveBeenCalled();
});

test('a held tap does not continue a job after a flame once the user has left the machine', async () => {
  const continueProcessingAfterFlame = vi.fn();
  const deviceErrorManager = { flameAt: 1, hasFlame: true };
  const appContext = { formatMsg: (key: string) => key };
  // The first argument stays undefined: no device is current, and the machine is only given as the
  // second one.
  load(undefined, { id: 'CM420', appContext, deviceErrorManager, continueProcessingAfterFlame });
  wakePhone();
  expect((await call('cm420/continueProcessingAfterFlame')).msg).toContain('asleep');
  expect(continueProcessingAfterFlame).not.toHaveBeenCalled();
});

test.each([
  ['lr/setPowerResume', { action: 'cancel' }, undefined],
  ['ew/setAutoStart', { type: 'hotpress', autoStart: false }, 'EW550'],
])(
  '%s with %o prevents a start, so it is carried out even when it was held during a sleep of the phone',
  async (url, payload, id) => {
    // One spy stands under both method names, so the same body serves both rows; each row calls
    // just one of them.
    const change = vi.fn();
    const methods = { setPowerResume: change, setAutoStart: change };
    load({ id, apis: methods, ...methods, appContext: { formatMsg: (key: string) => key } });
    wakePhone();
    await call(url, payload);
    // The answer is not looked at; what counts is that the device was reached exactly once.
    expect(change).toHaveBeenCalledOnce();
  },
);
