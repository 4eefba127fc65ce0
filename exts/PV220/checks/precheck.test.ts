/*
 * Runs the whole chain of checks before a print against a fake printer that is ready unless a test
 * changes something. Each test describes only the difference, starts a print and looks at whether
 * the action ran or which rule refused. The checks share the fake's state, so a measurement
 * changes what later reads of the height return. Timers are faked, and tests in which a rule waits
 * have to advance them while the start is pending.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { createFakeExt } from '@/ext-framework/core/fake-ext';
import { withModeDefaults } from '../job/mode-defaults';
import { ModeWatch } from '../state/mode-watch';
import { ShownPrint } from '../state/shown-print';
import type { UvInfo } from '../uv-info';
import type { CheckedPrinter } from './checked-printer';
import { prePrintingCheck } from './pre-printing-check';
import { takeHeadProtectPlan } from './precheck-notes';

type Answers = Record<string, unknown>;

/**
 * Level 0 is a tank with enough ink here, not an empty one: the ready printer has it throughout.
 */
const tank = (color: string) => ({ exist: true, color, inkType: 'U', level: 0 });
/**
 * The refusals below vary these fields: `work_state` 0 makes the head abnormal, 2 asks for a
 * switch, and 27.9 or 45 degrees is too cold or too hot.
 */
const awake = { exit_state: true, work_state: 1, temp: 30 };

/** The answers of a printer that is ready. */
const ready: Answers = {
  getPeripheralStatus: { pallet: 1, lid: false, doors: null },
  getInkTank: { inkRoad1: [...'CMYKVW'].map(tank), inkRoad2: [], whiteStireStatus: { active: false } },
  getPrinterHeadInfo: { printer_head_param: [{ ...awake, ink_road: 1 }] },
  maintenanceTank: { waste: { exist: true, level: 0 } },
  tempHumity: { temp: 25 },
  taskCacheInfo: { leftBytes: 1e9 },
};

/**
 * What differs from a ready printer. `answers` replaces whole replies of the printer, `page` sets
 * reactive data, and `ext` replaces members of the fake itself.
 */
interface Situation {
  mode?: string;
  settings?: Answers;
  info?: UvInfo & Answers;
  answers?: Answers;
  page?: Answers;
  tasks?: object[];
  height?: object;
  ext?: Answers;
}

function createPrinter(situation: Situation = {}) {
  const { mode = 'UV_PRINT', settings, info, answers, page = {}, tasks = [], ext: members } = situation;
  const asked: string[] = [];
  // Any name can be called: the call is noted in `asked`, an Error among the answers is thrown as
  // a lost reply, and a name without an answer resolves to undefined.
  const apis = new Proxy({ ...ready, ...answers } as Answers, {
    get: (known, name: string) => async () => {
      asked.push(name);
      if (known[name] instanceof Error) throw known[name];
      return known[name];
    },
  });
  // The height is read through a closure, so that a successful `measure` is seen by the next read.
  // Without that, a start would find the height unknown even after measuring.
  let height = situation.height ?? { is_detect: true };
  const measure = vi.fn(async () => {
    height = { is_detect: true, detect_code: 0 };
    return { z_coord: 5 };
  });
  // Storage gives back the fallback, so limits that can be stored keep their defaults.
  const utils = { storage: () => ({ get: (_: string, fallback: unknown) => fallback, set() {} }) };
  const ext = createFakeExt({ appContext: { appType: 'vyx', utils } }) as CheckedPrinter;
  ext.connected = true;
  // `info` is spread last, so even an explicit undefined replaces a default. The test of a printer
  // without reported settings depends on that.
  ext.deviceInfo = {
    ...{ sku: 0, pallet: 1, currentDeviceMode: 'Idle', currentStatus: 'IDLE', temp: 25 },
    ...{ initCaliComplete: true, guideStep: 6, cisAlignCaliComplete: true },
    ...info,
  } as UvInfo;
  for (const [name, value] of Object.entries(page)) ext.updateReactiveData(name, value);
  // `members` comes last for the same reason: a situation can replace any of these parts, but it
  // replaces a part such as `deviceControl` whole.
  Object.assign(ext, {
    modeWatch: new ModeWatch(),
    shownPrint: new ShownPrint(ext),
    apis,
    currentModeData: withModeDefaults({ mode, ...settings }),
    isDeviceDisconnected: () => false,
    isDeviceAvailable: () => true,
    resolveActionBlockReason: () => null,
    wake: async () => true,
    taskQueue: { deviceProTasks: tasks, readTasks: async () => undefined },
    deviceControl: { getLiftHeightData: () => height, homeAllAxes: async () => ({ success: true }) },
    cisScanManager: { performBoardHeightMeasurementOnly: measure, performHeightMeasurement: measure },
    precheck: {},
    services: { headTemp: { getOverheatThresholdForCheck: () => 45 } },
    ...members,
  });
  return { ext, asked, measure };
}

/**
 * The type is an argument of the action, and the rule about disk space reads it as the first one.
 * 'created' shows that the action itself has run.
 */
const start = (ext: CheckedPrinter, type = 'RIP_DEVICE') =>
  prePrintingCheck(ext, (_type: string) => 'created', type);
const key = (name: string) => `device.pv220.${name}`;
/** The printer has no second head. */
const head = (fields: object) => ({
  getPrinterHeadInfo: { printer_head_param: [{ ...awake, ink_road: 1, ...fields }, null] },
});

// Some rules wait, such as the one that watches for two seconds whether the head moves.
// `localStorage` is stubbed because it is read outside a browser here.
beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('localStorage', { getItem: () => null });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * The first rule that refuses ends the chain, so each situation must pass the rules before its
 * own. The row for `detectSku`, for example, has an empty ink answer because the inks are checked
 * earlier and would refuse a garment print with these tanks. The fake's `formatMsg` returns the
 * key, which is why keys are expected as messages.
 */
const refusals: [rule: string, message: string, situation: Situation & { type?: string }][] = [
  ['connect', 'device.status.please_connect_device', { ext: { connected: false } }],
  [
    'cloudOnlyBlocked',
    'kt190_editor_process_error_1',
    { ext: { connector: { isCloudConnected: true, isLocalConnected: false } } },
  ],
  ['isWorking', 'device.process.device_is_working', { info: { currentStatus: 'PAUSE_PROCESS' } }],
  [
    'detectDeviceWake',
    key('head_sleeping_wake'),
    { info: { currentDeviceMode: 'Sleep' }, ext: { wake: async () => false } },
  ],
  ['detectInitSetup', key('init_ink_loading_incomplete'), { info: { guideStep: 5 } }],
  [
    'detectOccupied',
    key('cleaning_2'),
    { ext: { isDeviceAvailable: () => false, resolveActionBlockReason: () => key('cleaning_2') } },
  ],
  [
    'detectInkTank',
    `${key('ink_road_short_1')}：${key('cyan')} ${key('not_in_place')}`,
    { answers: { getInkTank: { inkRoad1: [{ exist: false }, ...[...'MYKVW'].map(tank)] } } },
  ],
  ['detectWasteTank', key('guide.waste_data_abnormal'), { answers: { maintenanceTank: new Error('lost') } }],
  ['detectTaskQueue', key('task_running_wait'), { tasks: [{ id: '1' }] }],
  ['detectSku', key('print_head_mode_mismatch'), { mode: 'DTG_PRINT', answers: { getInkTank: {} } }],
  [
    'detectFirmwareDiskSpace',
    key('device_disk_insufficient'),
    {
      type: 'RIP_TRANSFERRING',
      answers: { taskCacheInfo: { leftBytes: 600 * 2 ** 20 } },
      page: { printInfo: { totalPdFileSize: 150 * 2 ** 20 } },
    },
  ],
  ['detectLid', key('close_lid_to_process'), { answers: { getPeripheralStatus: { lid: true } } }],
  ['detectHeadAbnormal', key('printhead_abnormal_wake'), { answers: head({ work_state: 0 }) }],
  ['detectHeadProtect', key('preprinting_error'), { answers: head({ work_state: 2 }) }],
  ['detectHeadTempHigh', key('print_head_temp_high'), { answers: head({ temp: 45 }) }],
  ['detectHeadTemp', key('head_temp_low_wait_35'), { answers: head({ temp: 27.9 }) }],
  ['detectEnvirTemp', key('ambient_temp_high'), { answers: { tempHumity: { temp: 41 } } }],
  [
    'detectWhiteStirCooldown',
    key('white_stir_cooldown_toast'),
    {
      answers: {
        getInkTank: { ...(ready.getInkTank as object), whiteStireStatus: { active: true, remainSec: 9.2 } },
      },
    },
  ],
  ['detectCanvasPallet', key('plate_validation_failed_tip'), { settings: { meshSize: 2 } }],
  [
    'detectPallet',
    key('pallet_flat_mode_need_big_or_small'),
    { settings: { meshSize: 0 }, answers: { getPeripheralStatus: { lid: false, pallet: 3 } } },
  ],
  [
    'detectBigBoardHeight',
    key('height_measurement_failed'),
    {
      height: { is_detect: false },
      ext: {
        deviceControl: { getLiftHeightData: () => null, homeAllAxes: async () => ({ success: false }) },
      },
    },
  ],
  [
    'detectHeight',
    key('height_measurement_failed'),
    {
      mode: 'ROLL_MATERIAL',
      height: { is_detect: false },
      ext: { cisScanManager: { performHeightMeasurement: async () => null } },
    },
  ],
  [
    'detectHeight',
    key('task_running_wait'),
    // A measurement would move the plate of the paused print.
    { mode: 'ROLL_MATERIAL', tasks: [{ id: 'paused' }], height: { is_detect: false } },
  ],
];

test.each(refusals)('%s refuses a print', async (rule, message, { type, ...situation }) => {
  const { ext } = createPrinter(situation);
  // The expectation is attached before the timers run. Otherwise the start could reject while
  // nobody handles it, and the run would report an unhandled rejection.
  const refused = expect(start(ext, type)).rejects.toMatchObject({ code: -1, key: rule, message });
  await vi.runAllTimersAsync();
  await refused;
});

// The modes cover both ends of the chain: 'UV_PRINT' has rules for the plate, the other two go
// straight to the height. On a roll, a task in the queue must not refuse, as the next print waits
// for it.
test.each(['UV_PRINT', 'ROTATE_ATTACHMENT', 'ROLL_MATERIAL'])('a ready printer prints %s', async (mode) => {
  const tasks = mode === 'ROLL_MATERIAL' ? [{ id: 'other' }] : [];
  const { ext } = createPrinter({ mode, tasks });
  await expect(start(ext)).resolves.toBe('created');
});

describe('the height of what lies on the plate', () => {
  test('is measured when it is unknown', async () => {
    const { ext, asked, measure } = createPrinter({ height: { is_detect: false } });
    const started = start(ext);
    await vi.runAllTimersAsync();
    await expect(started).resolves.toBe('created');
    // Mode and mesh size come from the mode's defaults. The signal lets a cancel reach a
    // measurement that is under way.
    expect(measure).toHaveBeenCalledWith({
      ...{ processingMode: 'UV_PRINT', meshSize: 1 },
      signal: expect.any(AbortSignal),
    });
    expect(asked).toEqual(expect.arrayContaining(['startMeasure', 'finishMeasure']));
  });

  test('ends the start when it can’t be trusted, and the printer shows its state again', async () => {
    // The fake returns this very object as the height, so the measurement below can change it in
    // place. It sets `is_detect` but leaves `detect_code` at 2, and that must not pass as a valid
    // height.
    const height = { is_detect: false, detect_code: 2 };
    const { ext, asked } = createPrinter({ height });
    Object.assign(ext.cisScanManager, {
      performBoardHeightMeasurementOnly: async () => Object.assign(height, { is_detect: true }),
    });
    await expect(start(ext)).rejects.toMatchObject({ key: 'detectBigBoardHeight' });
    // The last call has to end the printer's measuring state, or it would stay there after the
    // refusal.
    expect(asked.at(-1)).toBe('cancelMeasure');
    expect(ext.deviceInfo.currentStatus).toBe('IDLE');
  });

  test.each([
    [{ lid: true }, key('close_lid_to_process'), 'IDLE'],
    [{ localConnected: false, currentStatus: 'DISCONNECT' }, key('onboarding.link_lost'), 'DISCONNECT'],
  ])('ends the start with the real cause when %o interrupts it', async (info, message, currentStatus) => {
    // The measurement returns nothing and only changes the device info, as if the lid or the link
    // had interrupted it. The cause is then read from that info. A lost link must also keep its
    // status 'DISCONNECT' and not be set back to 'IDLE'.
    const { ext } = createPrinter({ height: { is_detect: false } });
    Object.assign(ext.cisScanManager, {
      performBoardHeightMeasurementOnly: async () => void ext.updateDeviceInfo(info as UvInfo),
    });
    await expect(start(ext)).rejects.toMatchObject({ message });
    expect(ext.deviceInfo.currentStatus).toBe(currentStatus);
  });
});

test('one lost answer about the queue refuses no print', async () => {
  const { ext } = createPrinter();
  // Only the first call fails, and the rule asks twice, so the first start goes through. Once
  // every call fails, the second attempt is lost too and the rule refuses.
  const readTasks = vi.fn(async () => undefined).mockRejectedValueOnce(new Error('timeout'));
  Object.assign(ext.taskQueue, { readTasks });
  await start(ext);
  readTasks.mockRejectedValue(new Error('timeout'));
  await expect(start(ext)).rejects.toMatchObject({ key: 'detectTaskQueue' });
});

test('a cancel during the checks wins', async () => {
  const { ext, measure } = createPrinter({ height: { is_detect: false } });
  // The withdrawal happens inside the rule about the queue, which itself finds nothing. The next
  // rule then throws before it checks, so the height is never measured. Code -2 tells a cancel
  // from a refusal, which has -1.
  Object.assign(ext.taskQueue, { readTasks: async () => ext.orders.withdraw('job') });
  const create = vi.fn();
  await expect(prePrintingCheck(ext, create)).rejects.toMatchObject({ code: -2 });
  expect(create).not.toHaveBeenCalled();
  expect(measure).not.toHaveBeenCalled();
});

test('a printer that has not reported its settings is asked again before it counts as new', async () => {
  // Undefined calibration fields look like those of a new printer. The rule asks for the settings
  // again and looks a second time, when `baseConfig` has filled them in.
  const info = { initCaliComplete: undefined, guideStep: undefined, cisAlignCaliComplete: undefined };
  const told = { initCaliComplete: true, guideStep: 6, cisAlignCaliComplete: true };
  const { ext } = createPrinter({ info, answers: { baseConfig: told } });
  await expect(start(ext)).resolves.toBe('created');
});

test('the user’s answer to a warning counts for one start only', async () => {
  // This head is both cold and in need of waking, so two rules would refuse. The first start uses
  // up both permissions; the second stops at `detectHeadProtect`, which comes before the
  // temperature.
  const { ext } = createPrinter({ answers: head({ temp: 20, work_state: 2 }) });
  ext.updateReactiveData('suppressHeadTempCheckOnce', true);
  ext.updateReactiveData('suppressHeadProtectCheckOnce', true);
  await expect(start(ext)).resolves.toBe('created');
  await expect(start(ext)).rejects.toMatchObject({ key: 'detectHeadProtect' });
  // The plan outlives the refusal until it is taken, and taking it clears it. Road 1 both prints
  // and has to be woken.
  expect(takeHeadProtectPlan(ext)).toEqual({ wake: [1], sleep: [], etaSec: 180, sku: 0, target: 1 });
});
