/*
 * Checks the rules by which a design becomes print data, without a phone: small hand-made settings
 * go in, and the planned inks, slices, profile names, groups of elements or heights are compared
 * with numbers that can be worked out by hand. Ink tests go through planOf, which plans the layers
 * of one element, and textOf, which writes a plan as short text; some pass the plan on to
 * slicedLayersOf and inksOfSlices. Two further groups cover which elements may share a picture,
 * and how settings are read from a project.
 */
import { describe, expect, test, vi } from 'vitest';
import { createTaggedLogger } from '@/common/log';
import { askUntilTold } from '@/common/timing';
import { UvSku } from '../model/hardware';
import type { UvPrinter } from '../uv-printer';
import type { CanvasDisplay } from './canvas-helper';
import { getIccName, resolveIccName } from './colour-profile';
import { textureDepthUpperNormalize } from './depth-pictures';
import { getUVElementContext } from './element-context';
import { filmLayersOf } from './film-param';
import { getCommonInkLayers, type PrintedElement } from './ink-layers';
import { getUVElementMergedContexts, joinNeighbours } from './merge-elements';
import { withModeDefaults } from './mode-defaults';
import { toGrey } from './print-images';
import type { ElementSettings } from './print-settings';
import { prnParam } from './prn-param';
import { getSliceLayerNum, inksOfSlices, slicedLayersOf } from './slice-layers';

/**
 * Plans a flat element on a printer of type SINGLE_UV unless told otherwise; the fields of the
 * element replace the default printType.
 */
const planOf = (element: Partial<PrintedElement>, sku: UvSku = UvSku.SINGLE_UV) =>
  getCommonInkLayers(
    { printType: 'PLANE_PRINT', ...element },
    { settings: { dpiAndPassNum: '720_720' }, printer: { sku } },
  );
const textOf = ({ inkLayers }: ReturnType<typeof planOf>) =>
  inkLayers.map(({ inkType, repeatNum }) => `${inkType}${repeatNum}`).join(' ');

describe('the inks of an element', () => {
  const relief = { printType: 'RELIEF_PRINT', inkMode: 'WCV', printThickness: 0.2 } as const;
  const fluorescent = { inkModeGroup: 'fluorescent', fluorInkMode: 'WCVr', 'inkLayer-3': 4 } as const;
  const customLayered = { inkLayers: ['HW', 'VR'].map((inkType) => ({ inkType, mask: '' })) };
  const ownLayers = { ...relief, inkMode: 'SPOT_COLOR_MODE', customLayered } as const;
  // In these rows a height of 0.2 makes ten layers, and the bottom ink takes what the others
  // leave: W8 C1 V1. A ratio of 0.5 halves that to five, so W3 C1 V1, while 1.5 is no valid part
  // and changes nothing. At height 0 each ink still keeps one layer. The printer decides about
  // special inks: VR becomes V, and HW becomes W, where it can't print them.
  test.each([
    ['each flat layer has its own number', { inkMode: 'WC', 'inkLayer-1': 3 }, 'W3 C1', UvSku.SINGLE_UV],
    ['the bottom makes the height', relief, 'W8 C1 V1', UvSku.SINGLE_UV],
    ['a part of the height', { ...relief, textureDepthMaxRatio: 0.5 }, 'W3 C1 V1', UvSku.SINGLE_UV],
    ['no part at all', { ...relief, textureDepthMaxRatio: 1.5 }, 'W8 C1 V1', UvSku.SINGLE_UV],
    ['the lowest print has all layers', { ...relief, printThickness: 0 }, 'W1 C1 V1', UvSku.SINGLE_UV],
    ['gloss for fluorescent gloss', fluorescent, 'W1 C1 V4', UvSku.DOUBLE_UV_DTG],
    ['fluorescent gloss', fluorescent, 'W1 C1 VR4', UvSku.DOUBLE_UV],
    ['red gloss', { ...relief, glossType: 'fluorescentRed' }, 'W8 C1 VR1', UvSku.DOUBLE_UV],
    ['own layers', ownLayers, 'HW9 VR1', UvSku.DOUBLE_UV],
    ['own layers without the inks of a second head', ownLayers, 'W9 V1', UvSku.SINGLE_UV],
    ['no red gloss', { ...relief, glossType: 'fluorescentRed' }, 'W8 C1 V1', UvSku.SINGLE_UV],
  ] as const)('%s', (_, element, layers, sku) => {
    expect(textOf(planOf(element, sku))).toBe(layers);
  });

  test('any white at the bottom of a relief follows its heights', () => {
    // The bottom ink is HW here, not plain W, and must count as white all the same.
    const [bottom, gloss] = slicedLayersOf(planOf(ownLayers, UvSku.DOUBLE_UV));
    expect([bottom!.isRelief, gloss!.isRelief]).toEqual([true, false]);
  });

  test('a raised print has colour between its layers of white', () => {
    const plan = planOf({ printType: 'RELIEF_PRINT', inkMode: 'WC', printThickness: 0.2 });
    const layers = slicedLayersOf(plan);
    // The plan has nine layers of white and one of colour. With an interval of 4, a colour slice
    // follows each four whites, which adds two: 10 + 2 = 12 slices. A full colour layer makes it
    // 13.
    expect(layers.flatMap((layer) => inksOfSlices(layer, 4)).join('')).toBe('WWWWCWWWWCWC');
    expect(getSliceLayerNum({ ...plan, periodicInterval: 4 })).toBe(12);
    expect(getSliceLayerNum({ ...plan, periodicInterval: 4, insertFullColorLayer: true })).toBe(13);
  });

  test('no white covers the colours of a raised print', () => {
    // Two whites before the colour share the height that one would fill, so the slices are the
    // same as for WC and end with colour.
    const plan = planOf({ printType: 'RELIEF_PRINT', inkMode: 'WWC', printThickness: 0.2 });
    const layers = slicedLayersOf(plan);
    expect(layers.flatMap((layer) => inksOfSlices(layer, 4)).join('')).toBe('WWWWCWWWWCWC');
  });
});

// Without a mode the name says uv, and without a saving mode cmyk. The ending for high speed
// exists for uv with cmyk but not for dtg. A given file name is used if it has the expected form,
// with the mode put in; a path such as the one to secret is passed over, and the resolution
// decides.
test.each([
  ['720x1440-uv-k.icm', { mode: 'UV_PRINT', dpiAndPassNum: '720_1440', inkSavingMode: 'k' }],
  ['720x1440-uv-cmyk-high.icm', { mode: 'UV_PRINT', dpiAndPassNum: '720_1440', highSpeedPrint: true }],
  ['720x1440-dtg-cmyk.icm', { mode: 'DTG_PRINT', dpiAndPassNum: '720_1440', highSpeedPrint: true }],
  ['720x720-uv-k.icm', { optionalIccFileName: '720x720-k.icm' }],
  ['720x540-uv-cmyk.icm', { optionalIccFileName: '../../secret', dpiAndPassNum: '720_540' }],
  ['Chart-1200-black-j3-0.4-128-20240719.icm', { dpiAndPassNum: '360_180', inkSavingMode: 'cmyk' }],
])('the profile %s', (name, settings) => {
  expect(getIccName(settings)).toBe(name);
});

test('one lost answer of the phone does not select the wrong colour profile', async () => {
  // Rejects the first question and answers true to those after it.
  const answer = vi.fn(async () => true).mockRejectedValueOnce('no answer');
  // The file service repeats its question in the same way.
  const exists = () => askUntilTold(answer);
  const currentModeData = { mode: 'UV_PRINT', dpiAndPassNum: '720_1440', highSpeedPrint: true };
  const ext = { currentModeData, basePath: '/app', fileHelper: { exists } } as unknown as UvPrinter;
  expect(await resolveIccName(ext, createTaggedLogger(''))).toBe('720x1440-uv-cmyk-high.icm');
});

test('elements that lie near each other are printed together, also when a third one links them', () => {
  const at = (x: number, y = 0) => ({ x, y, width: 10, height: 10 });
  // The spacing counts on both sides, so a gap must be below 2 * 75 = 150 across and 2 * 5 = 10
  // down. From 0 to 10 and from 160 on leaves exactly 150, which is too far; 159.9 is near enough.
  const spacing = { x: 75, y: 5 };
  expect(joinNeighbours([at(0), at(160)], spacing)).toEqual([[0], [1]]);
  expect(joinNeighbours([at(0), at(159.9)], spacing)).toEqual([[0, 1]]);
  expect(joinNeighbours([at(0), at(0, 20)], spacing)).toEqual([[0], [1]]);
  expect(joinNeighbours([at(0), at(300), at(150)], spacing)).toEqual([[0, 1, 2]]);
});

test('joining a thousand elements takes less than a second', () => {
  // A grid of 50 by 20 with gaps of 1, so links from neighbour to neighbour join all of it into
  // one group.
  const places = Array.from({ length: 1000 }, (_, at) => {
    return { x: 5 * (at % 50), y: 5 * Math.floor(at / 50), width: 4, height: 4 };
  });
  const start = performance.now();
  expect(joinNeighbours(places, { x: 5, y: 5 })).toEqual([[...places.keys()]]);
  expect(performance.now() - start).toBeLessThan(1000);
});

test('joining a thousand labels on differing grounds takes less than a second', () => {
  const places = Array.from({ length: 2000 }, (_, at) => {
    return { x: 5 * Math.floor(at / 2), y: 0, width: 4, height: 4 };
  });
  // Even elements are grounds, each of its own kind; odd ones are labels of kind 1, lying exactly
  // on the ground before them. Label 3 is near label 1 and of its kind, but joining it would print
  // it before ground 2. So each element stays alone, though all labels have to be considered.
  const kinds = places.map((_, at) => (at % 2 ? 1 : at));
  const start = performance.now();
  expect(joinNeighbours(places, { x: 5000, y: 5 }, kinds)).toEqual(kinds.map((_, at) => [at]));
  expect(performance.now() - start).toBeLessThan(1000);
});

test.each([
  ['PLANE_PRINT', { whiteEdgeReduction: 0.3 }],
  ['TEXTURE_PRINT', { saveInk: 0.5 }],
  ['TEXTURE_PRINT', { enableBilateralSmooth: true }],
  ['TEXTURE_PRINT', { sidePrintColor: true }],
] as const)(
  'an element that is printed in another way than its neighbour gets a picture of its own (%s, %o)',
  async (printType, own) => {
    const contextOf = (key: string, settings: object) => ({
      ...{ key, printType, processingType: '', canvasData: { id: key } },
      uvCustomize: { inkMode: 'WC', ...settings },
    });
    const merge = async (...settings: object[]) => {
      const contexts = settings.map((one, at) => contextOf(`element${at}`, one));
      const { outputItems } = await getUVElementMergedContexts(contexts, {
        job: { settings: {}, printer: {} },
        // All elements lie at the same place, so distance can't keep them apart and the setting
        // alone decides.
        placeOf: async () => ({ x: 0, y: 0, width: 10, height: 10 }),
        logger: createTaggedLogger('[test]'),
      });
      return outputItems.length;
    };
    expect([await merge(own, own), await merge({}, own)]).toEqual([1, 2]);
  },
);

test('an element that lies on another one is never printed below it', () => {
  const at = (x: number) => ({ x, y: 0, width: 10, height: 10 });
  const spacing = { x: 75, y: 5 };
  const [under, between, above] = [at(0), at(5), at(8)];
  // The third covers part of the second (8 to 18 against 5 to 15), so it can't join the first,
  // which is printed earlier. In the next case the second lies at 20 to 30, clear of the third,
  // and the first and third may be joined across it.
  expect(joinNeighbours([under, between, above], spacing, [0, 1, 0])).toEqual([[0], [1], [2]]);
  expect(joinNeighbours([under, at(20), above], spacing, [0, 1, 0])).toEqual([[0, 2], [1]]);

  let seed = 41;
  const below = (limit: number) => {
    // A fixed seed gives the same designs in each run, so a failure can be repeated. The product
    // stays far below 2 ** 53 and is therefore exact.
    seed = (seed * 16_807) % 2_147_483_647;
    return seed % limit;
  };
  for (let design = 0; design < 200; design++) {
    const places = Array.from({ length: 12 }, () => {
      return { x: below(60), y: below(60), width: 1 + below(30), height: 1 + below(30) };
    });
    const kinds = places.map(() => below(3));
    // Holds for each element the first index of its part, which stands for the moment it is
    // printed. Equal numbers mean the same picture; a smaller one for the upper element would mean
    // it is printed too early.
    const printedWith = places.map((_, element) => element);
    for (const part of joinNeighbours(places, spacing, kinds)) {
      for (const element of part) printedWith[element] = part[0]!;
    }
    const isOver = (upper: number, lower: number) => {
      const [a, b] = [places[upper]!, places[lower]!];
      // Strict comparisons: elements that merely touch at an edge don't cover each other and may
      // be printed in either order.
      return a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height;
    };
    for (const [upper] of places.entries()) {
      for (let lower = 0; lower < upper; lower++) {
        if (isOver(upper, lower)) expect(printedWith[upper]).toBeGreaterThanOrEqual(printedWith[lower]!);
      }
    }
  }
});

test('any number of stickers with labels that are printed in another way makes two pictures', async () => {
  const contexts = ['WCV', ...Array<string[]>(300).fill(['WC', 'WCV']).flat()].map((inkMode, at) => ({
    ...{ key: `${at}`, printType: 'PLANE_PRINT' as const, processingType: '', canvasData: { id: `${at}` } },
    uvCustomize: { inkMode },
  }));
  const { outputItems } = await getUVElementMergedContexts(contexts, {
    job: { settings: {}, printer: {} },
    // Elements 1 and 2 both lie at 12, elements 3 and 4 at 24: a sticker and the label on it.
    // Element 0 stands alone at 0. The labels can't join it, although they have its inks, because
    // their stickers are printed later; they form a picture of their own after the 300 stickers.
    placeOf: async (id) => ({ x: 12 * Math.ceil(Number(id) / 2), y: 0, width: 10, height: 10 }),
    logger: createTaggedLogger('[test]'),
  });
  expect(outputItems.map(({ idsToExport }) => idsToExport.length)).toEqual([1, 300, 300]);
});

test.each([
  ['stretched to full height', [0, 64, 128], false, 128, [0, 128, 255]],
  ['upside down', [255, 191, 127], true, 128, [255, 128, 0]],
  ['full already', [0, 255, 7], false, 255, [0, 255, 7]],
  ['flat', [0, 0, 0], false, 0, [255, 255, 255]],
])('heights of a texture: %s', (_, greys, isInverted, maximum, expected) => {
  // The last pixel is transparent, and counts for nothing.
  const data = Uint8ClampedArray.from([...greys.flatMap((grey) => [grey, grey, grey, 255]), 99, 99, 99, 0]);
  // Changes data in place and answers the highest value found before stretching. For 0, 64, 128
  // that is 128, and 64 becomes 64 * 255 / 128 = 127.5, stored as 128. Upside down, 255 is the
  // lowest point, so 127 has the height 128.
  const result = textureDepthUpperNormalize({ data, width: 4, height: 1 }, isInverted);
  expect(result.maximum).toBe(maximum);
  expect([0, 4, 8, 12].map((at) => data[at])).toEqual([...expected, 99]);
});

test('the soft edge of a drawing makes its texture no higher', () => {
  const heights = { data: Uint8ClampedArray.of(128, 128, 128, 255, 255, 255, 255, 1), width: 2, height: 1 };
  // The second pixel has an alpha of 1, below INK_ALPHA, so toGrey makes it transparent. Otherwise
  // its 255 would be the maximum and the drawing at 128 wouldn't be stretched to full height.
  toGrey(heights);
  expect(textureDepthUpperNormalize(heights).maximum).toBe(128);
});

test('a film print has white only where it is wanted', () => {
  const inksOf = (inkMode: string, whiteInkLayer: string) =>
    filmLayersOf({ inkMode, whiteInkLayer }, false).map((layer) => layer.inkMode);
  // The order of the inks is kept. With none the white is dropped beside a colour, but stays where
  // it is the sole ink, as nothing would be left to print.
  expect(inksOf('CW', 'fill')).toEqual(['C', 'W']);
  expect(inksOf('WC', 'none')).toEqual(['C']);
  expect(inksOf('W', 'none')).toEqual(['W']);
});

test('settings that a project leaves open come from its mode', () => {
  const told = { mode: 'ROLL_MATERIAL', curingPower: null, frameNum: undefined, feathering: 0 };
  // Null and undefined count as open, but 0 is a choice and stays. An empty text is open for
  // curingPower, which needs a number, yet a valid value for inkSavingMode. A mode without
  // defaults is answered unchanged.
  expect(withModeDefaults(told)).toMatchObject({ curingPower: 50, frameNum: 1, feathering: 0 });
  const emptied = { mode: 'UV_PRINT', curingPower: '', inkSavingMode: '' };
  expect(withModeDefaults(emptied)).toMatchObject({ curingPower: 50, inkSavingMode: '' });
  expect(withModeDefaults({ mode: 'LASER_PLANE' })).toEqual({ mode: 'LASER_PLANE' });
});

function readElement(told: object) {
  const customize = told as ElementSettings;
  // The settings are found under the name of the processingType, so both places must name the same
  // one.
  const display = { processingType: 'VECTOR_PRINT', data: { VECTOR_PRINT: { parameter: { customize } } } };
  const design = { exportIds: ['a'], appendTempDisplays: [], displays: new Map([['a', display]]) };
  return getUVElementContext('a', new Map([['a', {} as CanvasDisplay]]), design)!.uvCustomize;
}

test('a print has the height that its project names, also if that is a text', () => {
  const customLayered = { inkLayers: [{ inkType: 'W', repeatNum: '3', mask: '' }] };
  // Numbers may come as text, also inside the own layers, and true counts as 1.
  const uvCustomize = readElement({ printThickness: '2', saveInk: '0.3', 'inkLayer-1': true, customLayered });
  expect(uvCustomize).toMatchObject({ printThickness: 2, saveInk: 0.3, 'inkLayer-1': 1 });
  expect(uvCustomize.customLayered!.inkLayers).toMatchObject([{ repeatNum: 3 }]);
});

test('a print with fluorescent ink needs no other inks, for which its project may have null', () => {
  const told = { inkMode: null, inkModeGroup: 'fluorescent', fluorInkMode: 'CVr' };
  expect(textOf(planOf(readElement(told), UvSku.DOUBLE_UV))).toBe('C1 VR1');
});

test('the plate is lowered by the printed thickness, also for an element with a coarser resolution', () => {
  const elements = [{ layerThicknessMm: 0.0025, processingType: 'RELIEF_PRINT' }];
  const job = { settings: { dpiAndPassNum: '720_720' }, printer: {}, elements };
  // 25 slices of 0.02 mm.
  expect(prnParam(job as never).printDataPara.NLayers_ReduceDistance).toBe(0.5);
});
