/*
 * Checks how reports change a laser's state and which alarms they raise, from the raw message to
 * the visible result. A fake laser is fed through its real entry points, deviceCmdParsing for the
 * LAN and deviceMqttMsgParsing for the cloud; then its deviceInfo, its flags or a spy on its
 * output is read. Several tests tell the same thing by both channels and expect the same outcome.
 * Alarms that the machine keeps are tested through getError, often with several readings or app
 * starts that share one list or one storage.
 */
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { createFakeStorage } from '@/ext-framework/contract/fake-storage';
import type { ReportedState } from '@/ext-framework/contract/machine-state';
import { ProcessingTaskStore } from '@/ext-framework/contract/task-store';
import { LR330Ext } from '../../LR330/lr330-ext';
import { LR360Ext } from '../../LR360/lr360-ext';
import { uvLaserErrors } from '../../LR390/alarms';
import { Lr390Ext } from '../../LR390/lr390-ext';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { SabloMaxExt } from '../device/sablo-max-ext';
import { createFakeLaser, useFakePage } from '../fake-laser';

type Info = Record<string, unknown>;

useFakePage();

let ext: SabloMaxExt;
beforeEach(() => {
  // A new laser for each test, because task ids, flags and states outlast a single report.
  ext = createFakeLaser(SabloMaxExt);
});

/** A report as the machine sends it. */
function hear(laser: SabloMaxDevice, text: string): void {
  laser.deviceCmdParsing({ data: JSON.parse(text) });
}
/**
 * JSON.stringify leaves out an undefined info, so notice('GAP', 'CLOSE') is a report without that
 * key and not one with a null.
 */
const notice = (module: string, type: string, info?: unknown) =>
  JSON.stringify({ level: 'notice', module, type, info });

describe('the state follows the machine', () => {
  // Each row holds the state before, the report and the state after. The info tells a job from a
  // frame: a record with a taskId leads to START_PROCESS, the word 'framing' to FRAME_WORKING. The
  // blank before P_WORKING must be trimmed, and 'constructor' must not be found as an inherited
  // property of a lookup table. An idle machine must not wipe out FINISH_PROCESS, nor a finished
  // one CANCEL_PROCESS, as the user still has to see them.
  it.each([
    ['IDLE', notice('STATUS_CONTROLLER', 'WORK_PREPARED', { taskId: 't1' }), 'BEFORE_START'],
    ['BEFORE_START', notice('STATUS_CONTROLLER', 'WORK_STARTED', { taskId: 't1' }), 'START_PROCESS'],
    ['START_PROCESS', notice('STATUS_CONTROLLER', 'WORK_PAUSED'), 'PAUSE_PROCESS'],
    ['START_PROCESS', notice('STATUS_CONTROLLER', 'WORK_STOPED'), 'CANCEL_PROCESS'],
    ['START_PROCESS', notice('STATUS_CONTROLLER', 'AXIS_HOME_STARTED'), 'START_PROCESS'],
    ['START_PROCESS', notice('STATUS_CONTROLLER', 'FOCUS_STOPED', {}), 'START_PROCESS'],
    ['FRAME_WORKING', notice('STATUS_CONTROLLER', 'FOCUS_STOPED', {}), 'FRAME_WORKING'],
    ['AUTOFOCUS', notice('STATUS_CONTROLLER', 'FOCUS_STOPED', {}), 'IDLE'],
    ['START_PROCESS', notice('STATUS_CONTROLLER', 'HEAT_STOPED', {}), 'START_PROCESS'],
    ['CANCEL_PROCESS', notice('STATUS_CONTROLLER', 'HEAT_STOPED', {}), 'CANCEL_PROCESS'],
    ['HEAT_STARTED', notice('STATUS_CONTROLLER', 'HEAT_STOPED', {}), 'HEAT_STARTED'],
    ['IDLE', notice('STATUS_CONTROLLER', 'WORK_STARTED', 'framing'), 'FRAME_WORKING'],
    ['FRAME_WORKING', notice('STATUS_CONTROLLER', 'MODE_CHANGE', { mode: 'P_WORKING' }), 'FRAME_WORKING'],
    ['FRAME_WORKING', notice('STATUS_CONTROLLER', 'WORK_FINISHED', 'framing'), 'IDLE'],
    ['IDLE', notice('STATUS_CONTROLLER', 'MODE_CHANGE', { mode: ' P_WORKING' }), 'START_PROCESS'],
    ['START_PROCESS', notice('STATUS_CONTROLLER', 'MODE_CHANGE', { mode: 'P_IDLE' }), 'IDLE'],
    ['DISCONNECT', notice('STATUS_CONTROLLER', 'MODE_CHANGE', { mode: 'P_IDLE' }), 'IDLE'],
    ['FINISH_PROCESS', notice('STATUS_CONTROLLER', 'MODE_CHANGE', { mode: 'P_IDLE' }), 'FINISH_PROCESS'],
    ['CANCEL_PROCESS', notice('STATUS_CONTROLLER', 'MODE_CHANGE', { mode: 'P_WORK_DONE' }), 'CANCEL_PROCESS'],
    ['START_PROCESS', notice('STATUS_CONTROLLER', 'MODE_CHANGE', { mode: 'P_WORK_DONE' }), 'FINISH_PROCESS'],
    ['IDLE', notice('STATUS_CONTROLLER', 'MODE_CHANGE', { mode: 'constructor' }), 'IDLE'],
  ])('from %s with %s to %s', (before, report, after) => {
    ext.deviceInfo = { currentStatus: before as ReportedState };
    hear(ext, report);
    expect(ext.deviceInfo.currentStatus).toBe(after);
    // The starting state is set without isInProcessing, so the flag can be compared only where the
    // report has changed the state.
    if (after !== before) expect(ext.deviceInfo.isInProcessing).toBe(ext.isInProcessing);
  });

  // None of these states is a job in progress with a known id, so P_IDLE may end them. With a
  // known id HEAT_STARTED stays, as a later test shows.
  it.each<ReportedState>([
    ...(['SLEEP', 'MEASURE', 'AUTOFOCUS', 'UPGRADE', 'error'] as const),
    ...(['HEAT_STARTED', 'HEAT_STOPED'] as const),
  ])('%s gives way to an idle machine', (currentStatus) => {
    ext.deviceInfo = { currentStatus };
    hear(ext, notice('STATUS_CONTROLLER', 'MODE_CHANGE', { mode: 'P_IDLE' }));
    expect(ext.deviceInfo.currentStatus).toBe('IDLE');
  });

  it('a frame that begins, or goes on after a pause, and tells its mode first does not pass for a job', async () => {
    ext.deviceInfo = { currentStatus: 'IDLE' };
    // From here on a frame is due. That is what lets the laser doubt that the next P_WORKING means
    // a job.
    await ext.delivery.orderFrame(ext.delivery.beginFrame(), async () => undefined);
    // The first round is the beginning of the frame, the second its continuation, because each
    // round ends with a pause. The second P_WORKING therefore has to leave IDLE as well.
    for (let part = 1; part <= 2; part++) {
      hear(ext, notice('STATUS_CONTROLLER', 'MODE_CHANGE', { mode: 'P_WORKING' }));
      expect(ext.deviceInfo.currentStatus).toBe('IDLE');
      hear(ext, notice('STATUS_CONTROLLER', 'WORK_STARTED', 'framing'));
      expect(ext.deviceInfo.currentStatus).toBe('FRAME_WORKING');
      hear(ext, notice('STATUS_CONTROLLER', 'WORK_PAUSED', 'framing'));
    }
  });

  it('a job of another phone that begins in place of a due frame is shown, though only its mode is told', async () => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    // The machine itself answers that a job is running. This answer has to settle what P_WORKING
    // means, since that mode fits a frame as well as a job.
    const laser = createFakeLaser(SabloMaxExt, {
      apis: { deviceInfo: () => ({ currentStatus: 'START_PROCESS' }) },
    });
    await laser.delivery.orderFrame(laser.delivery.beginFrame(), async () => undefined);
    hear(laser, notice('STATUS_CONTROLLER', 'MODE_CHANGE', { mode: 'P_WORKING' }));
    // The correction may come with a delay, so the faked clock runs on for five seconds.
    await vi.advanceTimersByTimeAsync(5000);
    expect(laser.deviceInfo.currentStatus).toBe('START_PROCESS');
  });

  it('a job whose id is known does not end with an idle machine', () => {
    // The blanks around the id are there on purpose: it must be kept as 't1'.
    hear(ext, notice('STATUS_CONTROLLER', 'WORK_STARTED', { taskId: ' t1 ' }));
    hear(ext, notice('STATUS_CONTROLLER', 'MODE_CHANGE', { mode: 'P_IDLE' }));
    expect([ext.deviceInfo.currentStatus, ext.realtimeTaskId]).toEqual(['START_PROCESS', 't1']);
    hear(ext, notice('STATUS_CONTROLLER', 'HEAT_STARTED', {}));
    // The warm-up belongs to the same job, whose id is still known, so the idle mode must not end
    // it either.
    hear(ext, notice('STATUS_CONTROLLER', 'MODE_CHANGE', { mode: 'P_IDLE' }));
    expect(ext.deviceInfo.currentStatus).toBe('HEAT_STARTED');
    // Only the reported end closes the job, and it clears the id, so that a later idle mode is
    // believed again.
    hear(ext, notice('STATUS_CONTROLLER', 'WORK_FINISHED', { taskId: 't1' }));
    expect([ext.deviceInfo.currentStatus, ext.realtimeTaskId]).toEqual(['FINISH_PROCESS', '']);
  });

  it('a job is finished whose end names it otherwise than its start', () => {
    hear(ext, notice('STATUS_CONTROLLER', 'WORK_STARTED', { taskId: 't1' }));
    // The ids 't1' and 't1_1' differ, yet the end must count; otherwise the job would seem to run
    // forever.
    hear(ext, notice('STATUS_CONTROLLER', 'WORK_FINISHED', { taskId: 't1_1' }));
    expect(ext.deviceInfo.currentStatus).toBe('FINISH_PROCESS');
  });

  it('the result of a finished job does not hide that the laser warms up for the next one', () => {
    hear(ext, notice('STATUS_CONTROLLER', 'WORK_FINISHED', { taskId: 't1' }));
    // The result comes after the end and names the same job. It must not leave anything behind
    // that makes the next warm-up look like a part of that job.
    hear(ext, notice('WORK_RESULT', 'WORK_FINISHED', { result: 'success', taskId: 't1' }));
    hear(ext, notice('STATUS_CONTROLLER', 'HEAT_STARTED', {}));
    expect([ext.deviceInfo.currentStatus, ext.isInGrave]).toEqual(['HEAT_STARTED', false]);
    // In the table above HEAT_STARTED was merely assigned and stays. Here the warm-up was
    // reported, so its end is shown.
    hear(ext, notice('STATUS_CONTROLLER', 'HEAT_STOPED', {}));
    expect(ext.deviceInfo.currentStatus).toBe('HEAT_STOPED');
  });

  it.each([
    ['t1', 'FINISH_PROCESS'],
    ['t2', 'START_PROCESS'],
  ])('the result of %s leaves %s', (taskId, status) => {
    // The app's own job is t1. A late result of t2 belongs to another job and must leave the
    // running one alone.
    vi.spyOn(ext.processManager, 'getProcessingState').mockReturnValue({ taskId: 't1' } as never);
    ext.deviceInfo = { currentStatus: 'START_PROCESS' };
    hear(ext, notice('WORK_RESULT', 'WORK_FINISHED', { result: 'success', taskId }));
    expect(ext.deviceInfo.currentStatus).toBe(status);
  });
});

// The LR360 reports the cancelling under the module LASER_HEAD, the other two under a module of
// its own, so each model needs its own row.
it.each<[string, unknown, string]>([
  ['LR330', LR330Ext, notice('MEASURE_CANCEL', 'VALUE_CHANGE')],
  ['LR360', LR360Ext, notice('LASER_HEAD', 'MEASURE_CANCEL')],
  ['LR390', Lr390Ext, notice('MEASURE_CANCEL', 'VALUE_CHANGE')],
])('a measurement that an %s cancels ends no frame that has begun since', (_, Laser, report) => {
  const laser = createFakeLaser<SabloMaxDevice>(Laser as typeof SabloMaxDevice);
  const stateAfter = (currentStatus: ReportedState) => {
    laser.deviceInfo = { currentStatus };
    hear(laser, report);
    return laser.deviceInfo.currentStatus;
  };
  // MEASURE becomes IDLE, but a frame that was started after the measurement goes on. This is the
  // guard in onMeasureCancelled.
  expect([stateAfter('MEASURE'), stateAfter('FRAME_WORKING')]).toEqual(['IDLE', 'FRAME_WORKING']);
});

describe('what reports change', () => {
  // The heights rest on a lower limit of 8: 10.25 gives 2.25, so the LAN keeps more than one
  // decimal, 3 lies below the plane and gives 0, and 10.1 must not show the noise of the
  // subtraction. Only the fields named in a row are compared.
  it.each<[string, Info]>([
    [notice('FILL_LIGHT', 'VALUE_CHANGE', 138), { fillLight: 51 }],
    [notice('LASER_HEAD', 'MODE_CHANGE', { z: 10.25 }), { thickness: 2.25 }],
    [notice('LASER_HEAD', 'MODE_CHANGE', { z: 3 }), { thickness: 0 }],
    [notice('LASER_HEAD', 'MODE_CHANGE', { z: 10.1 }), { thickness: 2.1 }],
    [notice('GAP', 'CLOSE'), { gapClose: true }],
    [notice('MACHINE_LOCK', 'OPEN'), { UsbKeyLockStatus: false }],
    [notice('LASER_HEAD', 'PREPARED'), { laserReady: true }],
    [notice('MACHINE_INFO', 'VALUE_CHANGE', { deviceName: 'Mine' }), { name: 'Mine', deviceName: 'Mine' }],
    [
      notice('DEVICE_CONFIG', 'VALUE_CHANGE', { fillLightBrightness: 255, gapCheck: true }),
      { fillLight: 100, fillLightBrightness: 255, gapCheck: true },
    ],
  ])('%s', (report, info) => {
    hear(ext, report);
    expect(ext.deviceInfo).toMatchObject(info);
  });

  it('of two lights only those that are told', () => {
    const lr360 = createFakeLaser(LR360Ext);
    hear(lr360, notice('FILL_LIGHT', 'VALUE_CHANGE', { front: 138, back: 138 }));
    // After this report the front is at 100 and the back still at its old value. The next one has
    // null for the front, which changes nothing, and 0 for the back, which is a real value and
    // turns it off.
    hear(lr360, notice('FILL_LIGHT', 'VALUE_CHANGE', { front: 255 }));
    hear(lr360, notice('FILL_LIGHT', 'VALUE_CHANGE', { front: null, back: 0 }));
    expect(lr360.deviceInfo).toMatchObject({
      fillLightBrightFront: 100,
      fillLightBrightBack: 0,
      fillLight: 0,
    });
  });

  // 0 is an offset like any other and must be stored, whereas null and a missing field leave the
  // 1.2 in place. A plain test for truth would fail the first row.
  it.each([
    [{ globalOffsetZ: 0 }, 0],
    [{ globalOffsetZ: null }, 1.2],
    [{}, 1.2],
  ])('after the camera reports %o the offset is %d', (info, globalOffsetZ) => {
    const ways = [
      () => hear(ext, notice('CAMERA', 'VALUE_CHANGE', info)),
      () => ext.deviceMqttMsgParsing({ url: '/camera/value', data: { info } }),
    ];
    for (const tell of ways) {
      // Set again for each way, so that the second can't pass on what the first has stored.
      ext.deviceInfo = { globalOffsetZ: 1.2 };
      tell();
      expect(ext.deviceInfo.globalOffsetZ).toBe(globalOffsetZ);
    }
  });

  it('the cloud rounds the height and tells the native side', () => {
    const emit = vi.spyOn(ext, 'emitExtMsg');
    // The cloud keeps one decimal: 10.26 - 8 is 2.26, shown as 2.3. The native side still gets the
    // exact z.
    ext.deviceMqttMsgParsing({ url: '/laser_head/value', data: { info: { z: 10.26 } } });
    expect(ext.deviceInfo.thickness).toBe(2.3);
    expect(emit).toHaveBeenCalledWith('ext:laserHead:z', { z: 10.26, thickness: 2.3 });
    // The blank mode must be skipped without an error. The status after it has no info at all,
    // which the handler replaces with an empty record, and it still starts the job.
    ext.deviceMqttMsgParsing({ url: '/work/mode', data: { info: { mode: ' ' } } });
    ext.deviceMqttMsgParsing({ url: '/device/status', data: { type: 'WORK_STARTED' } });
    expect(ext.deviceInfo.currentStatus).toBe('START_PROCESS');
  });

  it('the native screens follow the head in the LAN, too', () => {
    const emit = vi.spyOn(ext, 'emitExtMsg');
    hear(ext, notice('LASER_HEAD', 'MODE_CHANGE', { z: 16 }));
    expect(emit).toHaveBeenCalledWith('ext:laserHead:z', { z: 16, thickness: 8 });
  });

  it('the alignment of another phone has one form, by whichever road it comes', () => {
    const info = { laserOffsetRed: 'M531X1.5Y-2R', ConveyorURate: 0.7459 };
    // The offset arrives as a command text and is kept as a point, with the sign of x turned and
    // that of y kept. The rate of 0.7459 is shown as 100.
    const shown = { laserOffsetRed: { x: -1.5, y: -2 }, ConveyorURate: 100 };
    // A copy is serialized here, and before the cloud's turn the state is set to other values, so
    // the second road has to produce the whole result by itself.
    hear(ext, notice('DEVICE_CONFIG', 'VALUE_CHANGE', { ...info }));
    expect(ext.deviceInfo).toMatchObject(shown);
    ext.deviceInfo = { laserOffsetRed: { x: 0, y: 0 }, ConveyorURate: 50 };
    ext.deviceMqttMsgParsing({ url: '/device/config', data: { info } });
    expect(ext.deviceInfo).toMatchObject(shown);
  });

  it('what a laser reports as null stays as it is known: the check of its lid stays on', () => {
    // A null stored for gapCheck would read as a check that is switched off. beepEnable does
    // change, which proves that the report was taken in and not dropped as a whole.
    const info = { gapCheck: null, laserOffsetRed: null, beepEnable: false };
    const ways = [
      () => hear(ext, notice('DEVICE_CONFIG', 'VALUE_CHANGE', info)),
      () => ext.deviceMqttMsgParsing({ url: '/device/config', data: { info } }),
    ];
    for (const tell of ways) {
      const known = { gapCheck: true, laserOffsetRed: { x: 1, y: 2 } };
      ext.deviceInfo = { ...known, beepEnable: true };
      tell();
      expect(ext.deviceInfo).toMatchObject({ ...known, beepEnable: false });
    }
  });

  it('both sensors of an LR330 must see the lid closed', () => {
    const lr330 = createFakeLaser(LR330Ext);
    // Sends one lid report by either channel and returns the combined answer. The sensors' states
    // carry over from call to call, so the order of the calls below matters.
    const hearLid = ([sensor, type]: (string | undefined)[], isInCloud = false) => {
      if (isInCloud) lr330.deviceMqttMsgParsing({ url: '/gap/status', data: { type, info: sensor } });
      else hear(lr330, notice('GAP', type!, sensor));
      return lr330.deviceInfo.gapClose;
    };
    const words = ['H3 CLOSE', 'MCU CLOSE', 'MCU OPEN'].map((word) => word.split(' '));
    // H3 alone is not enough, MCU completes the pair, and one open sensor is enough to open the
    // lid again.
    expect(words.map((word) => hearLid(word))).toEqual([false, true, false]);
    // H3 is closed, but MCU is still open from the last report. The cloud must therefore not take
    // CLOSE for the whole lid.
    expect(hearLid(['H3', 'CLOSE'], true)).toBe(false);
    // A report without a sensor speaks for all, so the lid is closed. The unknown BACK opens it,
    // but its CLOSE is not believed, so the lid stays open.
    expect([hearLid([undefined, 'CLOSE']), hearLid(['BACK', 'OPEN']), hearLid(['BACK', 'CLOSE'])]).toEqual([
      true,
      false,
      false,
    ]);
  });

  it('of an LR360 with a safety key, too; without one, either opens it', () => {
    const lr360 = createFakeLaser(LR360Ext);
    const hearLid = (sensor: string, type: string) => {
      hear(lr360, notice('GAP', type, sensor));
      return lr360.deviceInfo.gapClose;
    };
    expect([hearLid('MCU', 'CLOSE'), hearLid('RK3562', 'CLOSE'), hearLid('MCU', 'OPEN')]).toEqual([
      true,
      true,
      false,
    ]);
    lr360.md.updateSupport(true);
    // With the key both sensors are needed. RK3562 opens, then MCU closes while RK3562 is still
    // open, and only the last report makes the pair complete.
    expect([hearLid('RK3562', 'OPEN'), hearLid('MCU', 'CLOSE'), hearLid('RK3562', 'CLOSE')]).toEqual([
      false,
      false,
      true,
    ]);
  });
});

describe('alarms', () => {
  // Returns the alarm that the report has raised, or undefined if there was none. The spy replaces
  // onReceiveError, so nothing is shown and no further handling starts.
  const raisedBy = (laser: SabloMaxDevice, report: object) => {
    const raise = vi.spyOn(laser, 'onReceiveError').mockReturnValue();
    hear(laser, JSON.stringify(report));
    return raise.mock.lastCall?.[0];
  };
  const flame = (level: string, info?: object) => ({
    level,
    module: 'FIRE_RECOGNITION',
    type: 'FIND_EXCEPTION',
    info,
  });

  // A mere warning is silent on an idle machine but is told in a job, with level 1 and without a
  // claim that the job was stopped. Fatal and error reports are told in any case. The level 'high'
  // is no number, so it falls back to 2.
  it.each([
    ['IDLE', flame('warning'), undefined],
    ['START_PROCESS', flame('warning', { cola: 1 }), { fireLevel: 1, cola: 1, isProcessAutoStopped: false }],
    ['IDLE', flame('fatal'), { fireLevel: 2, isProcessAutoStopped: true }],
    ['IDLE', flame('error', { level: 'high' }), { fireLevel: 2, isProcessAutoStopped: true }],
  ])('of a flame while %s: %o', (currentStatus, report, alarm) => {
    ext.deviceInfo = { currentStatus: currentStatus as ReportedState };
    const raised = raisedBy(ext, report);
    if (alarm) expect(raised).toMatchObject({ code: 'FIRE_RECOGNITION', ...alarm });
    else expect(raised).toBeUndefined();
  });

  it('tells a possible flame while nobody knows yet what a newly connected machine is at', () => {
    Object.assign(ext, { connected: false });
    ext.deviceInfo = { currentStatus: 'IDLE' };
    expect(raisedBy(ext, flame('warning'))).toBeUndefined();
    // The state is still IDLE, but for the newly connected device it is not confirmed yet. The
    // same report must now be told, since a job may be running.
    ext.device = {} as never;
    expect(raisedBy(ext, flame('warning'))).toMatchObject({ fireLevel: 1 });
  });

  it('tells a possible flame between two steps of a job', () => {
    ext.deviceInfo = { currentStatus: 'IDLE' };
    vi.spyOn(ext, 'isJobAtRest', 'get').mockReturnValue(true);
    expect(raisedBy(ext, flame('warning'))).toMatchObject({ fireLevel: 1 });
  });

  it('names the axes as the firmware does, crosswise', () => {
    const report = { level: 'error', module: 'MOTOR_DRIVER', type: 'ELEMENT_ABNORMAL' };
    // The module MOTOR_DRIVER ends in the alarm of the U axis, whose code is MOTOR_ALL. Whoever
    // makes the names match would show the wrong axis.
    expect(raisedBy(ext, report)).toMatchObject({
      code: 'MOTOR_ALL',
      msg: 'device.error.u_axis_abnormality',
    });
    expect(ext.errorStatus).toEqual({ uAxisAbnormality: true });
  });

  it('kept by the machine only set their flags', async () => {
    const alarm = [{ level: 'warning', module: 'BOARD_FAN', type: 'VALUE_WARNING' }];
    const laser = createFakeLaser(SabloMaxExt, { apis: { getError: () => ({ alarm }) } });
    const raise = vi.spyOn(laser, 'onReceiveError');
    await laser.getError();
    // The flag shows that the handler did run, although its alarm was held back.
    expect(laser.errorStatus).toEqual({ boardFan: true });
    expect(raise).not.toHaveBeenCalled();
  });

  it('kept by the machine are told when they have come in a job while the link was lost', async () => {
    const fan = { level: 'warning', module: 'BOARD_FAN', type: 'VALUE_WARNING' };
    const hot = { level: 'error', module: 'LASER_HEAD', type: 'TMP_HIGH' };
    const alarm = [fan];
    const laser = createFakeLaser(Lr390Ext, { apis: { getError: () => ({ alarm }) } });
    laser.deviceInfo = { currentStatus: 'START_PROCESS' };
    const raise = vi.spyOn(laser, 'onReceiveError').mockReturnValue();
    // The first reading shows what the machine keeps already. The fan's alarm in it is not told,
    // even though a job is running.
    await laser.getError();
    expect(raise).not.toHaveBeenCalled();
    alarm.push(hot);
    // The new alarm is told on the first of these readings and must not be told again on the
    // second. The fan stays silent in both.
    for (const _ of ['back', 'back again']) await laser.getError();
    expect(raise.mock.calls).toEqual([[uvLaserErrors.uvLaserTempHigh]]);

    // An alarm that was reported, and that the machine still keeps although it is over.
    const broken = { ...hot, type: 'ELEMENT_ABNORMAL' };
    alarm.push(broken);
    hear(laser, JSON.stringify(broken));
    hear(laser, notice('LASER_HEAD', 'ELEMENT_RECOVER'));
    // Forgets the calls so far, among them the live report, so that only what the next reading
    // raises is counted.
    raise.mockClear();
    await laser.getError();
    expect(raise).not.toHaveBeenCalled();
  });

  it('kept by the machine are told when they are flames that nobody has heard of', async () => {
    // An empty record must not hide the others.
    const alarm = [null, flame('fatal')];
    let answer = () => alarm;
    const laser = createFakeLaser(SabloMaxExt, { apis: { getError: () => ({ alarm: answer() }) } });
    const raise = vi.spyOn(laser, 'onReceiveError').mockReturnValue();
    const toldAfterReconnecting = async () => {
      await laser.getError();
      return raise.mock.calls.length;
    };
    // A flame is reported while the answer is on its way, which doesn't contain it yet.
    const reportMeanwhile = () => {
      // The answer is a copy made before the flame is added; the list itself would already contain
      // it. The replacement works once, and later readings see the live list again.
      answer = () => {
        const before = [...alarm];
        answer = () => alarm;
        alarm.push(flame('fatal'));
        hear(laser, JSON.stringify(flame('fatal')));
        return before;
      };
    };
    reportMeanwhile();
    // The count runs over the whole test. The live report raises the flame once. The next reading
    // contains it for the first time, but it is the one already told, so the count stays at 1.
    expect([await toldAfterReconnecting(), await toldAfterReconnecting()]).toEqual([1, 1]);
    // This flame was not reported live, so the first reading has to tell it and the second must
    // stay silent: 2 and 2.
    alarm.push(flame('fatal'));
    expect([await toldAfterReconnecting(), await toldAfterReconnecting()]).toEqual([2, 2]);
    alarm.push(flame('fatal'));
    // Told live and kept as well, it counts once and brings the count to 3.
    hear(laser, JSON.stringify(flame('fatal')));
    expect(await toldAfterReconnecting()).toBe(3);
    reportMeanwhile();
    expect([await toldAfterReconnecting(), await toldAfterReconnecting()]).toEqual([4, 4]);
  });

  it('kept by the machine are told also when a phone that has just woken loses the first answers', async () => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const getError = vi.fn<() => object>().mockReturnValueOnce({ alarm: [] });
    const laser = createFakeLaser(SabloMaxExt, { apis: { getError } });
    const raise = vi.spyOn(laser, 'onReceiveError').mockReturnValue();
    await laser.getError();
    const lost = () => Promise.reject(new Error('lost'));
    // The two single failures are used up in order before the lasting answer applies. A flame must
    // not be lost because the first attempts after waking fail.
    getError
      .mockImplementationOnce(lost)
      .mockImplementationOnce(lost)
      .mockReturnValue({ alarm: [flame('fatal')] });
    // Not awaited, since the attempts wait for the faked clock, which moves only in the next line.
    void laser.getError();
    await vi.advanceTimersByTimeAsync(5000);
    expect(raise).toHaveBeenCalledOnce();
  });

  it('kept by the machine are told after a new start of the app when they are flames in its own job', async () => {
    // One storage serves all the starts below, so each new laser finds what the earlier ones have
    // noted.
    const storage = createFakeStorage();
    const getAll = vi.spyOn(ProcessingTaskStore.prototype, 'getAll');
    onTestFinished(() => getAll.mockRestore());
    const alarm = [flame('fatal')];
    const toldAfterStart = async (stage?: ReportedState, taskId?: string) => {
      const noteJob = (at: ReportedState) =>
        getAll.mockResolvedValue([{ snCode: 'S1', taskId: 'T1', stage: at }] as never);
      if (stage) noteJob(stage);
      // The record of the job is updated meanwhile.
      const getError = () => {
        // By the time the answer comes, the record already says IDLE. The stage must therefore be
        // the one from before the question, or the flame would seem to lie outside the job.
        noteJob('IDLE');
        return { alarm };
      };
      const laser = createFakeLaser(SabloMaxExt, { apis: { getError } });
      Object.assign(laser, { storage, deviceInfo: { snCode: 'S1', taskId } });
      const raise = vi.spyOn(laser, 'onReceiveError').mockReturnValue();
      await laser.getError();
      return raise.mock.calls.length;
    };
    // Nothing is stored yet, so there is no earlier list to compare with, and the flame is not
    // told even though a job is running.
    expect(await toldAfterStart('START_PROCESS')).toBe(0);
    alarm.push(flame('fatal'));
    expect(await toldAfterStart('FINISH_PROCESS')).toBe(0);
    alarm.push(flame('fatal'));
    // A new flame during the own job is told at the first start. At the second the list has not
    // changed, so it stays silent.
    expect([await toldAfterStart('START_PROCESS'), await toldAfterStart('START_PROCESS')]).toEqual([1, 0]);
    alarm.push(flame('fatal'));
    // The machine names T2 while the app's own job is T1, so the flame belongs to somebody else's
    // job. With T1 in the next step it is told.
    expect(await toldAfterStart('BEFORE_START', 'T2')).toBe(0);
    alarm.push(flame('fatal'));
    expect(await toldAfterStart('BEFORE_START', 'T1')).toBe(1);

    alarm.push(flame('fatal'));
    // If the job records can't be read, nobody knows whose flame it is, and it is told rather than
    // kept back.
    getAll.mockRejectedValueOnce(new Error('the database can not be opened'));
    expect(await toldAfterStart()).toBe(1);
  });

  it('of a flame that nobody has answered are shown again after a new start of the app', async () => {
    const storage = createFakeStorage();
    const job = { snCode: 'S1', taskId: 'T1', stage: 'START_PROCESS' };
    const getAll = vi.spyOn(ProcessingTaskStore.prototype, 'getAll').mockResolvedValue([job] as never);
    onTestFinished(() => getAll.mockRestore());
    const alarm: object[] = [];
    const start = async () => {
      const laser = createFakeLaser(SabloMaxExt, { apis: { getError: () => ({ alarm }) } });
      Object.assign(laser, { storage, deviceInfo: { snCode: 'S1', currentStatus: 'START_PROCESS' } });
      // The dialog is replaced, so nobody answers the flame until the test does it itself.
      vi.spyOn(laser.ui, 'showDeviceErrorModal').mockReturnValue(undefined as never);
      await laser.getError();
      return laser;
    };
    const seeing = await start();
    alarm.push(flame('warning'));
    hear(seeing, JSON.stringify(flame('warning')));
    expect(seeing.deviceErrorManager.hasFlame).toBe(true);
    const { deviceErrorManager: errors } = await start();
    expect(errors.hasFlame).toBe(true);
    // Once the user has confirmed, a further start must stay quiet, although the machine still has
    // the flame in its list.
    errors.handleConfirmEvent();
    expect((await start()).deviceErrorManager.hasFlame).toBe(false);
  });

  it.each([
    [1, 'warning'],
    [2, 'error'],
  ])('of a flame of level %i reach the native side as %s', (fireLevel, level) => {
    vi.stubGlobal('KWS', {});
    const laser = createFakeLaser(SabloMaxExt, { appContext: { instanceId: 'SabloMax' } });
    const emit = vi.spyOn(laser, 'emitExtMsg');
    // The app's own list of errors is cut off, so that only the message to the native side is
    // looked at.
    laser.deviceErrorManager.insertDeviceError = vi.fn();
    laser.onReceiveError({ code: 'FIRE_RECOGNITION', msg: 'device.error.err_flame_check', fireLevel });
    const message = 'device.error.err_flame_check.content';
    expect(emit).toHaveBeenCalledWith('ext:device:alarm', expect.objectContaining({ level, message }));
  });

  it('of the blue laser keep only jobs that need it from the machine', async () => {
    const lr360 = createFakeLaser(LR360Ext);
    const report = { level: 'error', module: 'LASER_HEAD', type: 'ELEMENT_ABNORMAL', info: 'BLUE' };
    // The idle machine raises nothing, but the fault is remembered. The rule reports it later,
    // once a job uses blue light.
    expect(raisedBy(lr360, report)).toBeUndefined();
    const { check } = lr360.checker.device.rules.blueLaserAbnormality!;
    expect(await check(lr360, [])).toBe(false);
    lr360.setTaskLightUsage(['blue']);
    expect(await check(lr360, [])).toBe(true);
    // The fault came as 'BLUE' and the recovery as 'blue'. Both spellings must mean the same
    // laser, or the fault would never clear.
    hear(lr360, notice('LASER_HEAD', 'ELEMENT_RECOVER', 'blue'));
    expect(await check(lr360, [])).toBe(false);
  });

  // An empty list means that the lights of the job are not known, so the alarm is told. It is held
  // back only for a job that is known to do without blue.
  it.each([
    [[], true],
    [['red'], false],
    [['red', 'blue'], true],
  ])('of the blue laser are told in a job with the lights %j: %s', (lights, isTold) => {
    const lr360 = createFakeLaser(LR360Ext);
    lr360.deviceInfo = { currentStatus: 'START_PROCESS' };
    lr360.setTaskLightUsage(lights);
    const report = { level: 'error', module: 'LASER_HEAD', type: 'ELEMENT_ABNORMAL', info: 'BLUE' };
    expect(raisedBy(lr360, report) !== undefined).toBe(isTold);
  });

  it.each(['red', 'blue'])('of the blue laser do not judge a %s job by the one before', async (light) => {
    const parameter = { customize: { processingLightSource: light } };
    const displays = [{ processingType: 'LINE', data: { LINE: { parameter } } }];
    const device = { data: { value: [['one', { displays }]] } };
    vi.stubGlobal('QoApi', { kwsProcessingService: { exportAllDeviceJson: async () => ({ device }) } });
    const lr360 = createFakeLaser(LR360Ext);
    lr360.errorStatus.blueLaserAbnormality = true;
    // The job before used the other colour. The check has to take the light from the exported data
    // above, or it would block a red job and let a blue one through.
    lr360.jobUsage.takeLights([light === 'red' ? 'blue' : 'red']);
    const { check } = lr360.checker.device.rules.blueLaserAbnormality!;
    expect(await check(lr360, [])).toBe(light === 'blue');
  });
});

it.each([
  [SabloMaxExt, 1, undefined],
  [LR330Ext, 0, 'MACHINE_LOCK'],
])('the key switch ends the job of a %o or raises an alarm', async (Laser, cancels, code) => {
  const cancelPrint = vi.fn();
  const laser = createFakeLaser<SabloMaxExt>(Laser, { apis: { cancelPrint } });
  const raise = vi.spyOn(laser, 'onReceiveError').mockReturnValue();
  laser.deviceInfo = { currentStatus: 'START_PROCESS' };
  hear(laser, notice('MACHINE_LOCK', 'OPEN'));
  // The handler starts the cancelling without waiting for it, so the call may come a little later.
  // The two rows take the two branches of MACHINE_LOCK, one cancelling without an alarm, the other
  // raising one without cancelling.
  await vi.waitFor(() => expect(cancelPrint).toHaveBeenCalledTimes(cancels));
  expect(raise.mock.lastCall?.[0].code).toBe(code);
});

it('who presses the pedal below an open lid reads on the native screens, too, why nothing begins', () => {
  const tell = vi.spyOn(ext, 'emitExtMsg');
  ext.deviceInfo = { currentStatus: 'BEFORE_START', gapCheckWithKey: true, gapCheck: false, gapClose: false };
  // The type is spelled as in the report map. Written correctly, it would find no handler, and
  // nothing would be told.
  hear(ext, notice('BUTTON', 'SHOERT_PRESS', '5'));
  const text = 'device.sablomax.enclosure_turn_enclosure';
  expect(tell).toHaveBeenCalledWith('ext:native:toast', expect.objectContaining({ text }));
});

it('survives reports that make no sense', () => {
  ext.updateDeviceInfo({ currentStatus: 'IDLE' });
  // A bare text, names that every object inherits, a null info without level or module, and a
  // plain number. None of them may throw or change the state; a lookup that followed inherited
  // properties would trip over the second.
  for (const text of ['"M9039 S1"', '{"level":"toString","module":"constructor"}', '{"info":null}', '5']) {
    hear(ext, text);
  }
  expect(ext.deviceInfo.currentStatus).toBe('IDLE');
});
