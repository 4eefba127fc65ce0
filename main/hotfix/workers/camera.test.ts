/*
 * Tests the camera kernels and the placing of designs on shapes, using computed pictures instead
 * of image files. A predicate tells for a pixel whether it is dark, paint() turns it into pixel
 * data, and small builders give predicates for discs, bars and L shapes that the tests combine. As
 * the geometry is known, the expected places and angles follow from the numbers in each test, with
 * tolerances for the pixel grid.
 */
import { expect, test } from 'vitest';
import type { DisplayJSON } from '@/canvas/vocab/display-json';
import { calibrateAgain, correctPicture } from './kernels/camera-correction';
import { findPrintAnchors, readCircleCode } from './kernels/printed-marks';
import { findShapes } from './kernels/shape-finder';
import { getShapeMatchResult, placeOnShapes } from './shape-placement';

/** Black where `isDark` returns true, otherwise white. */
function paint(width: number, height: number, isDark: (x: number, y: number) => boolean, channels = 4) {
  // Everything starts at 255, and a dark pixel clears its first three channels only. With four
  // channels the alpha therefore stays opaque.
  const data = new Uint8ClampedArray(width * height * channels).fill(255);
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      if (isDark(x, y)) data.fill(0, (y * width + x) * channels, (y * width + x) * channels + 3);
    }
  }
  return { width, height, data };
}

const discsAt =
  (centres: { x: number; y: number }[], radius: number) =>
  (x: number, y: number): boolean =>
    centres.some((centre) => Math.hypot(x - centre.x, y - centre.y) <= radius);

/**
 * The corners run clockwise from the top left, as y points down. The order matters, because marks
 * and places are compared by index.
 */
const square = (from: number, to: number) => [
  { x: from, y: from },
  { x: to, y: from },
  { x: to, y: to },
  { x: from, y: to },
];

test('a second calibration moves the marks to where they belong', () => {
  const places = square(30, 170);
  // Each mark is off by a few pixels in its own direction, so a common shift could not put them
  // all right.
  const seen = [
    { x: 33, y: 28 },
    { x: 171, y: 33 },
    { x: 168, y: 172 },
    { x: 29, y: 167 },
  ];
  const result = calibrateAgain(paint(200, 200, discsAt(seen, 5)), places)!;
  result.marks.forEach((mark, at) => {
    expect(mark).toEqual({ x: expect.closeTo(seen[at]!.x, 0), y: expect.closeTo(seen[at]!.y, 0) });
  });
  // The corrected pixels go through the calibration again, which must now find the marks within
  // half a pixel of their places.
  const again = calibrateAgain({ width: 200, height: 200, data: result.pixels }, places)!;
  again.marks.forEach((mark, at) => {
    expect(Math.hypot(mark.x - places[at]!.x, mark.y - places[at]!.y)).toBeLessThan(0.5);
  });
  // With one of the four marks left out there is no result.
  expect(calibrateAgain(paint(200, 200, discsAt(seen.slice(1), 5)), places)).toBeUndefined();
});

test('a corrected picture shows the working area at the height of the material', () => {
  const picture = paint(100, 100, (x, y) => x >= 30 && x <= 70 && y >= 30 && y <= 70);
  // The dark square reaches from 30 to 70. On the bed the working area is 40 to 60, wholly inside
  // it; for material 10 thick it is 20 to 80, wider than the square.
  const points = {
    width: 100,
    height: 100,
    corners: square(40, 60),
    raised: { thick: 10, corners: square(20, 80) },
  };
  const darkPart = (thick: number) => {
    const pixels = correctPicture(picture.data, points, thick);
    // One value in four is counted, the red one, and the result has 100 x 100 pixels.
    return pixels.filter((value, at) => at % 4 === 0 && value < 128).length / 10_000;
  };
  expect(darkPart(0)).toBe(1);
  // The dark square takes 40 of the 60 units in each direction, so its share is about 0.44.
  expect(darkPart(10)).toBeCloseTo((40 / 60) ** 2, 1);
  // Four corners in a single point span no area, which has to raise an error instead of giving a
  // picture.
  expect(() =>
    correctPicture(picture.data, { ...points, corners: square(5, 5), raised: undefined }, 0),
  ).toThrow();
});

test.each([0, 0.3, 2])('a circle code reads the same when it is turned by %s', (turn) => {
  // One bit for each eighth of the ring. Of the eight numbers that these bits give when read from
  // different starts, 00101101 is the smallest, and it is expected for each turn.
  const bits = [0, 0, 1, 0, 1, 1, 0, 1];
  const picture = paint(
    200,
    160,
    (x, y) => {
      const distance = Math.hypot(x - 90, y - 80);
      // The remainder keeps the sign of its left side in JavaScript. atan2 gives at least -π and
      // the turn is at most 2, so adding 4π keeps the angle positive and the index into the bits
      // valid.
      const angle = (Math.atan2(y - 80, x - 90) - turn + 4 * Math.PI) % (2 * Math.PI);
      return (
        distance <= 20 || (distance >= 40 && distance <= 60 && !!bits[Math.floor(angle / (Math.PI / 4))])
      );
    },
    3,
  );
  expect(readCircleCode(picture)).toBe(0b00101101);
  // A centre disc without a ring around it is not a code.
  expect(readCircleCode(paint(100, 100, discsAt([{ x: 50, y: 50 }], 15)))).toBeNull();
});

test('a disc with something dark beside it is no circle code', () => {
  const isDark = discsAt([{ x: 40, y: 40 }], 10);
  // For a disc of radius 10, a ring in the proportions of the code above would lie 20 to 30 from
  // the centre. The box covers 21 to 29 on the right, so it is at the right distance but is no
  // arc.
  const picture = paint(100, 100, (x, y) => isDark(x, y) || (x > 60 && x < 70 && y > 33 && y < 47));
  expect(readCircleCode(picture)).toBeNull();
});

test('the anchors of a print are found around the design', () => {
  const anchors = square(20, 180);
  const isAnchor = discsAt(anchors, 6);
  // The bar stands for the printed design. It lies between the anchors and must not change what is
  // found: 180 - 20 gives the width and height of 160.
  const picture = paint(200, 200, (x, y) => isAnchor(x, y) || (x > 60 && x < 150 && y > 90 && y < 99));
  expect(findPrintAnchors(picture)).toEqual({
    anchors: anchors.map(({ x, y }) => ({ x: expect.closeTo(x), y: expect.closeTo(y) })),
    angle: expect.closeTo(0),
    width: expect.closeTo(160),
    height: expect.closeTo(160),
  });
  // An empty picture gives null, not an error.
  expect(findPrintAnchors(paint(50, 50, () => false))).toBeNull();
});

/**
 * Black ink on a white sheet that lies on a honeycomb bed. The light comes from the left, and there is a shadow at the
 * bottom.
 */
function photograph(width: number, height: number, isInk: (x: number, y: number) => boolean) {
  // The bed repeats every 24 pixels with dark round cells of radius 10, larger than the marks of
  // radius 6 in the test below. They show only outside the sheet, which leaves a margin of 48
  // pixels.
  const isCell = (x: number, y: number) => Math.hypot((x % 24) - 12, (y % 24) - 12) < 10;
  const isSheet = (x: number, y: number) => x > 48 && x < width - 48 && y > 48 && y < height - 48;
  const picture = paint(width, height, (x, y) => (isSheet(x, y) ? isInk(x, y) : isCell(x, y)));
  picture.data.forEach((value, at) => {
    const [x, y] = [(at >> 2) % width, Math.floor((at >> 2) / width)];
    // The light falls from 1 at the left to 0.4 at the right, and the lowest 30 percent get 0.6 of
    // that. White, which is 249.5 before this, drops to about 60 near the bottom right, so a
    // single brightness limit for the whole picture could not tell paper from ink.
    const light = (1 - (0.6 * x) / width) * (y > 0.7 * height ? 0.6 : 1);
    if (at % 4 < 3) picture.data[at] = (20 + 0.9 * value) * light;
  });
  return picture;
}

test('marks are found in a photo of the bed, and no others taken for a missing one', () => {
  const corners = [
    { x: 80, y: 90 },
    { x: 400, y: 70 },
    { x: 413, y: 270 },
    { x: 93, y: 290 },
  ];
  // The dots have the same radius as the marks, so size cannot tell them apart; only their
  // arrangement can.
  const dots = Array.from({ length: 6 }, (_, at) => ({ x: 140 + 40 * at, y: 130 + 20 * at }));
  const near = corners.map(({ x, y }) => ({ x: expect.closeTo(x, 0), y: expect.closeTo(y, 0) }));
  const isDot = discsAt(dots, 6);
  const isMark = discsAt(corners, 6);
  const picture = photograph(500, 360, (x, y) => isDot(x, y) || isMark(x, y));
  expect(findPrintAnchors(picture)?.anchors).toEqual(near);
  expect(calibrateAgain(picture, corners)?.marks).toEqual(near);
  // The first mark is gone while the six dots remain. None of them may stand in for it, so the
  // result has to be null.
  const isLeft = discsAt(corners.slice(1), 6);
  expect(findPrintAnchors(photograph(500, 360, (x, y) => isDot(x, y) || isLeft(x, y)))).toBeNull();
});

/** An L, turned clockwise about its corner. */
const ell = (left: number, top: number, degrees: number) => (x: number, y: number) => {
  // The point is turned back into the L's own axes, where the test is simple: a stem 12 wide and
  // 60 long, and a foot 40 long from 48 to 60. The pivot is the corner at left, top.
  const [cosine, sine] = [Math.cos((degrees / 180) * Math.PI), Math.sin((degrees / 180) * Math.PI)];
  const along = (x - left) * cosine + (y - top) * sine;
  const across = (y - top) * cosine - (x - left) * sine;
  return along >= 0 && across >= 0 && along <= 40 && across <= 60 && (along <= 12 || across >= 48);
};

test('a design is placed on every shape like the marked one, turned as the shape is', () => {
  const shapes = [ell(20, 20, 0), ell(180, 30, 90), ell(260, 190, 200)];
  // A box unlike the L, which must not get a copy.
  const isBox = (x: number, y: number) => x > 40 && x < 75 && y > 120 && y < 160;
  const picture = paint(300, 220, (x, y) => isBox(x, y) || shapes.some((shape) => shape(x, y)));
  const display = { id: 'a', x: 20, y: 20, angle: 5 } as DisplayJSON;
  // The marked point is the middle of the L's bounding box. It lies in the hollow of the L, not on
  // ink.
  const options = { x: 40, y: 50, bitmap: picture.data, w: 300, h: 220 };
  const request = { displaysJSON: [display], options };
  const placed = getShapeMatchResult(request);
  // The design sits on the pivot of the first L, so its copies belong on the pivots of the other
  // two. Its own 5 degrees are added to the turn: 90 gives 95 and 200 gives 205. Angles are first
  // brought into 0 to 360, as the result may be negative.
  expect(placed.flat().map(({ x, y, angle }) => [x, y, (angle + 360) % 360])).toEqual(
    [
      [180, 30, 95],
      [260, 190, 205],
    ].map((values) =>
      values.map((value, at) => expect.toSatisfy((is: number) => Math.abs(is - value) < (at === 2 ? 3 : 2))),
    ),
  );
  expect(getShapeMatchResult(request), 'nothing is kept between calls').toEqual(placed);
  expect(
    findShapes(
      { x: 1, y: 1 },
      paint(50, 50, () => false),
    ),
  ).toEqual([]);
});

test('on a shape that is turned by half, the design lies exactly as on the marked one', () => {
  const shapes = [ell(20, 20, 0), ell(200, 150, 180)];
  // Adding 0.5 samples the middle of each pixel. Both shapes then cover 40 columns, 20 to 59 and
  // 160 to 199, and are exact half turns of each other. Sampling at whole numbers would include
  // both edges and add a column, too much for the tolerance of 0.05 below.
  const { data: bitmap } = paint(220, 170, (x, y) => shapes.some((shape) => shape(x + 0.5, y + 0.5)));
  const displaysJSON = [{ id: 'a', x: 20, y: 20, angle: 0 } as DisplayJSON];
  const [[copy] = []] = getShapeMatchResult({
    displaysJSON,
    options: { x: 40, y: 50, bitmap, w: 220, h: 170 },
  });
  expect([copy!.x, copy!.y]).toEqual([expect.closeTo(200, 1), expect.closeTo(150, 1)]);
});

const disc = (x: number, y: number, radius: number) => discsAt([{ x, y }], radius);
/**
 * The far edges are excluded, so a bar of width 30 covers exactly 30 columns.
 */
const bar = (left: number, top: number, width: number, height: number) => (x: number, y: number) =>
  x >= left && x < left + width && y >= top && y < top + height;
type Piece = (x: number, y: number) => boolean;
const pierced = (piece: Piece, hole: Piece) => (x: number, y: number) => piece(x, y) && !hole(x, y);

// Each row gives a name, the pieces with the marked one first, the place of the design, and the
// expected copies as x, y and angle. For the tag, the first piece has its centre at 35, 45 and its
// hole 19 above that; the second has its centre at 115, 45 and its hole 19 below. The design lies
// 10 below the first centre, away from the hole, so its copy lies 10 above the second one, at 115,
// 35, turned by 180.
test.each<[string, Piece[], [number, number], [number, number, number][]]>([
  [
    'turns with the hole of a tag',
    [pierced(bar(20, 20, 30, 50), disc(35, 26, 2)), pierced(bar(100, 20, 30, 50), disc(115, 64, 2))],
    [35, 55],
    [[115, 35, 180]],
  ],
  [
    'turns with the small hole of a long piece',
    [pierced(bar(20, 20, 100, 20), disc(27, 30, 2)), pierced(bar(130, 20, 20, 100), disc(140, 112, 2))],
    [70, 30],
    [[140, 70, -90]],
  ],
  [
    'lies on whole pieces at the edge of the photo, and not on those that are cut off',
    [bar(20, 20, 40, 50), bar(100, 0, 40, 50), bar(100, 105, 40, 45)],
    [40, 45],
    [[120, 25, 0]],
  ],
  [
    'lies once on a long piece whose end is near to another one',
    [bar(20, 10, 16, 120), bar(4, 132, 120, 16)],
    [28, 122],
    [[12, 140, 90]],
  ],
  [
    'lies on a narrow piece, too, of which the photo shows a pixel more',
    [bar(10, 20, 60, 11), bar(10, 60, 60, 12)],
    [40, 25.5],
    [[40, 66, 0]],
  ],
  ['is not turned on round pieces', [disc(40, 40, 20), disc(110.5, 110.5, 20)], [40, 40], [[111, 111, 0]]],
  [
    'that lies between two pieces belongs to the first',
    [bar(20, 20, 40, 50), bar(100, 20, 40, 50)],
    [80, 45],
    [[160, 45, 0]],
  ],
])('a design %s', (_, pieces, [x, y], expected) => {
  const { data: bitmap } = paint(160, 150, (px, py) => pieces.some((piece) => piece(px, py)));
  const displaysJSON = [{ id: 'a', x, y, angle: 0 } as DisplayJSON];
  // The design's own position serves as the marked point, too.
  const placed = getShapeMatchResult({ displaysJSON, options: { x, y, bitmap, w: 160, h: 150 } });
  // Angles are compared as they come, so a quarter turn to the left has to be about -90 and not
  // 270.
  const isNear = (value: number) => expect.toSatisfy((is: number) => Math.abs(is - value) < 2);
  expect(placed.flat().map((copy) => [copy.x, copy.y, copy.angle])).toEqual(
    expected.map((place) => place.map(isNear)),
  );
});

test.each([
  [20, 10],
  [40, 24],
])('a design is not crooked on a tag of %i x %i mm that is worn or lies across', (long, short) => {
  // The worn tag lacks a corner of 3 x 1 pixels, which must not tilt it.
  const worn = pierced(bar(20, 60, long, short), bar(20, 60, 3, 1));
  const pieces = [bar(20, 20, long, short), worn, bar(90, 60, short, long), bar(130, 60, short, long)];
  const found = findShapes(
    { x: 30, y: 25 },
    paint(170, 120, (x, y) => pieces.some((piece) => piece(x, y))),
  );
  // The marked tag itself comes first, with angle 0. The comparison is exact, so even a slight
  // tilt fails.
  expect(found.map(({ angle }) => angle)).toEqual([0, 0, 90, 90]);
});

test.each([1.5, -2.5, 60.5])('a design is not askew on a card that is turned by %s degrees', (degrees) => {
  const turn = (degrees / 180) * Math.PI;
  const isCard = (x: number, y: number) =>
    Math.abs(x * Math.cos(turn) + y * Math.sin(turn)) < 42 &&
    Math.abs(y * Math.cos(turn) - x * Math.sin(turn)) < 27;
  // The first shape is the marked card, 84 x 54 around 50, 40. The other has the same size, but
  // its centre lies between pixels, so its edges fall unevenly on the grid.
  const [, card] = findShapes(
    { x: 50, y: 40 },
    paint(200, 110, (x, y) => bar(8, 13, 84, 54)(x, y) || isCard(x - 147.3, y - 52.6)),
  );
  expect(Math.abs(card!.angle - degrees)).toBeLessThan(0.3);
});

test.each([3, -2.5])('a design is not askew on a hexagon that is turned by %s degrees', (degrees) => {
  const hexagon = (cx: number, cy: number, turned: number) => (x: number, y: number) =>
    [0, 60, 120].every((side) => {
      const angle = ((side + turned) / 180) * Math.PI;
      return Math.abs((x - cx) * Math.cos(angle) + (y - cy) * Math.sin(angle)) <= 20;
    });
  const pieces = [hexagon(31.5, 34.5, 0), hexagon(94.8, 34.9, degrees)];
  const found = findShapes(
    { x: 32, y: 35 },
    paint(130, 70, (x, y) => pieces.some((piece) => piece(x, y))),
  );
  expect(Math.abs(found[1]!.angle - degrees)).toBeLessThan(0.3);
});

test('a component goes to the other shapes, too', () => {
  // A component is placed by its offsets. The offset 5, 0 turned by 90 degrees becomes 0, 5, and
  // the second shape's centre adds 30, which gives 30, 5.
  const component = { type: 'COMPONENT', x: 0, y: 0, offsetX: 5, offsetY: 0, angle: 0 } as DisplayJSON;
  const shapes = [
    { cx: 0, cy: 0, angle: 0 },
    { cx: 30, cy: 0, angle: 90 },
  ];
  const [[copy] = []] = placeOnShapes([component], { x: 0, y: 0 }, shapes);
  expect([copy!.offsetX, copy!.offsetY]).toEqual([expect.closeTo(30), expect.closeTo(5)]);
});
