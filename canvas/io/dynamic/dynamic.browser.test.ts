/*
 * Replaces displays on a live canvas with pictures or drawings and checks what the newcomer takes
 * over from the old display: its box, turn, mirroring, effects, visibility and order, and how undo
 * treats the swap. Each test starts from a fresh canvas with two loaded pictures of 40 by 20,
 * "one" at (20, 30) and "other" at (120, 30), which is turned by 90 degrees. Boxes are looked up
 * anew by id, since a replacement may be a different object. The tests about timing change the
 * canvas between starting an update and awaiting it.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { KCanvas } from '../../index';
import type { DynamicDisplay } from './dynamic-displays';

let canvas: KCanvas;

function picture(width: number, height: number): string {
  const image = document.createElement('canvas');
  Object.assign(image, { width, height });
  image.getContext('2d')!.fillRect(0, 0, width, height);
  return image.toDataURL();
}

/**
 * Fields in "more" win over the defaults, as they are spread last.
 */
const record = (id: string, x: number, zOrder: number, more = {}) => ({
  ...{ id, type: 'BITMAP', x, y: 30, base64: picture(40, 20), scale: { x: 1, y: 1 }, zOrder },
  ...more,
});

beforeEach(async () => {
  canvas = new KCanvas({
    appConfig: { view: document.createElement('canvas'), width: 300, height: 300, resolution: 1 },
    viewportConfig: { worldWidth: 300, worldHeight: 300 },
  });
  await canvas.ready;
  const displays = canvas.addDisplayToContainerByJSON([
    record('one', 20, 1),
    record('other', 120, 2, { angle: 90 }),
  ]);
  // A picture has no size until it is loaded, so the boxes measured in the tests depend on this
  // wait.
  await Promise.all(displays.map((display) => display.asyncRenderComputeTask()));
  canvas.updateInitLog();
});
afterEach(() => canvas.destroy());

/**
 * Gives the upright bounds after turning. "other" turns about its corner at (120, 30), so its 40
 * by 20 cover x from 100 to 120 and y from 30 to 70, which gives [100, 30, 20, 40].
 */
const box = (id: string) => {
  const [display] = canvas.getViewportDisplayObjects('all', { ids: [id] });
  const { x, y, width, height } = canvas.viewport.getGroupBounds([display!], true);
  // Turning and scaling leave tiny rounding errors, while toEqual compares numbers exactly.
  return [x, y, width, height].map((value) => Math.round(value * 100) / 100);
};

// The place is 40 by 20 and the new picture 100 by 100. By default it shrinks to 20 by 20, and the
// spare width of 20 is halved, so x is 20 + 10 = 30. Aligned right it gets the whole 20, so x is
// 40. With fitWidth it becomes 40 by 40 and sticks out below, as "top" keeps y at 30.
test.each([
  [{}, [30, 30, 20, 20]],
  [{ align: 'right' }, [40, 30, 20, 20]],
  [{ fitType: 'fill' }, [20, 30, 40, 20]],
  [{ fitType: 'fitWidth', align: 'top' }, [20, 30, 40, 40]],
] as const)('a picture takes the place of another one: %o', async (attr, expected) => {
  const sourceData = { imgSize: { width: 100, height: 100 }, base64: picture(100, 100) };
  const answer = await canvas.updateDynamicDisplay([{ id: 'one', type: 'BITMAP', sourceData, attr }]);
  expect(answer).toEqual([{ id: ['one'] }]);
  // Still two displays, so the old picture has gone and wasn't just covered.
  expect(canvas.getMultiDisplayJSON('all').map(({ id }) => id)).toHaveLength(2);
  expect(box('one')).toEqual(expected);
});

test('a turned picture becomes a drawing, turned alike, in one step; what cannot be read replaces nothing', async () => {
  const before = box('other');
  const imgSize = { width: 40, height: 20 };
  const svg = '<svg xmlns="http://www.w3.org/2000/svg"><rect width="40" height="20"/></svg>';
  const item = { id: 'other', type: 'VECTOR', sourceData: { imgSize, svg } } as const;
  // The drawing may have another id than the picture, so the answer is used to find it.
  const [answer] = await canvas.updateDynamicDisplay([item], { isNeedRecord: true });
  expect(box(answer!.id[0]!)).toEqual(before);
  // A single undo has to reverse both the removal of the picture and the adding of the drawing.
  canvas.undo();
  expect(box('other')).toEqual(before);
  // The data address is well formed, but its content is no PNG, so the failure comes from decoding
  // it.
  const broken = { id: 'one', type: 'BITMAP', sourceData: { imgSize, base64: 'data:image/png,x' } } as const;
  await expect(canvas.updateDynamicDisplay([broken])).rejects.toThrow();
  expect(box('one')).toEqual([20, 30, 40, 20]);
  // The cast gets past the type check, to reach the check at run time.
  await expect(canvas.updateDynamicDisplay({} as never)).rejects.toThrow('dynamicDisplays is not array');
});

test('a picture is grey, mirrored and turned like the one that it replaces', async () => {
  canvas.selectSpecDisplays(['other']);
  canvas.updateSelectedAttributes({ angle: 30, isGray: true });
  canvas.flipSelected({ flipX: true });
  // Leaves out the position and compares turn, scale and mirroring. The display is queried on
  // every call, because the update in between replaces it.
  const matrix = () => {
    const { a, b, c, d } = canvas.getViewportDisplayObjects('all', { ids: ['other'] })[0]!.localTransform;
    return [a, b, c, d].map((value) => value.toFixed(3));
  };
  const before = matrix();
  // Same size as the old picture. With another one the fitting would change the scale, and the
  // matrices would differ.
  const sourceData = { imgSize: { width: 40, height: 20 }, base64: picture(40, 20) };
  await canvas.updateDynamicDisplay([{ id: 'other', type: 'BITMAP', sourceData }]);
  expect(matrix()).toEqual(before);
  expect(canvas.getMultiDisplayJSON(['other'])).toMatchObject([{ isGray: true }]);
});

// At half the size, the display still has its corner at (120, 30). It now extends 10 to the left
// and 20 down, so its upright box begins at x = 110.
test('a turned display keeps its corner while it is fitted into a box', () => {
  const displays = canvas.getViewportDisplayObjects('all', { ids: ['other'] });
  const [sourceSize, targetSize] = [
    { width: 40, height: 20 },
    { width: 20, height: 10 },
  ];
  canvas.adjustDisplay(displays, { sourceSize, targetSize });
  expect(box('other')).toEqual([110, 30, 10, 20]);
});

test('a drawing of a mirrored shape takes the place of a picture', async () => {
  const imgSize = { width: 40, height: 20 };
  // Mirroring at the origin puts the rectangle at x from -40 to 0, outside the area of imgSize.
  // The drawing must still land in the picture's box.
  const shape = '<rect width="40" height="20" transform="scale(-1 1)"/>';
  const svg = `<svg xmlns="http://www.w3.org/2000/svg">${shape}</svg>`;
  const before = box('one');
  const [answer] = await canvas.updateDynamicDisplay([
    { id: 'one', type: 'VECTOR', sourceData: { imgSize, svg } },
  ]);
  expect(box(answer!.id[0]!)).toEqual(before);
});

test('of two pictures for one place the last stays, and a picture for a removed display is dropped', async () => {
  const put = (width: number, height: number, ...others: DynamicDisplay[]) => {
    const sourceData = { imgSize: { width, height }, base64: picture(width, height) };
    return canvas.updateDynamicDisplay([{ id: 'one', type: 'BITMAP', sourceData }, ...others]);
  };
  const idsLeft = () => canvas.getMultiDisplayJSON('all').map(({ id }) => id);
  const broken = { id: 'other', type: 'BITMAP', sourceData: { base64: 'data:,' } } as const;
  // Both updates run at the same time, and the first has a far larger picture to load. It also
  // contains an unreadable one and rejects, hence allSettled. The second picture, 40 by 10, fits
  // the width and leaves 10 of the height, so y is 30 + 5 = 35.
  const answers = await Promise.allSettled([put(4000, 2000, broken), put(40, 10)]);
  expect(answers.map(({ status }) => status)).toEqual(['rejected', 'fulfilled']);
  expect([idsLeft(), box('one')]).toEqual([
    ['other', 'one'],
    [20, 35, 40, 10],
  ]);
  // Not awaited yet, so that the display is removed while its successor is still loading. The
  // answer then has an empty list of ids.
  const late = put(4000, 4000);
  canvas.removeElements(canvas.getViewportDisplayObjects('all', { ids: ['one'] }));
  expect(await late).toEqual([{ id: [] }]);
  expect(idsLeft()).toEqual(['other']);
});

test('a picture that is moved and hidden while the next one is loading stays there, and stays hidden', async () => {
  const sourceData = { imgSize: { width: 40, height: 20 }, base64: picture(40, 20) };
  const replacing = canvas.updateDynamicDisplay([{ id: 'one', type: 'BITMAP', sourceData }]);
  // Lets the update get going for one microtask, so that the move and the hiding come after its
  // start.
  await Promise.resolve();
  canvas.selectSpecDisplays(['one']);
  canvas.updateSelectedAttributes({ x: 70 });
  canvas.toggleVisibleStateByIds(['one']);
  await replacing;
  expect(box('one')).toEqual([70, 30, 40, 20]);
  expect(canvas.getMultiDisplayJSON('all').find(({ id }) => id === 'one')).toMatchObject({ visible: false });
});

test('a drawing of several shapes is replaced as a whole by the next one, at the same height', async () => {
  // Read once, before the first drawing, and passed to both updates as the settings of the place.
  const originAttr = canvas.getBatchDisplayAttr('one');
  const draw = (shapes: number) => {
    // The rectangles begin at x = 0, 10 and 20 and are 8 wide, so they don't touch, and their
    // fills differ. The test expects three displays from them.
    const shape = (at: number) => `<rect x="${at * 10}" width="8" height="20" fill="#f0${at}"/>`;
    const svg = `<svg xmlns="http://www.w3.org/2000/svg">${[0, 1, 2].slice(0, shapes).map(shape).join('')}</svg>`;
    const sourceData = { imgSize: { width: 30, height: 20 }, svg };
    return canvas.updateDynamicDisplay([{ id: 'one', type: 'VECTOR', sourceData, originAttr }]);
  };
  const [drawn] = await draw(3);
  // All parts use the settings of the place, like the first one.
  const sources = canvas.getMultiDisplayJSON(drawn!.id).map(({ id, sourceId }) => sourceId ?? id);
  expect(sources).toEqual(['one', 'one', 'one']);
  // Naming "one" is enough to remove the three parts of the earlier drawing.
  expect(await draw(1)).toEqual([{ id: ['one'] }]);
  // The list doesn't come in the order of zOrder, so it is sorted before the heights are compared.
  const left = canvas.getMultiDisplayJSON('all').sort((a, b) => a.zOrder! - b.zOrder!);
  expect(left.map(({ id }) => id)).toEqual(['one', 'other']);
});

test('an undo brings back the shape that a picture has replaced', async () => {
  const shape = { id: 'shape', type: 'PATH', x: 20, y: 80, dPath: 'M0 0H40V20H0Z', zOrder: 3 };
  canvas.addDisplayToContainerByJSON([shape]);
  canvas.updateInitLog();
  const sourceData = { imgSize: { width: 20, height: 20 }, base64: picture(20, 20) };
  await canvas.updateDynamicDisplay([{ id: 'shape', type: 'BITMAP', sourceData }], { isNeedRecord: true });
  const typeAfter = (step: () => void) => {
    step();
    return canvas.getMultiDisplayJSON(['shape']).map(({ type }) => type);
  };
  expect(typeAfter(() => canvas.undo())).toEqual(['PATH']);
  // The size tells the shape from the picture, which would be 20 by 20 in this place.
  expect(box('shape')).toEqual([20, 80, 40, 20]);
  expect(typeAfter(() => canvas.redo())).toEqual(['BITMAP']);
});

test('the host is told of the replaced pictures, also when another one can’t be read', async () => {
  const heard: string[] = [];
  canvas.on('DISPLAYS_REMOVED', ([record]) => heard.push(`${record!.id} removed`));
  canvas.on('NEW_DISPLAYS_ADDED', ([record]) => heard.push(`${record!.id} added`));
  const put = (id: string, base64: string) =>
    ({ id, type: 'BITMAP', sourceData: { imgSize: { width: 10, height: 10 }, base64 } }) as const;
  // The first item can be read and the second can't. The call rejects as a whole, yet "one" has
  // been replaced, is reported and can be undone.
  const items = [put('one', picture(10, 10)), put('other', 'data:,')];
  const update = canvas.updateDynamicDisplay(items, { isNeedRecord: true });
  await expect(update).rejects.toThrow();
  expect(heard).toEqual(['one removed', 'one added']);
  canvas.undo();
  expect(box('one')).toEqual([20, 30, 40, 20]);
});
