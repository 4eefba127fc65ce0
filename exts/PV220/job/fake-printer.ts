/*
 * Sets up a printer with an open design for tests, with files in memory and a kit that draws
 * boxes. The elements become both the displays of the exported project and the boxes of the kit,
 * so settings and pictures belong together. The order matters: the project answer and the
 * printer's members must be there before the mode data is read, and Processing is created last, on
 * the finished printer.
 */
import { vi } from 'vitest';
import type { PlainRecord } from '@/common/records';
import { createFakeExt } from '@/ext-framework/core/fake-ext';
import type { UvInfo } from '../uv-info';
import { CanvasHelper } from './canvas-helper';
import { createDrawingKit, exportedProject, type FakeDisplay, MemoryFiles } from './fake-phone';
import { withModeDefaults } from './mode-defaults';
import type { ElementSettings } from './print-settings';
import { type PreparingPrinter, Processing } from './processing';

/**
 * The box to draw, together with the settings that the project tells for it.
 */
export interface FakeElement extends FakeDisplay {
  processingType?: string;
  processIgnore?: boolean;
  customize?: ElementSettings;
}

export interface FakeDesign {
  mode: string;
  settings?: PlainRecord;
  elements: FakeElement[];
}

/**
 * The project and the printer must name the same canvas, so both use this id.
 */
const CANVAS = 'canvas';

/** A printer that has the design open, for tests in a browser. Tests replace the functions that they watch. */
export async function openOnPrinter({ mode, settings = {}, elements }: FakeDesign, info: UvInfo = {}) {
  const displays = Object.fromEntries(
    elements.map(({ id, processId, processIgnore, processingType = 'VECTOR_PRINT', customize }) => [
      // Parts of a component are listed under their process id.
      String(processId ?? id),
      { processingType, processIgnore, data: { [processingType]: { parameter: { customize } } } },
    ]),
  );
  const project = exportedProject(CANVAS, mode, settings, displays);
  // The stub is global and outlasts this call until Vitest's stubbed globals are undone.
  vi.stubGlobal('QoApi', { kwsProcessingService: { exportAllDeviceJson: async () => project } });
  const files = new MemoryFiles();
  const kit = createDrawingKit(files, elements);
  const base = createFakeExt({
    definition: { id: 'PV220' },
    appContext: { utils: { storage: () => ({ get: (_: string, otherwise: unknown) => otherwise }) } },
    deviceContext: { fileHelper: files, zqm: kit },
  });
  // Kept outside the printer, so that the setter below can add the defaults on each assignment and
  // every reader gets the completed data.
  let modeData: PlainRecord = {};
  let slot = 0;
  const ext = Object.defineProperty(base as PreparingPrinter, 'currentModeData', {
    get: () => modeData,
    set: (data: PlainRecord) => {
      modeData = withModeDefaults(data);
    },
  });
  // Returned to the test as well, which can check what was queued or change the answer.
  const createTask = vi.fn(async () => ({ code: 0, msg: 'success', taskId: 'task' }));
  // The members are evaluated before any is assigned, so the CanvasHelper is constructed while the
  // printer still lacks them.
  Object.assign(ext, {
    apis: { baseConfig: async () => ({}) },
    basePath: '/app',
    previewPath: '/app/PV220/preview',
    // Each call gives a new folder, first ".../0", then ".../1", so previews in one test don't
    // share files.
    nextPreview3dSlotPath: () => `/app/PV220/preview3d/${slot++}`,
    transformPath: (path: string) => path,
    vyxFilePath: '/app/design.vyx',
    canvasId: CANVAS,
    designImageData: {},
    canvasHelper: new CanvasHelper(ext),
    // Assigning goes through the setter above, so what the helper reads gets its defaults too.
    updateCurrentModeData: async () => {
      ext.currentModeData = await ext.canvasHelper.getCurrentModeData();
    },
    deviceControl: { getLiftHeightData: () => ({ is_detect: true, z_coord: 12.345, y_position: 100 }) },
    calibDataManager: {
      // Hands the offsets back unchanged, so positions in a test aren't shifted by calibration.
      getCanvasOffset: async (offsets: object) => offsets,
      getXyAxisCalibration: async () => true,
      getXyAxisCalibrationCoefficients: async () => ({ a: 1, b: 2, c: 3 }),
    },
    cisScanManager: { runXyAxisAdjustHeight: vi.fn(async () => 0.5) },
    taskQueue: { createTask },
  });
  ext.deviceInfo = info;
  await ext.updateCurrentModeData();
  const processing = new Processing(ext);
  Object.assign(ext, { processing });
  return { ext, files, kit, processing, createTask };
}
