import { beforeEach, expect, test, vi } from 'vitest';
import { createDesign, FakePlatform } from '@/gcode/job/fake-platform';
import { LR330Ext } from '../../LR330/lr330-ext';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { SabloMaxExt } from '../device/sablo-max-ext';
import { createFakeLaser, useFakePage } from '../fake-laser';

useFakePage();

let phone: FakePlatform;
beforeEach(() => {
  phone = new FakePlatform();
  vi.spyOn(console, 'log').mockReturnValue();
  vi.spyOn(console, 'error').mockReturnValue();
});

const outline = {
  element: { id: 'a', x: 100, y: 100, width: 10, height: 40 },
  processingType: 'VECTOR_CUTTING',
};

/** A laser on whose page a small rectangle lies. */
function createLaser<L extends SabloMaxDevice>(Laser: Parameters<typeof createFakeLaser<L>>[0]): L {
  const { canvasData, deviceData } = createDesign([outline]);
  const ext = createFakeLaser(Laser, {
    deviceContext: {
      appDataPath: '/data',
      version: '1.0',
      fileHelper: {
        ...phone.fs,
        statFile: async (path: string) => (phone.files.has(path) ? { mtimeMs: phone.files.size } : undefined),
      },
      zqm: { ...phone.zqm, activeGcodeGenerate: async () => undefined },
    },
    appContext: {
      utils: {
        storage: () => ({}),
        taskManager: { tempTask: { gcode: 'task/gcode.txt', originalDataPath: '/data/task/originalData' } },
      },
    },
  });
  ext.dataSource = {
    canvasId: 'one',
    currentDeviceData: deviceData,
    currentModeData: {},
    data: {},
    canvasManager: { extractContours: () => undefined },
  } as never;
  ext.getCanvasData = async () => canvasData;
  return ext;
}

test('a design of the page becomes a program and its frame', async () => {
  const ext = createLaser(SabloMaxExt);
  await ext.processing.parseData({ isWalkBorder: false });
  await ext.processing.calculateGCode();
  const { head, tail, elements } = phone.jobJson();
  expect(head).toMatch(/^# date=.*\nG90\nG0 F3000\nG4M1\n.*# LR320 HEAD\nG0 F180000\n.*G0 X0 Y0\n/s);
  expect(tail).toMatch('# LR320 TAIL');
  expect(elements).toMatchObject([{ id: 'a', head: expect.stringContaining('# LR320 VECTOR HEAD') }]);
  expect(phone.jobJson('borderManifest.json').head).toMatch('M114 S1');
  expect(ext.processor.walkBorderGcode).toBe('program of borderManifest.json');
});

test('a frame that can not be built leaves none of an earlier design', async () => {
  const ext = createLaser(SabloMaxExt);
  await ext.processing.parseData({ isWalkBorder: false });
  await ext.gcodeBuilder.walkBorderGcode();
  vi.spyOn(ext.deviceContext.zqm, 'genGCode').mockResolvedValue({ code: 1 });
  await ext.gcodeBuilder.walkBorderGcode();
  expect(ext.processor.walkBorderGcode).toBe('');
  await expect(ext.startWalkBorder(ext.processor.walkBorderGcode)).rejects.toThrow('no framing program');
});

test.each([true, false])(
  'any outline is framed as the job is processed; with a project: %s',
  async (hasProject) => {
    const ext = createLaser(SabloMaxExt);
    const { currentDeviceData } = ext.dataSource!;
    Object.assign(currentDeviceData, {
      mode: 'LASER_CYLINDER',
      data: { LASER_CYLINDER: currentDeviceData.data.LASER_PLANE },
    });
    await ext.processing.parseData({ isWalkBorder: false });
    if (!hasProject) ext.dataSource = undefined;
    const outline = { x: 1, y: 1, width: 2, height: 2, path: 'M1 1L3 1L3 3L1 3Z' };
    expect(await ext.gcodeBuilder.reGeneralWalkBorderGcode(outline)).toBe('program of borderManifest.json');
    expect(phone.jobJson('borderManifest.json').head).toMatch('M535U');
  },
);

test('an LR330 frames a narrow design with arms', async () => {
  const ext = createLaser(LR330Ext);
  ext.deviceInfo = { framePower: 40 };
  await ext.processing.parseData({ isWalkBorder: false });
  await ext.gcodeBuilder.walkBorderGcode();
  expect(ext.processor.walkBorderGcode).toMatch(/G0X100.000Y100.000\nG1X110.000Y100.000S40F960000\n/);
  expect(ext.processor.walkBorderGcode).toMatch('G1X120.000Y120.000');
});
