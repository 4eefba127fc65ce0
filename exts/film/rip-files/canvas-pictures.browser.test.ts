/*
 * Runs a print's preparation in a real browser, from a one-rectangle page to the pictures and
 * parameters of the print. The printer is a fake whose file helper keeps what is written in
 * memory, so the assertions can decode the pictures and read the parameters. A fresh canvas is
 * built before the test and destroyed after it. Canvas memory is watched during the preparation as
 * well.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { KCanvas } from '@/canvas';
import { watchCanvases } from '@/canvas/testing/canvas-memory';
import type { FilmPrinter } from '../film-printer';
import { NewPrint } from '../print/new-print';
import { createListedPrinter } from '../task-list/fake-listed-printer';
import { PrintProcessUtils } from './print-process-utils';
import type { DeviceModeData } from './print-settings';

let canvas: KCanvas;
beforeEach(async () => {
  canvas = new KCanvas({
    appConfig: { view: document.createElement('canvas'), width: 300, height: 300, resolution: 1 },
    viewportConfig: { worldWidth: 356, worldHeight: 460 },
  });
  await canvas.ready;
  const filled = { type: 'RECT', isFill: true, layerColor: '#ff0000' };
  // At 300 dots an inch, 25.4 by 12.7 mm becomes 300 by 150 pixels, the size expected below.
  canvas.addDisplayToContainerByJSON([{ ...filled, id: 'red', x: 40, y: 20, width: 25.4, height: 12.7 }]);
});
afterEach(() => canvas.destroy());

test('the design of the page becomes the pictures of a print', async () => {
  const settings: DeviceModeData = {
    frameWidth: 356,
    frameHeight: 460,
    stripPosition: 'left-right',
    whiteInkLayer: 'fill',
    optionalIccFileName: 'default',
    dpiAndPassNum: '720_600_4',
  };
  // Keyed by the last part of the path, so a later picture of the same name replaces an earlier
  // one.
  const written = new Map<string, Blob>();
  const params: Record<string, unknown>[] = [];
  const ext: FilmPrinter = createListedPrinter({
    commonPath: '/app/temp_project/1',
    workDesPath: '/app/temp_project/1/workDes.json',
    calibration: { calibCommonPath: '/app/temp_project/calib', updateCalibFile: async () => undefined },
    getDeviceConfig: async () => ({ isNozzleCompensate: false }),
    storage: { get: (_: string, fallback: unknown) => fallback },
    getDeviceFormValuesResolved: () => settings,
    getCanvas: () => canvas,
    taskController: { processPendingRemoveTasks() {}, initTaskLoop() {} },
  });
  ext.dataSource = { currentDeviceModeData: settings } as never;
  Object.assign(ext.deviceContext, { zqm: { generatePrnSync: vi.fn(async () => ({ code: 0 })) } });
  Object.assign(ext.fileHelper, {
    write: async (path: string, picture: Blob) => written.set(path.split('/').at(-1)!, picture),
    writeJSON: async (_: string, param: Record<string, unknown>) => params.push(param),
    exists: async () => true,
    removeSync: async () => undefined,
    // The estimate of 90 and the 3 files expected in printInfo at the end come from here, as the
    // stubbed generator only returns a code.
    read2JSON: async () => ({ projectInfo: { estimateTime: 90, pdFileSize: 7, totalPdFileNum: 3 } }),
  });

  Object.assign(ext, { processUtils: new PrintProcessUtils(ext) });
  // Watching has to begin before the preparation, or its peak would be missed.
  const memory = watchCanvases();
  expect(await new NewPrint(ext, ext.createLogger('')).preWorkForPrint()).toBe(true);
  // The preview is as wide as the film. All pictures of a whole frame together are too much for a phone.
  const preview = (356 / 25.4) * 300 * 150;
  // 356 mm are about 4205 dots, times 150 rows about 631,000 pixels; the peak must stay below one
  // and a half times that.
  expect(memory.most() / preview).toBeLessThan(1.5);
  // Nearly everything must be released once the preparation has ended.
  expect(memory.held() / preview).toBeLessThan(0.1);

  const sizeOf = async (name: string) => {
    const { width, height } = await createImageBitmap(written.get(name)!);
    return [width, height];
  };
  // 300 dots an inch. The preview also shows the colour strips.
  expect(await sizeOf('preLook.png')).toEqual([300, 150]);
  expect(await sizeOf('whiteLayer.png')).toEqual([300, 150]);
  expect((await sizeOf('preLook.thumb.png'))[0]).toBeGreaterThan(300 + 2 * 94);
  // The profile 'default' is resolved by '720_600_4' before the parameters are written.
  expect(params[0]).toMatchObject({
    optionalIccFileName: 'Lisko-720x600.icm',
    canvasWidth: 25.4,
    canvasHeight: 12.7,
    whiteLayerImgName: 'whiteLayer.png',
    stripPosition: [8, 8],
  });
  expect(ext.reactiveData.printInfo).toMatchObject({
    estimateTime: 90,
    totalPdFileNum: 3,
    printArea: { width: 25.4, height: 12.7 },
  });
});
