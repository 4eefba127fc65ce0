/*
 * Prepares whole print jobs in a browser, with fakes for phone and printer, and checks the files
 * that come out. A test opens a design with openOnPrinter, lets parseData write the job into files
 * held in memory, and may then call createPrintingTask, which refuses a job whose preparation
 * failed. One group compares the finished job with a stored golden text; further tests disturb an
 * answer, a picture or the room for a canvas. The designs are shared between tests, so copy an
 * element before changing it.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { fittedSize } from '@/canvas/displays/bitmap/canvas-fit';
import type { PrintKit } from '../../printer-core/phone';
import { UvSku } from '../model/hardware';
import type { MemoryFiles } from './fake-phone';
import { type FakeDesign, openOnPrinter } from './fake-printer';

// The real function keeps working; the spy merely lets the last test replace its answer.
vi.mock('@/canvas/displays/bitmap/canvas-fit', { spy: true });

// Stops the clock for Date alone: times taken from it are the same in each run, while timeouts go
// on, so code that waits for one isn't stuck.
beforeEach(() => vi.useFakeTimers({ now: 1_700_000_000_000, toFake: ['Date'] }));
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const pixel = (color: string) => {
  const canvas = Object.assign(document.createElement('canvas'), { width: 2, height: 2 });
  const context = canvas.getContext('2d')!;
  context.fillStyle = color;
  context.fillRect(0, 0, 2, 2);
  return canvas.toDataURL();
};

/**
 * The number in 'inkLayer-1' belongs to the first ink of inkMode: WC with 2 asks for two layers of
 * white and one of colour.
 */
const flat = {
  inkMode: 'WC',
  'inkLayer-1': 2,
  glossType: 'sandBlasting',
  edgeChamfer: 'round',
  edgeWidth: 0.5,
};
const raised = {
  inkMode: 'WCV',
  printThickness: 0.4,
  glossType: 'goldStamping',
  edgeChamfer: 'cut',
  edgeWidth: 1,
};

/**
 * Listed out of zOrder, with the relief first. The designs below pick elements by their index
 * here, so a new one belongs at the end.
 */
const uvElements: FakeDesign['elements'] = [
  {
    id: 'relief-element',
    x: 10,
    y: 60,
    width: 8,
    height: 4,
    zOrder: 2,
    customize: { ...raised, smoothness: 3 },
  },
  { id: 'left-element', x: 10, y: 10, width: 10, height: 5, zOrder: 0, customize: flat },
  { id: 'right-element', x: 40, y: 10, width: 10, height: 5, zOrder: 1, customize: flat },
  { id: 'ignored', x: 0, y: 0, width: 1, height: 1, processIgnore: true, customize: flat },
];
// The relief tests further down copy this element, so they get this type as well.
uvElements[0]!.processingType = 'BITMAP_RELIEF_PRINT';
const texture = { id: 'texture', x: 10, y: 90, width: 4, height: 4, zOrder: 3, fill: '#808080' };
const spot = { id: 'spot-colours', x: 10, y: 120, width: 4, height: 4, zOrder: 4 };
const layers = [
  { inkType: 'W', mask: pixel('white') },
  { inkType: 'VR', repeatNum: 2, mask: pixel('white') },
];

/**
 * Each key names a test and its golden file, and equals the mode inside the design.
 */
const designs: Record<string, FakeDesign> = {
  UV_PRINT: {
    mode: 'UV_PRINT',
    settings: { curingPower: undefined, highSpeedPrint: true },
    elements: [
      ...uvElements,
      {
        ...texture,
        processingType: 'VECTOR_TEXTURE_PRINT',
        customize: { inkMode: 'WC', printThickness: 0.8 },
      },
      { ...spot, customize: { inkMode: 'SPOT_COLOR_MODE', customLayered: { inkLayers: layers } } },
    ],
  },
  ROTATE_ATTACHMENT: {
    mode: 'ROTATE_ATTACHMENT',
    elements: [{ ...uvElements[1]!, customize: { ...flat, imageCorrection: true } }, uvElements[2]!],
  },
  ROLL_MATERIAL: {
    mode: 'ROLL_MATERIAL',
    settings: { frameNum: 2, inkSavingMode: 'k', imagePrinting: true },
    elements: [uvElements[1]!],
  },
  DTF_PRINT: {
    mode: 'DTF_PRINT',
    settings: { stripPosition: 'left', whiteInkLayers: 2 },
    elements: [{ id: 'shirt', x: 20, y: 30, width: 100, height: 50 }],
  },
  DTG_PRINT: {
    mode: 'DTG_PRINT',
    settings: { inkMode: 'WC' },
    elements: [{ id: 'shirt', x: 20, y: 30, width: 100, height: 50 }],
  },
};

/**
 * Raw texts under keys such as ./golden/UV_PRINT.json. A mode without a file has no key here, and
 * its test then fails with the job it got.
 */
const goldens = import.meta.glob<string>('./golden/*.json', {
  eager: true,
  query: '?raw',
  import: 'default',
});

/** The files that tell the printer what to print, and the names of all files. */
async function readJob(files: MemoryFiles, folder: string) {
  // Sorted, as a map lists files in the order they were first written. The slash keeps out a
  // folder whose name merely starts the same, such as job10 for job1.
  const names = [...files.contents.keys()].filter((path) => path.startsWith(`${folder}/`)).sort();
  const told = names.filter((name) => name.endsWith('.json') && !name.endsWith('userConfig.json'));
  const contents = await Promise.all(
    told.map(async (name) => [name.slice(folder.length + 1), await files.read2JSON(name)]),
  );
  return { files: names.map((name) => name.slice(folder.length + 1)), ...Object.fromEntries(contents) };
}

describe.each(Object.keys(designs))('%s', (mode) => {
  test('a design becomes the files that the printer prints from', async () => {
    const sku = mode === 'DTG_PRINT' ? UvSku.DOUBLE_UV_DTG : UvSku.DOUBLE_UV;
    const printer = { sku, version: '1.2.3', zValueOffset: 6, whiteInkType: 'hardWhite' };
    const { ext, files, processing, createTask } = await openOnPrinter(designs[mode]!, printer);
    await processing.parseData({ isWalkBorder: false });
    expect(ext.reactiveData).toMatchObject({
      printInfo: { estimateTime: 90, totalPdFileNum: 3 },
      processing: { estimatedTime: 90 },
    });
    await processing.createPrintingTask('RIP_DEVICE');
    expect(createTask).toHaveBeenCalledWith('RIP_DEVICE');
    const job = JSON.stringify(await readJob(files, ext.previewPath), null, 1);
    const golden = goldens[`./golden/${mode}.json`];
    // The printer relies on the order of the fields.
    if (golden) expect(job).toBe(JSON.stringify(JSON.parse(golden), null, 1));
    else expect.fail(`no golden file: ${job}`);
  });
});

test.each([
  ['ROLL_MATERIAL', 'renderVyxCanvases', 'canvas.png'],
  ['DTG_PRINT', 'exportPrintImg', 'preLook.png'],
] as const)(
  '%s: a design that a full phone has drawn only in part is not printed',
  async (mode, call, name) => {
    const sku = mode === 'DTG_PRINT' ? UvSku.DOUBLE_UV_DTG : UvSku.DOUBLE_UV;
    const { files, kit, processing, createTask } = await openOnPrinter(designs[mode]!, { sku });
    // Taken before the replacement below, which would otherwise call itself.
    const draw = kit[call] as (design: { outputDir: string }) => Promise<unknown>;
    kit[call] = async (design: { outputDir: string }) => {
      const answer = await draw(design);
      const path = `${design.outputDir}/${name}`;
      const picture = await files.read2Blob(path);
      // Half of a PNG still starts like a picture but lacks the rest of its data. The kit's own
      // answer is passed on, so the damage shows in the file alone.
      await files.write(path, picture.slice(0, picture.size / 2));
      return answer;
    };
    await expect(processing.parseData({ isWalkBorder: false })).rejects.toThrow();
    await expect(processing.createPrintingTask('RIP_DEVICE')).rejects.toMatchObject({ key: 'prepared' });
    expect(createTask).not.toHaveBeenCalled();
  },
);

test('a design is not printed without its mask because one answer got lost', async () => {
  const { kit, processing } = await openOnPrinter(designs.ROLL_MATERIAL!);
  const getSmartMaskPath = vi.fn(async () => '<svg/>');
  Object.assign((globalThis as { QoApi?: { kwsProcessingService: object } }).QoApi!.kwsProcessingService, {
    getSmartMaskPath,
  });
  const draw = vi.spyOn(kit, 'renderVyxCanvases');
  const prepare = () => processing.parseData({ isWalkBorder: false });
  getSmartMaskPath.mockRejectedValueOnce('no answer');
  await prepare();
  // However often the kit draws, the set has one entry if each drawing got the mask, including
  // those after the lost answer.
  expect(new Set(draw.mock.calls.map(([{ maskContent }]) => maskContent))).toEqual(new Set(['<svg/>']));
  // From here on each question fails, so preparing must fail too instead of drawing without a
  // mask.
  getSmartMaskPath.mockRejectedValue('no answer');
  await expect(prepare()).rejects.toThrow('no answer');
});

describe('the heights of a relief stay those of the design, even if', () => {
  const relief = { ...uvElements[0]!, customize: { ...raised, inverted: true }, depthImg: pixel('white') };

  test.each<[string, (kit: PrintKit, files: MemoryFiles) => void]>([
    [
      'the answer about them gets lost',
      (kit) => vi.spyOn(kit, 'pv220ExportPreviewImgsSync').mockRejectedValueOnce('no answer'),
    ],
    [
      'the kit fails to draw them once',
      (kit) => vi.spyOn(kit, 'pv220ExportPreviewImgsSync').mockResolvedValueOnce({ code: -1 }),
    ],
    [
      'the answer that they are inverted gets lost',
      (kit, files) => {
        kit.pv220WarpDepthPngSync = async ({ outputRoot }) => {
          // The file is changed before the failure is reported, so trying again on the same file
          // would start from heights that are no longer the original ones.
          await files.write(`${outputRoot}depth.png`, 'inverted');
          throw 'no answer';
        };
      },
    ],
  ])('%s', async (_, disturb) => {
    const { files, kit, processing } = await openOnPrinter({ mode: 'UV_PRINT', elements: [relief] });
    kit.pv220ExportPreviewImgsSync = async ({ outputDir }) => {
      await files.write(`${outputDir}/depth.png`, await (await fetch(pixel('#777'))).blob());
      return { code: 0, depth: 'depth.png' };
    };
    const readHeights = async () => {
      await processing.parseData({ isWalkBorder: false });
      const name = [...files.contents.keys()].find((path) => path.endsWith('/depth.png'))!;
      return (await files.read2Blob(name)).text();
    };
    // The first run is undisturbed and gives the heights to compare with. A spy set by disturb
    // fails once and then falls back to the export function above.
    const heights = await readHeights();
    disturb(kit as PrintKit, files);
    expect(await readHeights()).toBe(heights);
  });
});

test('a textile is printed with fewer dots where the phone has no canvas for them all', async () => {
  vi.mocked(fittedSize).mockReturnValue({ width: 60, height: 30 });
  const { ext, files, processing } = await openOnPrinter(designs.DTG_PRINT!, { sku: UvSku.DOUBLE_UV_DTG });
  await processing.parseData({ isWalkBorder: false });
  // The afterEach above restores the clock and globals but no mocks, so the small size is taken
  // back here.
  vi.mocked(fittedSize).mockReset();
  for (const name of ['source.png', 'whiteLayer.png']) {
    const picture = await files.read2Blob(`${ext.previewPath}/dtf/0/${name}`);
    expect(await createImageBitmap(picture), name).toMatchObject({ width: 60, height: 30 });
  }
});
