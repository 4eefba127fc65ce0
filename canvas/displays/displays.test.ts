/*
 * Checks displays mostly from the outside: a record goes in, and the tests look at the record
 * written back, the bounds, the visible children or the path string. `load` puts records into a
 * plain container and places them there, and the round-trip and colour tests build on it. Other
 * tests make one display, set its scale by hand and then call `transformUpdate` or
 * `transformCommit`, since a changed scale reaches the geometry only through these calls. Several
 * compare objects with `toBe`, because keeping the same mesh or array is the point there.
 */
import { Container } from 'pixi.js';
import { describe, expect, test } from 'vitest';
import type { DisplayJSON, DisplayPatch } from '../vocab/display-json';
import { createDisplayFn } from './all-displays';
import { CircleDisplay } from './circle-display';
import { ContainerDisplay } from './container-display';
import type { Display } from './display';
import { getDisplayPathString } from './display-paths';
import { LineDisplay } from './line-display';
import type { PaintedMesh } from './painted-mesh';
import { CurvePathDisplay, PathDisplay } from './path-display';
import { PenDisplay } from './pen-display';
import { RegularPolygonDisplay, StarDisplay } from './point-shape-display';
import { PolygonDisplay } from './polygon-display';
import { combinePoints } from './real-points';
import { RectDisplay } from './rect-display';

const SQUARE = 'M0 0H10V10H0Z';
/**
 * `isShiftHeld` reads only `nativeEvent.shiftKey`, so this much of a pointer event is enough.
 */
const shift = { nativeEvent: { shiftKey: true } } as never;

/** Writes and reads a design as the canvas does. */
function load(records: DisplayPatch[]): { world: Container; displays: Display[]; written: DisplayJSON[] } {
  // `x` and `y` in a record are the corner of the display's box, not its position. For a PEN whose
  // points begin at (4, 4) the two differ, so `placeAt` has to run after creation. It also needs
  // the parent, so `addChild` comes first.
  const world = new Container();
  const displays = records.map((record) => {
    const display = createDisplayFn(record.type!, record)!;
    world.addChild(display);
    display.placeAt({ x: record.x ?? 0, y: record.y ?? 0 }, world);
    return display;
  });
  return { world, displays, written: displays.map((display) => display.toJSON(world)) };
}

/**
 * Uneven scale together with skew makes `transformRecord` take the matrix apart fully. `skew.y` is
 * 0 because a record has the whole skew in `x`, and only then does the angle come back as 33.
 */
const turned = { x: 7, y: 3, angle: 33, scale: { x: 1.7, y: 0.3 }, skew: { x: 0.4, y: 0 } };
const kinds: DisplayPatch[] = [
  { type: 'CIRCLE', x: 1, y: 2, angle: 20, width: 30, height: 20, scale: { x: 0.01, y: 0.01 } },
  { type: 'RECT', x: 1, y: 2, angle: 70, width: 30, height: 20, radius: 3 },
  { type: 'REGULAR_POLYGON', ...turned, count: 3, oWidth: 20, oHeight: 10 },
  { type: 'STAR', ...turned, count: 7, starInnerScale: 0.6, oWidth: 20, oHeight: 10 },
  { type: 'LINE', ...turned, endPoint: { x: 9, y: -4 } },
  { type: 'POLYGON', ...turned, points: [3, 3, 8, 9, -4, 7], isClosePath: true },
  { type: 'PATH', ...turned, dPath: 'M5 5C9 9 20 0 30 7L8 30Z', fillRule: 'evenodd' },
  {
    type: 'PEN',
    ...turned,
    points: [
      { x: 4, y: 4 },
      { x: 20, y: 9 },
    ],
    controlPoints: {
      1: [
        { x: 9, y: 0 },
        { x: 30, y: 18 },
      ],
    },
  },
];

// The first pass may change last digits or fill in defaults, so the angle is only compared
// closely. From the first written record on, everything must be equal, or saving an untouched
// design would change it.
test.each(kinds)('a $type comes back from its record where it was, and then changes no more', (record) => {
  const { written } = load([record]);
  expect(written[0]).toMatchObject({ type: record.type, x: record.x, y: record.y });
  expect(written[0]!.angle).toBeCloseTo(record.angle!);
  const again = load(written).written;
  expect(again).toEqual(written);
  expect(load(again).written).toEqual(again);
});

test('unknown kinds and records that cannot be shown give nothing', () => {
  expect(createDisplayFn('ANCHOR_POINT')).toBeUndefined();
  expect(createDisplayFn('PATH', { layerColor: 'no colour', dPath: SQUARE })).toBeUndefined();
  expect(createDisplayFn('PATH', { dPath: SQUARE })).toBeInstanceOf(PathDisplay);
  const curved = createDisplayFn('PATH', { dPath: SQUARE, curveSetting: { adaptive: false } });
  expect(curved).toBeInstanceOf(CurvePathDisplay);
  // Importing the factory also puts it on `globalThis`. If that were lost, the optional call would
  // give undefined and the comparison with 'PATH' would fail.
  const forOtherPages = (globalThis as { createDisplayFn?: typeof createDisplayFn }).createDisplayFn;
  expect(forOtherPages?.('PATH', { dPath: SQUARE })?.type).toBe('PATH');
});

describe('a record', () => {
  test('changes what it names and nothing else', () => {
    const rect = new RectDisplay({
      id: 'one',
      x: 1,
      y: 2,
      width: 10,
      height: 10,
      zOrder: 3,
      customData: { b: 2 },
    });
    // The empty id is falsy and is skipped, `angle` alone leaves `x` and `y` as they were, and
    // `customData` is merged key by key instead of being replaced.
    rect.parseJSON({ id: '', angle: 90, customData: { a: 1 } });
    expect(rect).toMatchObject({ id: 'one', x: 1, y: 2, angle: 90, zOrder: 3, customData: { a: 1, b: 2 } });
    // 0 is a real order. `zOrder` is taken because the key is in the record, so a check for
    // truthiness would lose it and leave 3.
    rect.parseJSON({ zOrder: 0, x: 5 });
    expect(rect).toMatchObject({ zOrder: 0, x: 5, y: 2 });
  });

  test('with an empty group tag gives the display one of its own', () => {
    const [one, other] = [new RectDisplay({ groupTag: '' }), new RectDisplay({ groupTag: '' })];
    expect(one.groupTag).toMatch(/^[0-9a-f-]{36}$/);
    // The getter must store the tag that it makes. A new one on each read would tear a group
    // apart.
    expect(one.groupTag).toBe(one.groupTag);
    expect(one.groupTag).not.toBe(other.groupTag);
  });

  test('is written as the container sees the display', () => {
    // The parent is turned by 30 degrees and the rectangle by another 30, so the world sees 60,
    // the parent 30 and the rectangle itself 0.
    const parent = new Container({ rotation: Math.PI / 6 });
    const world = new Container({ children: [parent] });
    const rect = parent.addChild(new RectDisplay({ angle: 30, width: 10, height: 10 }));
    expect(rect.toJSON(world).angle).toBeCloseTo(60);
    expect(rect.toJSON(parent).angle).toBeCloseTo(30);
    expect(rect.toJSON(rect).angle).toBe(0);
  });
});

test('a new colour leaves the geometry alone', () => {
  const { displays } = load([
    { type: 'PATH', dPath: SQUARE, isFill: true },
    { type: 'PATH', dPath: SQUARE, isFill: false },
  ]);
  for (const display of displays) {
    const mesh = display.children[0] as PaintedMesh;
    // Kept from before the change, because `toBe` below compares identity: arrays with equal
    // numbers but built anew would fail.
    const { positions, indices } = mesh.geometry;
    display.parseJSON({ layerColor: '#ff0000', layerTag: '#ff0000' });
    expect(mesh.tint).toBe(0xff0000);
    expect(display.children[0]).toBe(mesh);
    expect(mesh.geometry.positions).toBe(positions);
    expect(mesh.geometry.indices).toBe(indices);
  }
});

test.each([true, false])(
  'laser work is visible on the white canvas in any layer colour, filled: %s',
  (isFill) => {
    // White and cream are darkened to 0.6 of each channel: 0xff becomes 0x99, 0xf8 becomes 0x95
    // and 0xe0 becomes 0x86. Yellow and middle grey come through unchanged.
    const colors = ['#ffffff', '#fff8e0', '#ffff00', '#808080'];
    const shape = { type: 'PATH', dPath: SQUARE, isFill };
    const { displays } = load([
      ...colors.map((layerColor) => ({ ...shape, layerColor })),
      { ...shape, fillColor: 0xffffff, lineColor: 0xffffff },
    ]);
    const tints = displays.map(({ children: [mesh] }) => (mesh as PaintedMesh).tint);
    // The last colour doesn't belong to a layer, as tools have white frames.
    expect(tints).toEqual([0x999999, 0x999586, 0xffff00, 0x808080, 0xffffff]);
  },
);

test('a shape without size is not drawn, as it would hide its neighbours', () => {
  const rect = new RectDisplay({ width: 0, height: 0 });
  new Container({ children: [rect] });
  rect.draw();
  // A child counts as drawn only if both flags are set, so the test holds whichever of them hides
  // it.
  const isDrawn = () => rect.children.some(({ visible, renderable }) => visible && renderable);
  expect(isDrawn()).toBe(false);
  rect.parseJSON({ width: 10, height: 10 });
  expect(isDrawn()).toBe(true);
});

test.each<DisplayPatch>([
  { type: 'LINE', endPoint: { x: 0, y: 0 } },
  { type: 'PATH', dPath: 'M5 5h0' },
  {
    type: 'PEN',
    points: [
      { x: 5, y: 5 },
      { x: 5, y: 5 },
    ],
  },
])('a $type without any length is not valid for a job', (record) => {
  // The factory still returns a display for these records, so the `!` holds. Only `isVaild` turns
  // them down.
  expect(createDisplayFn(record.type!, record)!.isVaild()).toBe(false);
});

test('the laser view shows a fill or an outline, the print view what the style says', () => {
  const rect = new RectDisplay({ width: 10, height: 10, isFill: true, enableFill: true });
  const shown = () => [rect.hasVisibleFill(), rect.hasVisibleStroke()];
  expect(shown()).toEqual([true, false]);
  // In the laser view the outline is defined as the absence of a visible fill, so switching one
  // off must bring the other back.
  rect.toggleFill(false);
  expect(shown()).toEqual([false, true]);
  // In the print view `isFill` no longer counts. A fill with alpha 0 and a stroke of width 0 show
  // nothing, even where `visible` is true.
  rect.parseJSON({ viewType: 'print', fill: { visible: true, alpha: 0 }, stroke: { width: 0 } });
  expect(shown()).toEqual([false, false]);
  expect(rect.hasVisiblePaintArea()).toBe(false);
});

test('a stroke keeps its width however the display is scaled, and counts in its bounds', () => {
  // 72 points are 25.4 mm, so this width is 1 mm and a centred stroke adds 0.5 on each side.
  const width = 72 / 25.4;
  const record = { width: 10, height: 10, dPath: SQUARE, viewType: 'print', stroke: { width } } as const;
  const path = new PathDisplay({ ...record, scale: { x: 3, y: -1 } });
  const { x, y, width: w, height: h } = path.getStrokeBounds();
  // Scaled by 3 and -1, the square covers x 0 to 30 and y -10 to 0. With 0.5 around it, that is
  // -0.5, -10.5, 31 and 11. The `+ 0` turns a rounded -0 into 0, which `toEqual` tells apart.
  expect([x, y, w, h].map((value) => Math.round(value * 1000) / 1000 + 0)).toEqual([-0.5, -10.5, 31, 11]);
  path.scale.x = 6;
  // Setting the scale alone doesn't rebuild the stroke. After the commit the box is 6 * 10 + 1 =
  // 61 wide, not 62 as it would be with a stretched stroke.
  path.transformCommit('scale');
  expect(path.getStrokeBounds().width).toBeCloseTo(61);
});

test('a hidden display has a box with strokes', () => {
  const stroke = { width: 72 / 25.4 };
  const rect = new RectDisplay({ width: 10, height: 10, viewType: 'print', stroke, visible: false });
  expect(rect.getStrokeBounds()).toMatchObject({ x: -0.5, y: -0.5, width: 11, height: 11 });
});

test('curves stay round however a display is enlarged', () => {
  const record = { dPath: 'M0 0.5A0.5 0.5 0 1 1 1 0.5A0.5 0.5 0 1 1 0 0.5Z' };
  const byRecord = new PathDisplay(record);
  const byParent = new PathDisplay(record);
  const grownLater = new PathDisplay(record);
  // Counted before anything is enlarged, as the measure for all three ways of growing.
  const few = byRecord.countGraphicsPoints();
  byRecord.parseJSON({ scale: { x: 100, y: 100 } });
  // Here the path's own scale stays 1. Being added to the parent is what triggers `refineCurves`.
  new Container({ scale: 100, children: [byParent] });
  // The child was added while the container still had scale 1, so its 'added' event came too early
  // to help. The container has to pass its later scale on to its displays.
  new ContainerDisplay({ children: [grownLater] }).parseJSON({ scale: { x: 100, y: 100 } });
  for (const path of [byRecord, byParent, grownLater]) {
    expect(path.countGraphicsPoints()).toBeGreaterThan(5 * few);
  }
});

test('the laser view draws the outline of a filled line, which has no area', () => {
  const line = new LineDisplay({ endPoint: { x: 10, y: 0 }, isFill: true, enableFill: true });
  // The outline is the mesh made of single lines; a fill has another topology.
  const outline = line.children.find((child) => (child as PaintedMesh).geometry.topology === 'line-list');
  expect(outline?.visible).toBe(true);
});

describe('a circle', () => {
  test('drawn to the left with Shift is round and remembers its direction', () => {
    const circle = new CircleDisplay();
    const anchor = { x: 50, y: 50 };
    circle.start(anchor);
    // The drag goes 30 to the left and 10 down. With Shift the width decides, so the box is 30 by
    // 30 with its corner at (20, 50). The centre below is 15 because it is measured inside the
    // box.
    circle.end({ x: 20, y: 60 }, shift, anchor);
    expect(circle).toMatchObject({ x: 20, y: 50, isCCW: true });
    expect(circle.getSVGShape()).toEqual({ tag: 'circle', attrs: { cx: 15, cy: 15, r: 15 }, scale: 100 });
  });

  test('stays in its place when a flip and a large scale go into its geometry', () => {
    const circle = new CircleDisplay({ x: 5, y: 5, width: 10, height: 10, scale: { x: 0.01, y: 0.01 } });
    // Ten times the circle's normal scale of 0.01, and mirrored. The box now reaches from x = -95
    // to 5, so once the flip is gone, the position has to move to the left edge.
    circle.scale.set(-0.1, 0.1);
    const before = circle.getBounds().rectangle.clone();
    circle.transformUpdate();
    expect(circle.scale).toMatchObject({ x: 0.01, y: 0.01 });
    const after = circle.getBounds();
    expect([after.x, after.y, after.width]).toEqual(
      [before.x, before.y, before.width].map((v) => expect.closeTo(v)),
    );
  });
});

describe('a rectangle', () => {
  test('takes its scale into its size and keeps its corners', () => {
    const rect = new RectDisplay({ width: 30, height: 30, radius: 10 });
    // The width becomes 30 * 0.4 = 12, and a corner can't be rounder than half the shorter side,
    // so the radius drops from 10 to 6. Growing again later leaves it at 6.
    rect.scale.set(0.4, 1);
    rect.transformUpdate();
    expect(rect).toMatchObject({ radius: 6, originWidth: 12, originHeight: 30 });
    rect.scale.set(5, 5);
    rect.transformUpdate();
    expect(rect).toMatchObject({ radius: 6, originWidth: 60, scale: { x: 1, y: 1 } });
    // Beyond its sides, the rectangle would be engraved where no box is shown.
    rect.parseJSON({ radius: -5 });
    expect(rect.radius).toBe(0);
  });

  test('from an SVG element fits its corners to the scale once', () => {
    const length = (value: number) => ({ baseVal: { value } });
    const element = { x: length(1), y: length(2), width: length(10), height: length(10) };
    const rect = new RectDisplay();
    rect.embedRect(element as SVGRectElement, { r: 2 });
    // Each update takes the scale into the size and resets it, so the width goes 10, 20, 60. The
    // radius follows only the first time, from 2 to 4, and doesn't become 12.
    for (const scale of [2, 3]) {
      rect.scale.set(scale);
      rect.transformUpdate();
    }
    expect(rect).toMatchObject({ x: 1, y: 2, radius: 4, originWidth: 60 });
  });
});

test('polygons and stars have their corners on the ellipse in their box', () => {
  const corners = (display: RegularPolygonDisplay) =>
    display.getPoints().map(({ x, y }) => [x, y].map((v) => Math.round(v * 100) / 100));
  const size = { oWidth: 100, oHeight: 100 };
  const triangle = new RegularPolygonDisplay({ count: 3, ...size });
  // The ellipse has its centre at (50, 50) and the first corner at the top. The next one is 120
  // degrees further: 50 + 50 * sin 120° = 93.3 and 50 - 50 * cos 120° = 75.
  expect(corners(triangle)).toEqual([
    [50, 0],
    [93.3, 75],
    [6.7, 75],
  ]);
  expect((triangle.toPathJSON(new Container()) as DisplayPatch).dPath).toMatch(
    /^M50 0L[\d.]+ [\d.]+L[\d.]+ [\d.]+Z$/,
  );
  triangle.parseJSON({ count: 4 });
  expect(corners(triangle)[2]).toEqual([50, 100]);
  const star = new StarDisplay({ count: 5, ...size });
  expect(star.getPoints()).toHaveLength(10);
  // Outer and inner corners take turns, so index 1 is the first inner one, 36 degrees from the
  // top.
  expect(star.getPoints()[1]!.x).toBeCloseTo(61.23, 2);
});

describe('a line', () => {
  test.each([
    [
      { x: 10, y: 3 },
      { x: 10, y: 0 },
    ],
    [
      { x: 3, y: 10 },
      { x: 0, y: 10 },
    ],
  ])('with Shift to %j runs along one axis', (point, endPoint) => {
    const line = new LineDisplay();
    // The longer direction wins and the other becomes 0. This differs from dragged boxes, where
    // Shift makes a square.
    line.end(point, shift);
    expect(line.endPoint).toEqual(endPoint);
  });

  test('that lies level has a little height, and none of a scale across it', () => {
    const line = new LineDisplay({ endPoint: { x: 10, y: 0 } });
    expect(line.getLocalBounds().height).toBe(0.001);
    line.scale.set(2, 50);
    line.transformCommit();
    expect(line.scale).toMatchObject({ x: 2, y: 1 });
    // The line can be hit up to about 3 units beside it, although its box is only 0.001 high.
    expect([2.9, 3.1].map((y) => line.hitArea!.contains(5, y))).toEqual([true, false]);
  });
});

test.each([
  [false, 'M0, 0L9, 0L9, 9L0, 0L0, 5'],
  [true, 'M0, 0L9, 0L9, 9L0, 0L0, 5Z'],
])('a line goes through one of its points twice, closed: %s', (isClosePath, expected) => {
  // (9, 9) stands twice in a row and is kept once. (0, 0) also comes twice, but with other points
  // between, so the line really returns there and both stay.
  const places = [0, 0, 9, 0, 9, 9, 9, 9, 0, 0, 0, 5];
  const pen = new PenDisplay({ points: combinePoints(places), isClosePath });
  expect(getDisplayPathString(pen, pen)).toBe(expected);
});

describe('a path', () => {
  // The last number counts contours. After a Z without a new M, drawing goes on from the start of
  // the closed contour, which makes a second one. A lone point or unreadable text gives none and
  // must not throw.
  test.each([
    ['M0 0 L10 10', { isNoArea: true, isCompoundPath: false, isClosePath: false }, 1],
    ['M0 0 L10 0 L0 10 Z', { isNoArea: false, isCompoundPath: false, isClosePath: true }, 1],
    ['M0 0 L10 0 L10 10 Z M20 20 L30 20 L30 30 Z', { isCompoundPath: true, isClosePath: true }, 2],
    // The ends are as near to each other as those of a closed path, but far apart when it is enlarged.
    ['M0 0 L.04 0 L.04 .03', { isCompoundPath: false, isClosePath: false }, 1],
    ['M0 0 L10 0 L10 10 Z L20 20', { isCompoundPath: true, isClosePath: false }, 2],
    ['M5 5', {}, 0],
    ['no path', {}, 0],
  ])('%s', (dPath, expected, contours) => {
    const path = new PathDisplay({ dPath });
    expect(path).toMatchObject(expected);
    expect(path.getRealPoints()).toHaveLength(contours);
  });

  test('keeps its outline when a record brings only another fill rule', () => {
    const path = new PathDisplay({ dPath: SQUARE });
    const { geometry } = path.children[0] as PaintedMesh;
    const { positions } = geometry;
    // The `dPath` is the one the path already has, so the record isn't parsed anew and its fill
    // rule isn't taken up either.
    path.parseJSON({ dPath: SQUARE, fillRule: 'evenodd' });
    expect(path.fillRule).toBe('nonzero');
    expect(geometry.positions).toBe(positions);
  });

  test('stays open when told so, however finely it is drawn', () => {
    const path = new PathDisplay({});
    // The last point lies on the first, so the points alone would suggest a closed path. The
    // explicit flag has to win, also after the commit draws the path again.
    path.parsePath('M0 0L9 0L9 9L0 0', { isClosePath: false });
    path.scale.set(9);
    path.transformCommit();
    expect(path.isClosePath).toBe(false);
    path.parseJSON({ dPath: '' });
    expect(path.getRealPoints()).toEqual([]);
  });

  test('takes a matrix out of its transform without moving', () => {
    const path = new PathDisplay({ x: 4, scale: { x: 2, y: 2 }, dPath: SQUARE });
    // Pixi updates `localTransform` lazily, so it must be brought up to date before it is read.
    // The clone keeps the matrix when `updatePath` resets the transform.
    path.updateLocalTransform();
    const matrix = path.localTransform.clone();
    path.updatePath({ matrix });
    // Each coordinate is doubled and x is moved by 4: 0 becomes 4 and 10 becomes 24. The transform
    // is then neutral, so the square stays where it was.
    expect(path.dPath).toBe('M4 0H24V20H4Z');
    expect(path).toMatchObject({ x: 0, scale: { x: 1, y: 1 } });
  });
});

describe('a pen', () => {
  const points = [
    { x: 0, y: 0 },
    { x: 50, y: 0 },
    { x: 50, y: 50 },
  ];

  test('is closed by a click on its first anchor', () => {
    const pen = new PenDisplay();
    const events: string[] = [];
    for (const name of ['DRAW_BEGIN', 'DRAW_UPDATE', 'DRAW_DONE']) pen.on(name, () => events.push(name));
    // The fourth click is near the first anchor but not on it. It closes the line without adding a
    // point, so it gives DRAW_DONE and no further update.
    for (const point of [...points, { x: 1, y: 2 }]) pen.start(point);
    expect(pen).toMatchObject({ points, isClosePath: true, isDone: true });
    expect(events).toEqual(['DRAW_BEGIN', 'DRAW_UPDATE', 'DRAW_UPDATE', 'DRAW_DONE']);
    expect(pen.getSVGShape().attrs.d).toBe('M0 0 L50 0 L50 50 L0 0 ');
  });

  test('keeps the width of its stroke when it is scaled', () => {
    const stroke = { width: 72 / 25.4 };
    const pen = new PenDisplay({ points: points.slice(0, 2), viewType: 'print', stroke });
    pen.scale.set(3);
    pen.transformCommit();
    expect(pen.getStrokeBounds().height).toBeCloseTo(1);
  });

  test('has the same record while it is edited, and does not change the record that it was given', () => {
    const world = new Container();
    const pen = world.addChild(new PenDisplay({ points, isClosePath: false }));
    const record = pen.toJSON(world);
    // The pen gets the very record that is checked at the end. It has to copy the points, or
    // dragging an anchor would write into the record.
    pen.updateData(record);
    pen.enterEditMode();
    expect(pen.toJSON(world)).toEqual(record);
    // While editing, anchors have `zIndex` 3 and handles 2, which is how the tests find them.
    const anchor = pen.children.find((child) => child.zIndex === 3)!;
    const at = (x: number, y: number) => ({ stopPropagation() {}, getLocalPosition: () => ({ x, y }) });
    anchor.emit('pointerdown', at(0, 0) as never);
    anchor.emit('globalpointermove', at(5, 5) as never);
    expect(pen.points[0]).toEqual({ x: 5, y: 5 });
    expect(record.points[0]).toEqual({ x: 0, y: 0 });
  });

  test('bends by its handles while it is edited', () => {
    const pen = new PenDisplay({ points, isClosePath: false });
    pen.enterEditMode();
    const [, second] = pen.children.filter((child) => child.zIndex === 3);
    const at = (x: number, y: number) => ({ stopPropagation() {}, getLocalPosition: () => ({ x, y }) });
    // The handles follow the direction between the neighbours (0, 0) and (50, 50), a quarter of it
    // to each side: 50 - 12.5 = 37.5 and 50 + 12.5 = 62.5.
    second!.emit('DOUBLE_CLICK');
    expect(pen.controlPoints[1]).toEqual([
      { x: 37.5, y: -12.5 },
      { x: 62.5, y: 12.5 },
    ]);
    const handle = pen.children.find((child) => child.zIndex === 2)!;
    handle.emit('pointerdown', at(0, 0) as never);
    // The opposite handle is mirrored at the anchor: 2 * 50 - 40 = 60.
    handle.emit('globalpointermove', at(40, 0) as never);
    expect(pen.controlPoints[1]).toEqual([
      { x: 40, y: 0 },
      { x: 60, y: 0 },
    ]);
    second!.emit('pointerdown', at(0, 0) as never);
    // The anchor moves down by 10 and takes its handles along. The place given with `pointerup` is
    // ignored.
    second!.emit('globalpointermove', at(50, 10) as never);
    second!.emit('pointerup', at(0, 0) as never);
    expect(pen.points[1]).toEqual({ x: 50, y: 10 });
    expect(pen.controlPoints[1]![0]).toEqual({ x: 40, y: 10 });
    pen.done();
    expect(pen.editing).toBe(false);
    expect(pen.children).toHaveLength(1);
  });
});

test('a container holds a point where one of its solid displays does', () => {
  const solid = new CircleDisplay({
    x: 10,
    width: 10,
    height: 10,
    scale: { x: 0.01, y: 0.01 },
    isFill: true,
  });
  const open = new PolygonDisplay({ points: [0, 0, 8, 0, 8, 8], isClosePath: true });
  const group = new ContainerDisplay({ children: [solid, open] });
  // (15, 5) is the circle's centre. (10.5, 0.5) is inside its box but about 6.4 from the centre,
  // beyond the radius of 5. (6, 2) is inside the polygon, which has no fill and so holds it only
  // with `pointEvents` 'all'.
  const holds = (x: number, y: number) => group.containsPointExact({ x, y });
  expect([holds(15, 5), holds(10.5, 0.5), holds(6, 2)]).toEqual([true, false, false]);
  open.pointEvents = 'all';
  expect(holds(6, 2)).toBe(true);
});
