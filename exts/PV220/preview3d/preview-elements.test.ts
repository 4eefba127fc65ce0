/*
 * Checks how element records become the list that the 3D preview draws. Flat elements come out as
 * one entry per ink layer, raised ones as a single entry, and all are sorted from the bottom up.
 * The tests vary one base record, so a changed default there shifts the expected numbers.
 */
import { expect, test } from 'vitest';
import type { UvElementRecord } from '../job/element-record';
import { buildReliefPreviewElements } from './preview-elements';

/**
 * `fields` replaces top-level values, while `reliefPara` is merged into its defaults, so a test
 * can change only the order or the picture.
 */
const recordOf = (fields: object, reliefPara: object = {}) =>
  ({
    index: 0,
    id: 'a',
    processingType: 'PLANE_PRINT',
    printPos: { x: 1, y: 2, width: 5, height: 9 },
    layerThicknessMm: 0.5,
    edgeChamfer: 'round',
    edgeWidth: 1,
    whiteInkShrink: 0.05,
    reliefPara: { imgName: 'source.png', zOrder: 4, ...reliefPara },
    ...fields,
  }) as UvElementRecord;
const layers = {
  previewInkLayers: [
    { inkType: 'W', repeatNum: 1 },
    { inkType: 'C', repeatNum: 2 },
  ],
};

test('a flat element is shown layer by layer', () => {
  const edge = { chamfer: 'round', widthMm: 1 };
  // White tops out after 1 slice of 0.5 mm, colour after 1 + 2 = 3 slices, at 1.5 mm. Only the
  // last layer carries the edge.
  const [white, colour, ...others] = buildReliefPreviewElements([recordOf(layers)]);
  expect(others).toEqual([]);
  expect(white).toMatchObject({ id: 'a', inkMode: 'W', depth: 0.5, zOrder: 4, shrinkMm: 0.05 });
  expect(white).not.toHaveProperty('edge');
  expect(colour).toMatchObject({ id: 'a', inkMode: 'C', depth: 1.5, zOrder: 4.01, edge });
});

test('white that would shrink to nothing still adds its height', () => {
  // Shrinking 3 mm from both sides takes 6 mm, more than the narrow side of 5.
  const shown = buildReliefPreviewElements([recordOf({ ...layers, whiteInkShrink: 3 })]);
  expect(shown).toMatchObject([{ inkMode: 'C', depth: 1.5 }]);
});

test('elements lie in the order of the canvas', () => {
  const raised = {
    processingType: 'RELIEF_PRINT',
    printThickness: 0.7,
    inkMode: 'WCV',
    varnishType: 'fluorescentRed',
  };
  const shown = buildReliefPreviewElements([
    recordOf({ ...raised, index: 2 }),
    recordOf({ ...raised, index: 1 }),
    recordOf({ ...raised, index: 3 }, { zOrder: 1 }),
    recordOf({ ...raised, index: 4 }, { imgName: '' }),
  ]);
  // Element 3 has the lowest order; 1 and 2 tie at 4, so the index decides. Element 4 has no
  // picture.
  expect(shown.map(({ index }) => index)).toEqual([3, 1, 2]);
  expect(shown[0]).toMatchObject({ modeType: 3, inkMode: 'WCVr', depth: 0.7 });
});

test('a raised element with layers of its own is as high as it is printed', () => {
  const own = { inkMode: 'SPOT_COLOR_MODE', layerInkTypes: ['W', 'C'], layerInkRepeatNums: [1, 1] };
  const raised = { processingType: 'TEXTURE_PRINT', printThickness: 0.7 };
  // Counted in slices it would be 2 * 0.5 = 1 mm high.
  expect(buildReliefPreviewElements([recordOf({ ...own, ...raised })])).toMatchObject([
    { modeType: 2, inkMode: 'WC', depth: 0.7 },
  ]);
});
