/*
 * Runs the UV printer against a fake one and checks what the app gets to see: the first messages,
 * the description of the machine, whether an order is allowed, the measured height, job commands,
 * common inks and the choice of the open design. Most tests build their own printer with
 * createFakeUvPrinter, replace single answers of it, and then drive it by pushed reports or
 * updateDeviceInfo. The last two hold an exclusive job open by a promise, to look at the state
 * while it runs and after it.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { Platform } from '@/ext-framework/contract/platform';
import { fakeContexts } from '@/ext-framework/core/fake-ext';
import { createFakeUvPrinter } from '../fake-printer';
import type { UvDeviceAction } from '../model/device-actions';
import type { MachineRecord, UvInfo } from '../uv-info';
import { UvPrinterExt } from './uv-printer-ext';

afterEach(() => vi.unstubAllGlobals());

test('the native screens get the state of the job before a printer is connected', () => {
  createFakeUvPrinter();
  // The messages are sent while the constructor runs, when there is no instance to spy on yet, so
  // the prototype is watched.
  const told = vi.spyOn(UvPrinterExt.prototype, 'emitExtMsg').mockReturnValue(undefined);
  const utils = { storage: () => ({ get: () => undefined, set() {} }), taskManager: {} };
  new UvPrinterExt(fakeContexts({ appContext: { utils } }), 'Mobile' as Platform);
  expect(told.mock.calls.map(([type]) => type)).toEqual(
    ['state', 'step', 'time', 'upload-progress'].map((name) => `ext:processing:${name}`),
  );
  expect(told.mock.calls[1]![1]).toMatchObject({ instanceId: 'PV220' });
  // The prototype is shared by the tests below, and the afterEach hook resets stubbed globals, not
  // spies.
  told.mockRestore();
});

// toMatchObject ignores extra fields but compares arrays by length, so the module "Other", which
// has no version, must not appear among the accessories. A sku of '3' becomes the number 3 and a
// missing one 0. In the second record modules is an object instead of a list, package_version
// gives the version, and the mainservice board is expected with the '2' of the laserservice board,
// not its own '1'.
test.each<[string, MachineRecord, UvInfo]>([
  [
    'with attachments',
    {
      sn: 'S1',
      sku: '3',
      name: 'Old',
      firmware: {
        version: '40.101.3.0',
        modules: [{ name: 'Laminator', appVersion: '1.2' }, { name: 'Other' }],
      },
    },
    {
      snCode: 'S1',
      sku: 3,
      name: 'Old',
      version: '40.101.3.0',
      accessoriesFirmware: [
        { contentId: 'Orvel-laminator-firmware', contentVersion: '1.2' },
        { contentId: 'kws-pv220-firmware', contentVersion: '40.101.3.0' },
      ],
    },
  ],
  [
    'whose boards are listed one by one',
    {
      ip: { 'wlan0-ip': '10.0.0.5' },
      firmware: {
        package_version: '40.101.4.0',
        modules: {} as [],
        version: { 'main-board-mainservice': '1', 'main-board-laserservice': '2' },
      },
    },
    {
      ip: '10.0.0.5',
      connectIp: '',
      sku: 0,
      version: '40.101.4.0',
      sub_version: { 'main-board-mainservice': '2', 'main-board-laserservice': '2' },
    },
  ],
])('a printer %s is described to the app', (_, record, expected) => {
  const { ext } = createFakeUvPrinter();
  expect(ext.handleDeviceInfo(record)).toMatchObject(expected);
});

interface Situation {
  mode?: string;
  inMeasureSession?: boolean;
  isLost?: boolean;
  switches?: Record<string, string>;
}

// Each row gives the action, the situation and the expected answer. During a measurement a scan is
// allowed in mode Scan, but a print isn't. SomethingNewer stands for a mode without an entry,
// which doesn't block. IGNORE_OCCUPIED_ACTIONS has to be a JSON list: '["clean"]' frees clean,
// while the plain text clean is no JSON and the mode Error still blocks. A lost printer refuses
// even without a mode.
test.each<[UvDeviceAction, Situation, boolean]>([
  ['scan', { mode: 'WorkReady' }, true],
  ['scan', { mode: 'Scan' }, false],
  ['scan', { mode: 'Scan', inMeasureSession: true }, true],
  ['print', { mode: 'Scan', inMeasureSession: true }, false],
  ['print', { mode: 'WorkPlay' }, true],
  ['batchPrint', { mode: 'WorkDrying' }, false],
  ['moveUp', { mode: 'Motion' }, true],
  ['clean', { mode: 'SomethingNewer' }, true],
  ['cutting', { mode: 'Error' }, true],
  ['clean', { mode: 'Error', switches: { IGNORE_OCCUPIED: '1' } }, true],
  ['clean', { mode: 'Error', switches: { IGNORE_OCCUPIED_ACTIONS: '["clean"]' } }, true],
  ['scan', { mode: 'Error', switches: { IGNORE_OCCUPIED_ACTIONS: 'clean' } }, false],
  ['cutting', { isLost: true }, false],
])(
  'whether the printer is free for %s at %o: %s',
  (action, { mode, inMeasureSession = false, isLost, switches = {} }, expected) => {
    const { ext, stored } = createFakeUvPrinter();
    for (const [name, value] of Object.entries(switches)) stored.set(name, value);
    ext.inMeasureSession = inMeasureSession;
    ext.updateDeviceInfo({ currentDeviceMode: mode, connected: !isLost });
    expect(ext.isDeviceAvailable({ action })).toBe(expected);
  },
);

test('a measured height is forgotten when something else may lie on the plate', () => {
  const { ext, push } = createFakeUvPrinter();
  const isKept = (change: () => void) => {
    // Set anew for each change, as the change before may have cleared it.
    ext.height.known = { is_detect: true, mode: 4, sta: 0, z_coord: 40, y_position: 0 };
    change();
    return ext.deviceControl.getLiftHeightData() !== undefined;
  };
  const lid = (state: boolean) => () => push('PERIPHERAL_LID', { state });
  const plate = (state: number) => () => push('PERIPHERAL_PALLET', { state });
  const mode = (name: string) => () => {
    ext.currentModeData = { mode: name };
  };
  expect([plate(1), lid(false), mode('UV_PRINT')].map(isKept)).toEqual([true, true, true]);
  const fallAsleep = () => ext.updateDeviceInfo({ currentDeviceMode: 'Sleep' });
  const pushHead = () => push('ALARM_INFO', [{ timestamp: 1, info: { code: 5031 } }]);
  const changes = [lid(true), plate(2), mode('DTF_PRINT'), fallAsleep, pushHead];
  expect(changes.map(isKept)).toEqual(changes.map(() => false));
  // The lid was left open by the changes above. It is closed first, so that lid(true) is a real
  // opening again, this time within a measurement, where neither the lid nor the plate may discard
  // the height.
  lid(false)();
  ext.inMeasureSession = true;
  expect([lid(true), plate(1)].map(isKept)).toEqual([true, true]);
});

test('a command without a print does nothing, and a refused command fails', async () => {
  const printing = { id: 'T', index: 0, status: 'PRINTING', processingTime: 61.4 };
  let print_tasks: object[] = [];
  const { ext } = createFakeUvPrinter({
    // The list is read at each call, so the assignment further down turns an idle printer into a
    // printing one without building another.
    getDeviceTasks: () => ({
      print_tasks,
      deviceProTasks: print_tasks.map((task) => ({ ...task, index: -1 })),
    }),
    cancelTask() {
      // A plain record, not an Error: the text of the answer has to be taken from its message
      // field.
      throw { code: 500, message: 'refused' };
    },
  });
  await ext.cancelProcessing();
  await ext.continueProcess();
  await expect(ext.job!.start()).rejects.toMatchObject({ code: 'COMMON_OPERATION_FAIL' });
  for (const none of [{ id: '' }, undefined]) {
    const answer = { success: false, taskId: '', message: 'taskId is empty' };
    expect(await ext.cancelProcessingQueueTask(none)).toEqual(answer);
  }
  await expect(ext.correctionProcessingTime()).rejects.toThrow('processingTime 不可用');

  print_tasks = [printing];
  ext.updateDeviceInfo({ currentDeviceMode: 'WorkPlay' });
  expect(await ext.fetchProcessingQueueTaskId()).toBe('T');
  expect(await ext.correctionProcessingTime()).toEqual({ time: 61 });
  // The refusal comes back as an answer and doesn't reject, unlike continueProcess below, which
  // fails with a code when the head temperature blocks it.
  expect(await ext.cancelProcessingQueueTask('T')).toMatchObject({ success: false, message: 'refused' });
  vi.spyOn(ext.services.headTemp, 'shouldBlockContinueFresh').mockResolvedValue(true);
  await expect(ext.continueProcess()).rejects.toMatchObject({ code: -2103 });
});

test('elements show a common ink only when they agree', async () => {
  const { ext } = createFakeUvPrinter();
  const element = (customize: object) => ({
    processingType: 'VECTOR_PRINT',
    data: { VECTOR_PRINT: { parameter: { customize } } },
  });
  const displays = new Map([
    ['a', element({ inkMode: 'WC' })],
    ['b', element({ inkMode: 'C', inkModeGroup: 'fluorescent', fluorInkMode: 'WCVr' })],
    ['c', element({})],
  ]);
  vi.spyOn(ext.canvasHelper, 'getProcessingData').mockResolvedValue({ mode: 'UV_PRINT', displays });
  // Ties the id "component" to the element named like the canvas: it means a on canvas a and b on
  // canvas b. The two questions asked at once below must therefore each be answered for their own
  // canvas, with WC and WCVr.
  vi.spyOn(ext.canvasHelper, 'getCanvasDataMap').mockImplementation(async (_, project) => {
    const part = { id: 'part', processId: project!.canvasId, rootComponentId: 'component' };
    return new Map([[part.id, part]]);
  });
  const inkModeOn = (canvasId: string, ...elementIds: string[]) =>
    ext.getInkModeFromVyx({ vyxPath: '/a.vyx', canvasId, elementIds });
  const inkModeOf = (...elementIds: string[]) => inkModeOn('a', ...elementIds);
  expect(await inkModeOf('a', 'c')).toBe('WC');
  expect(await inkModeOf('b')).toBe('WCVr');
  expect(await inkModeOf('c')).toBe('');
  const atOnce = ['a', 'b'].map((canvasId) => inkModeOn(canvasId, 'component'));
  expect(await Promise.all(atOnce)).toEqual(['WC', 'WCVr']);
  // No ids means all elements: WC and WCVr differ, and c has no ink to add.
  expect(await inkModeOf()).toBe('MIXED');
});

test('an update that is ordered again while the printer restarts for it is not reported as failed', async () => {
  const { ext } = createFakeUvPrinter();
  const told = vi.spyOn(ext.firmware, 'publishStatus');
  ext.onDisconnect();
  // Set after the disconnect, so the printer is both away and in the middle of an update when the
  // second order comes.
  ext.firmware.isUpdatingFirmware = true;
  await ext.startFirmwareUpdate();
  expect(told).not.toHaveBeenCalled();
});

test('a question about the inks of another design does not disturb the print that is being made', async () => {
  const { ext } = createFakeUvPrinter();
  vi.spyOn(ext.canvasHelper, 'getProcessingData').mockResolvedValue({ displays: new Map() });
  ext.vyxFilePath = '/a.vyx';
  // The executor of a promise runs at once, so finish is already the real resolve when it is
  // called; the empty function is there for the type checker, which can't see that.
  let finish = () => {};
  const made = new Promise<void>((resolve) => {
    finish = resolve;
  });
  const making = ext.processing.runExclusive('estimate', () => made);
  expect(await ext.getInkModeFromVyx({ vyxPath: '/b.vyx', canvasId: 'b' })).toBe('');
  expect(ext.vyxFilePath).toBe('/a.vyx');
  finish();
  await making;
  // The switch to the asked design may come a few ticks after the job has ended, hence the
  // waiting.
  await vi.waitFor(() => expect(ext.vyxFilePath).toBe('/b.vyx'));
});

test('a canvas that the user has opened meanwhile stays the current one', async () => {
  const { ext } = createFakeUvPrinter();
  vi.spyOn(ext.canvasHelper, 'getProcessingData').mockResolvedValue({ displays: new Map() });
  let finish = () => {};
  const made = new Promise<void>((resolve) => {
    finish = resolve;
  });
  void ext.processing.runExclusive('estimate', () => made);
  await ext.getInkModeFromVyx({ vyxPath: '/a.vyx', canvasId: 'a' });
  ext.onCanvasIdUpdate({ nextId: 'b' });
  finish();
  // An empty exclusive job, awaited so that work held back by the first one has had its turn
  // before the canvas is checked.
  await ext.processing.runExclusive('project', async () => undefined);
  expect(ext.canvasId).toBe('b');
});
