/*
 * Writes small drawings as DXF text and checks what becomes of them, in two ways. `toSvg` runs the
 * converter alone, and its tests compare the markup: paths in the units of the drawing, styles and
 * the frame. `preprocess` runs the whole way from a text or a file to `svg`, `res` and
 * `unitScale`, and its tests look at the final outlines, which are joined, turned upright and
 * moved to the origin. Expected numbers are exact where the format of a path matters, and sizes
 * with a tolerance elsewhere.
 */
import { expect, test, vi } from 'vitest';
import { measureSvgPathBBox } from '@/canvas/geometry/path-data';
import { dxfText, type SampleDrawing, type SampleEntity } from './dxf-samples';
import { DxfToSvgConverter } from './dxf-to-svg';
import { DxfReader, preprocess } from './preprocess';

/**
 * A new converter for each drawing, so that no test depends on the one before it.
 */
const toSvg = (drawing: SampleDrawing) => new DxfToSvgConverter().parse(dxfText(drawing));
/**
 * Accepts both kinds of quotes, as paths are written with either. The space before the d keeps out
 * attributes such as id. With `??` an empty path stays an empty string, which differs from no path
 * at all: the cases of the solid and the text rely on that.
 */
const pathsOf = (svg: string) =>
  Array.from(svg.matchAll(/ d=(?:'([^']*)'|"([^"]*)")/g), ([, a, b]) => a ?? b);
const line = (x1: number, y1: number, x2: number, y2: number): SampleEntity => [
  ...['LINE', 8, '0', 10, x1, 20, y1, 11, x2, 21, y2],
];

/**
 * One boundary with a single edge, a circular arc of radius 2 around the origin. The angles are in
 * degrees.
 */
const arcHatch = (start: number, end: number, isCounterClockwise: number): SampleEntity => [
  ...['HATCH', 8, '0', 10, 0, 20, 0, 91, 1, 92, 1, 93, 1],
  ...[72, 2, 10, 0, 20, 0, 40, 2, 50, start, 51, end, 73, isCounterClockwise, 97, 0],
];

/** The width and height, and the transform that places the drawing. */
function frameOf(svg: string) {
  // Expects the group with the transform directly after the size. Any other markup gives null
  // here, and the test fails with a TypeError.
  const [, width, height, transform] = svg.match(/width="(.*?)mm" height="(.*?)mm"><g transform="(.*?)"/)!;
  return [Number(width), Number(height), transform];
}

// The line covers x from 10 to 60 and y from 5 to 25, so the frame is 50 by 20. DXF counts y
// upwards and SVG downwards: the negative scale turns the drawing over, and the 25 moves its top
// edge to 0. For inches all numbers are multiplied by 25.4: 50 becomes 1270. The units 10 and 99
// are drawn at the same size as 4.
test.each([
  [4, [50, 20, 'translate(-10,25) scale(1,-1)']],
  [10, [50, 20, 'translate(-10,25) scale(1,-1)']],
  [99, [50, 20, 'translate(-10,25) scale(1,-1)']],
  [1, [1270, 508, 'translate(-254,635) scale(25.4,-25.4)']],
])('a drawing in units %i fills a document in millimetres', (units, frame) => {
  expect(frameOf(toSvg({ units, entities: [line(10, 5, 60, 25)] }))).toEqual(frame);
});

// The radius of an arc follows from its chord and bulge: 4 · (1 + 1.2²) / (4 · 1.2) = 2.03333. It
// spans about 201 degrees, hence the flag for a large arc. The third number of an arc is the
// rotation of its axes, which changes nothing on a circle. The bulge -1 gives the radius -2, whose
// sign SVG ignores. In the last case, 5 degrees are drawn in eight steps of 0.625 degrees, and a
// spline of degree 3 with four points becomes one Bézier curve.
test.each<[string, SampleEntity, string[]]>([
  ['a line', line(0, 0, 2, 1), ['M 0.00000 0.00000 L 2.00000 1.00000']],
  [
    'a line that tells both x first',
    ['LINE', 8, '0', 10, 10, 11, 20, 20, 11, 21, 21],
    ['M 10.00000 11.00000 L 20.00000 21.00000'],
  ],
  [
    'a closed polyline with a large arc',
    ['LWPOLYLINE', 8, '0', 90, 2, 70, 1, 10, 0, 20, 0, 42, 1.2, 10, 4, 20, 0],
    ['M 0.00000 0.00000 A2.03333,2.03333,68.75494 1 1 4 0 L 4.00000 0.00000z'],
  ],
  [
    'a polyline whose vertices have identifiers',
    ['LWPOLYLINE', 8, '0', 90, 3, 70, 0, 10, 0, 20, 0, 91, 0, 10, 4, 20, 0, 91, 0, 10, 4, 20, 2, 91, 0],
    ['M 0.00000 0.00000 L 4.00000 0.00000 L 4.00000 2.00000'],
  ],
  [
    'the last bulge of an open polyline, which leads nowhere',
    ['LWPOLYLINE', 8, '0', 90, 2, 70, 0, 10, 0, 20, 0, 10, 4, 20, 0, 42, -0.5],
    ['M 0.00000 0.00000 L 4.00000 0.00000'],
  ],
  [
    'an old polyline with an ordinary vertex and a bulge',
    [
      ...['POLYLINE', 8, '0', 70, 0, 0, 'VERTEX', 8, '0', 10, 0, 20, 0, 42, -1],
      ...[0, 'VERTEX', 8, '0', 10, 4, 20, 0, 0, 'SEQEND'],
    ],
    ['M0, 0 A-2,-2,-57.29577951308232, 0,0,4,0 L4, 0'],
  ],
  [
    'a smoothed polyline without the points that guide it, and without an end',
    [
      ...['POLYLINE', 8, '0', 70, 4, 0, 'VERTEX', 8, '0', 10, 9, 20, 9, 70, 16],
      ...[0, 'VERTEX', 8, '0', 10, 0, 20, 0, 70, 8, 0, 'VERTEX', 8, '0', 10, 4, 20, 1, 70, 8],
    ],
    ['M0, 0 L4, 1'],
  ],
  [
    'the corners of a face, without the record that joins them',
    [
      ...['POLYLINE', 8, '0', 70, 64, 0, 'VERTEX', 8, '0', 10, 9, 20, 9, 70, 192],
      ...[0, 'VERTEX', 8, '0', 10, 4, 20, 1, 70, 192],
      ...[0, 'VERTEX', 8, '0', 10, 0, 20, 0, 70, 128, 71, 1, 72, 2, 0, 'SEQEND'],
    ],
    ['M9, 9 L4, 1'],
  ],
  [
    'an arc from 350 to 10 degrees',
    ['ARC', 8, '0', 10, 0, 20, 0, 40, 1, 50, 350, 51, 10],
    ['M 0.98481 -0.17365 A 1.00000 1.00000 0 0 1 0.98481 0.17365'],
  ],
  [
    'an arc from 0 to 360 degrees',
    ['ARC', 8, '0', 10, 0, 20, 0, 40, 5, 50, 0, 51, 360],
    ['M 5.00000 0.00000 A 5.00000 5.00000 0 0 1 -5.00000 0.00000 A 5.00000 5.00000 0 0 1 5.00000 0.00000'],
  ],
  ['a circle', ['CIRCLE', 8, '0', 10, 5, 20, 5, 40, 2], ['M3 5a2 2 0 1 0 4 0a2 2 0 1 0 -4 0z']],
  ['a solid with three corners', ['SOLID', 8, '0', 10, 0, 20, 0, 11, 1, 21, 0, 12, 0, 22, 1], ['']],
  ['a text', ['TEXT', 8, '0', 10, 0, 20, 0, 40, 1, 1, 'A'], []],
  [
    'a hatch whose boundary is a polyline',
    [
      'HATCH',
      8,
      '0',
      10,
      0,
      20,
      0,
      91,
      1,
      92,
      2,
      72,
      0,
      73,
      1,
      93,
      3,
      10,
      0,
      20,
      0,
      10,
      4,
      20,
      0,
      10,
      0,
      20,
      3,
      97,
      0,
    ],
    ['M0.00000,0.00000 L4.00000,0.00000 L0.00000,3.00000 L0.00000,0.00000'],
  ],
  [
    'a hatch whose boundary is a circle and a spline',
    [
      ...[
        'HATCH',
        8,
        '0',
        10,
        0,
        20,
        0,
        91,
        2,
        92,
        1,
        93,
        1,
        72,
        2,
        10,
        0,
        20,
        0,
        40,
        1,
        50,
        0,
        51,
        5,
        73,
        1,
        97,
        0,
      ],
      ...[92, 1, 93, 1, 72, 4, 94, 3, 73, 0, 74, 0, 95, 2, 96, 4, 40, 0, 40, 1],
      ...[10, 0, 20, 0, 10, 1, 20, 2, 10, 3, 20, 2, 10, 4, 20, 0, 97, 0],
    ],
    [
      'M1.00000,0.00000 L0.99994,0.01091 L0.99976,0.02181 L0.99946,0.03272 L0.99905,0.04362 L0.99851,0.05451 L0.99786,0.06540 L0.99709,0.07628 L0.99619,0.08716 M0.00000,0.00000 C1.00000,2.00000 3.00000,2.00000 4.00000,0.00000',
    ],
  ],
])('the path of %s', (_name, entity, paths) => {
  // These paths keep the coordinates of the file, with y upwards, because the transform of the
  // group around them does the placing.
  expect(pathsOf(toSvg({ entities: [entity] }))).toEqual(paths);
});

// In the turned block, the line is 4 by 1 from the base point, 8 by 2 after scaling and 2 by 8
// after turning; with the line at the origin, that makes 10 by 8. In the grid, four columns 10
// apart run upwards after the turn: 30 + 4 = 34. The spacing isn't scaled. Its rows reach x = -8,
// and the mirrored copy reaches -7 - 3 - 2 = -12, so the width up to 3 is 15.
test.each<[string, SampleDrawing, number, number]>([
  ['a circle', { entities: [['CIRCLE', 8, '0', 10, 5, 20, 5, 40, 2]] }, 4, 4],
  ['half a circle', { entities: [['ARC', 8, '0', 10, 5, 20, 5, 40, 2, 50, 0, 51, 180]] }, 4, 2],
  ['a bulge', { entities: [['LWPOLYLINE', 8, '0', 90, 2, 70, 0, 10, 0, 20, 0, 42, 1, 10, 4, 20, 0]] }, 4, 2],
  [
    'an upright ellipse',
    { entities: [['ELLIPSE', 8, '0', 10, 0, 20, 0, 11, 0, 21, 3, 40, 0.5, 41, 0, 42, 2 * Math.PI]] },
    3,
    6,
  ],
  [
    'a block, turned and scaled where it is inserted',
    {
      blocks: { part: { base: [1, 1], entities: [line(1, 1, 5, 2)] } },
      entities: [line(0, 0, 1, 0), ['INSERT', 8, '0', 2, 'part', 10, 10, 20, 0, 41, 2, 42, 2, 50, 90]],
    },
    10,
    8,
  ],
  [
    'rows and columns of a block, turned with it',
    {
      blocks: { part: { entities: [line(0, 0, 2, 1)] } },
      entities: [
        ['INSERT', 8, '0', 2, 'part', 10, 3, 20, 3, 41, 2, 50, 90, 70, 4, 71, 3, 44, 10, 45, 5],
        // Mirrored: the entity is stored as seen from behind.
        ['INSERT', 8, '0', 2, 'part', 10, 7, 20, 3, 70, 2, 44, 3, 210, 0, 220, 0, 230, -1],
      ],
    },
    15,
    34,
  ],
  [
    'a hatch with arcs that pass the angle 0, either way round',
    { entities: [arcHatch(270, 90, 1), arcHatch(270, 90, 0)] },
    2,
    4,
  ],
  ['a hatch with a circle that ends at 0', { entities: [arcHatch(360, 0, 0)] }, 4, 4],
  [
    'what is drawn as seen from behind: a polyline with a bulge, a block, a solid and a hatch',
    {
      blocks: { part: { entities: [line(0, 0, 2, 0)] } },
      entities: [
        [
          ...['SOLID', 8, '0', 10, 1, 20, 0, 11, 5, 21, 0, 12, 1, 22, 1, 13, 5, 23, 1],
          ...[210, 0, 220, 0, 230, -1],
        ],
        [
          ...[
            'HATCH',
            8,
            '0',
            10,
            0,
            20,
            0,
            30,
            0,
            210,
            0,
            220,
            0,
            230,
            -1,
            91,
            1,
            92,
            2,
            72,
            0,
            73,
            1,
            93,
            3,
          ],
          ...[10, 1, 20, 0, 10, 5, 20, 0, 10, 1, 20, 1, 97, 0],
        ],
        line(-1, 0, -5, 0),
        ['LWPOLYLINE', 8, '0', 90, 2, 70, 0, 10, 1, 20, 0, 42, 1, 10, 5, 20, 0, 210, 0, 220, 0, 230, -1],
        ['INSERT', 8, '0', 2, 'part', 10, 1, 20, 0, 50, 90, 210, 0, 220, 0, 230, -1],
      ],
    },
    4,
    4,
  ],
])('the document holds all of %s', async (_name, drawing, width, height) => {
  // In the case seen from behind, all shapes must land between x = -5 and -1. The half circle
  // reaches 2 below the axis and the block 2 above it, which gives the height 4. A shape that
  // isn't mirrored would widen the frame. The two hatches from 270 to 90 must cover the same half
  // of the circle, or the width would be 4 instead of 2.
  const { svg, res } = await preprocess(dxfText(drawing));
  const frame = frameOf(svg);
  expect([frame[0], frame[1]]).toEqual([expect.closeTo(width, 5), expect.closeTo(height, 5)]);
  // All paths are measured as one. The box has to start at 0, 0 and be as large as the frame, so
  // nothing is cut off and no margin is left.
  const drawn = measureSvgPathBBox(res.map(({ dPath }) => dPath).join(''));
  expect([drawn.x, drawn.y, drawn.width, drawn.height]).toEqual(
    [0, 0, width, height].map((value) => expect.closeTo(value, 3)),
  );
});

/**
 * Reads polylines with absolute M and L alone. The letter of a curve would stay in its number and
 * make it NaN.
 */
const pointsOf = (path: string) => path.match(/[^MLz ]+/g)!.map((point) => point.split(',').map(Number));

// The control points lie on a square around the circle. Those at its corners weigh √½, the cosine
// of 45 degrees. With equal weights the curve would be a parabola in each quarter, and its middle
// would be 53.03 from the centre instead of 50.
test('a spline whose points weigh differently is the circle that was drawn', () => {
  const corners = [
    [1, 0],
    [1, 1],
    [0, 1],
    [-1, 1],
    [-1, 0],
    [-1, -1],
    [0, -1],
    [1, -1],
    [1, 0],
  ];
  // Nine points of degree 2 need 9 + 2 + 1 = 12 knots. The doubled inner knots make the curve
  // touch the middles of the sides, where one quarter passes into the next.
  const circle: SampleEntity = [
    ...['SPLINE', 8, '0', 70, 4, 71, 2, 72, 12, 73, 9, 74, 0],
    ...[0, 0, 0, 1, 1, 2, 2, 3, 3, 4, 4, 4].flatMap((knot) => [40, knot]),
    ...corners.flatMap((_, at) => [41, at % 2 ? Math.SQRT1_2 : 1]),
    ...corners.flatMap(([x, y]) => [10, 50 * x!, 20, 50 * y!]),
  ];
  const [path] = pathsOf(toSvg({ entities: [circle] }));
  for (const [x, y] of pointsOf(path!)) expect(Math.hypot(x!, y!)).toBeCloseTo(50, 3);
});

// Both directions point straight up, as a circle that runs counter-clockwise does at the angle 0.
// Their lengths are 1 and 3, so the result must not depend on the length.
test.each<[name: string, flags: number, tangents: number[]]>([
  ['closed', 1, []],
  ['open, with its directions', 0, [12, 0, 22, 1, 13, 0, 23, 3]],
])('a spline that only tells what it passes through is drawn: %s', (_name, flags, tangents) => {
  // Points 30 degrees apart. The closed spline has 12 and leaves out the repeated start; the open
  // one has 13, and its last point lies on the first.
  const angles = Array.from({ length: 13 - flags }, (_, at) => (at * Math.PI) / 6);
  const round: SampleEntity = [
    ...['SPLINE', 8, '0', 70, flags, 71, 3, 72, 0, 73, 0, 74, angles.length, ...tangents],
    ...angles.flatMap((angle) => [11, 50 * Math.cos(angle), 21, 50 * Math.sin(angle)]),
  ];
  const [path] = pathsOf(toSvg({ entities: [round] }));
  const points = pointsOf(path!);
  // Both forms have twelve gaps between their points: 12 · 20 steps and the starting point make
  // 241.
  expect(points).toHaveLength(241);
  // A cubic curve through points of a circle comes close to the circle but doesn't equal it, hence
  // the tolerance.
  for (const [x, y] of points) expect(Math.abs(Math.hypot(x!, y!) - 50)).toBeLessThan(0.05);
});

test('a spline runs through its ends, with fewer samples from 40 points on', () => {
  // Degree 3 needs count + 4 knots. The end values are there four times, so the curve reaches its
  // first and last control points.
  const spline = (count: number): SampleEntity => [
    ...['SPLINE', 8, '0', 70, 8, 71, 3, 72, count + 4, 73, count, 74, 0],
    ...[
      0,
      0,
      0,
      ...Array.from({ length: count - 2 }, (_, at) => at),
      count - 3,
      count - 3,
      count - 3,
    ].flatMap((knot) => [40, knot]),
    ...Array.from({ length: count }, (_, at) => [10, at, 20, at % 2]).flat(),
  ];
  for (const [count, samples] of [
    [39, 21],
    [40, 11],
  ] as const) {
    const [path] = pathsOf(toSvg({ entities: [spline(count)] }));
    const points = path!.split(' ');
    // There are count - 3 spans, and each contributes both of its ends: 36 · 21 = 756 points for
    // 39 control points, but 37 · 11 = 407 for 40.
    expect(points).toHaveLength((count - 3) * samples);
    expect([points[0], points.at(-1)]).toEqual([
      'M0.00000,0.00000',
      `L${(count - 1).toFixed(5)},${((count - 1) % 2).toFixed(5)}`,
    ]);
  }
});

test('colours and dashes come from the entity, its layer or its line type', () => {
  const svg = toSvg({
    layers: { cut: 1, notes: 7 },
    lineTypes: { dashed: [2, -1] },
    entities: [
      ['LINE', 8, 'cut', 6, 'dashed', 10, 0, 20, 0, 11, 1, 21, 0],
      ['LINE', 8, 'cut', 62, 5, 10, 0, 20, 0, 11, 1, 21, 0],
      ['LINE', 8, 'notes', 10, 0, 20, 0, 11, 1, 21, 0],
      ['LINE', 8, 'constructor', 10, 0, 20, 0, 11, 1, 21, 0],
    ],
  });
  // The own colour 5 of the second line wins over the colour 1 of its layer. The colour 7 is drawn
  // in black. No layer is called constructor in the drawing, so that line must be black too: a
  // plain lookup in an object would find the built-in member of that name.
  expect(Array.from(svg.matchAll(/stroke:(.*?)'/g), ([, style]) => style)).toEqual([
    '#ff0000;stroke-width:0.50000px;stroke-dasharray:2,1;',
    '#0000ff;stroke-width:0.50000px;',
    '#000000;stroke-width:0.50000px;',
    '#000000;stroke-width:0.50000px;',
  ]);
});

test('the lines of a block take the colour of its insertion, unless they have their own', () => {
  const on = (layer: string, ...colour: SampleEntity): SampleEntity => [
    ...['LINE', 8, layer, ...colour, 10, 0, 20, 0, 11, 1, 21, 0],
  ];
  const insert = (layer: string, name: string, ...colour: SampleEntity): SampleEntity => [
    ...['INSERT', 8, layer, ...colour, 2, name, 10, 0, 20, 0],
  ];
  const svg = toSvg({
    layers: { cut: 1, mark: 5 },
    blocks: {
      hole: { entities: [on('0'), on('mark'), on('mark', 62, 0)] },
      plate: { entities: [insert('0', 'hole')] },
    },
    entities: [insert('cut', 'plate'), insert('cut', 'hole', 62, 3), on('0')],
  });
  const [red, green, blue, black] = ['#ff0000', '#00ff00', '#0000ff', '#000000'];
  const colours = Array.from(svg.matchAll(/stroke:(.*?);/g), ([, colour]) => colour);
  // In the hole, the line on layer 0 takes the colour of the layer of the insertion, through the
  // plate as well. The line with colour 0 takes the insertion's own colour: red from its layer, or
  // green if the insertion has the colour 3. The line on mark stays blue. Outside a block, layer 0
  // is an ordinary layer and gives black.
  expect(colours).toEqual([red, blue, red, red, blue, green, black]);
});

test('what its program does not show is left out', () => {
  // A negative colour switches a layer off, and the flag 1 freezes it. The flag 2 concerns just
  // new views, so those lines are still shown.
  const [off, frozen, frozenInNewViews] = [-5, [5, 1], [5, 2]] as const;
  // Each line has its own length, by which the results are recognised.
  const on = (layer: string, length: number, ...more: SampleEntity): SampleEntity => [
    ...['LINE', 8, layer, 10, 0, 20, 0, 11, length, 21, 0, ...more],
  ];
  const part = (layer: string): SampleEntity => ['INSERT', 8, layer, 2, 'part', 10, 0, 20, 0];
  const svg = toSvg({
    layers: { off, frozen: [...frozen], later: [...frozenInNewViews] },
    blocks: { part: { entities: [on('0', 5), on('cut', 6)] } },
    entities: [
      ...[on('off', 1), on('frozen', 2), on('later', 3), on('cut', 4)],
      ...[part('off'), part('frozen')],
      ...[on('cut', 70, 60, 1), on('cut', 80, 67, 1)],
    ],
  });
  // The number before the last is the x of the end, which is the length. The block is inserted
  // twice but its 6 comes once: a frozen layer hides the whole insertion, while one that is
  // switched off hides the lines on layer 0 and leaves those on other layers.
  expect(pathsOf(svg).map((path) => Number(path!.split(' ').at(-2)))).toEqual([3, 4, 6]);
  // The hidden lines of 70 and 80 must not enlarge the frame either.
  expect(frameOf(svg)[0]).toBe(6);
});

// JavaScript counts U+2028 as the end of a line in regular expressions, but DXF doesn't. Splitting
// there would move all later codes and values by one line.
test('a label with a separator of lines does not make a drawing damaged', () => {
  const label = ['TEXT', 8, '0', 10, 0, 20, 0, 40, 1, 1, 'one\u2028two'];
  expect(pathsOf(toSvg({ entities: [label, line(0, 0, 4, 0)] }))).toHaveLength(1);
});

// Entities on paper are left out beside others, as the test above shows. Here they are all there
// is, and without them the drawing would be empty.
test('a drawing that was made on its sheet of paper alone comes in', () => {
  const svg = toSvg({ entities: [['LINE', 8, '0', 67, 1, 10, 0, 20, 0, 11, 4, 21, 0]] });
  expect(pathsOf(svg)).toHaveLength(1);
});

test('a hatch keeps its hole, which is drawn the same way round', () => {
  const square = (from: number, to: number): SampleEntity => {
    const corners = [from, from, to, from, to, to, from, to];
    // The list holds x and y in turn, so even places get the code 10 and odd ones 20.
    const points = corners.flatMap((place, at) => [at % 2 ? 20 : 10, place]);
    return [...[92, 2, 72, 0, 73, 1, 93, 4], ...points, 97, 0];
  };
  const ring: SampleEntity = ['HATCH', 8, '0', 10, 0, 20, 0, 91, 2, ...square(0, 30), ...square(10, 20)];
  // Both squares run counter-clockwise. By the default rule of SVG the inner one would be filled
  // as well, so both must be in one path with the rule evenodd.
  expect(toSvg({ entities: [ring] })).toMatch(/<path d='[^']*M[^']*M[^']*'[^>]* fill-rule='evenodd'/);
});

test('blocks of an old drawing whose names differ in a foreign letter stay apart', async () => {
  const text = dxfText({
    blocks: { Höhe: { entities: [line(0, 0, 4, 0)] }, Hühe: { entities: [line(0, 0, 0, 3)] } },
    entities: [
      ['INSERT', 8, '0', 2, 'Höhe', 10, 0, 20, 0],
      ['INSERT', 8, '0', 2, 'Hühe', 10, 0, 20, 0],
    ],
  });
  // In Latin-1 the ö and ü are single bytes that are invalid in UTF-8. Decoded as such, both would
  // become the same replacement character and the two names would be equal. The frame of 4 by 3
  // proves that both blocks were drawn. A string would not test this, as it is already decoded.
  const { svg } = await preprocess({ text: new Blob([Buffer.from(text, 'latin1')]) });
  expect(frameOf(svg).slice(0, 2)).toEqual([4, 3]);
});

test('loose lines of a colour become one closed outline', async () => {
  const text = dxfText({
    entities: [line(0, 0, 4, 0), line(4, 3, 4, 0), line(0, 0, 4, 3.0004), line(9, 9, 8, 8)],
  });
  const { res } = await preprocess({ text, options: { precision: 0.01 } });
  // The second line runs the other way, and the third misses its end by 0.0004, which is within
  // the precision of 0.01. The y is turned over from the top at 9, so (4, 3) becomes 4,6. The line
  // that touches nothing stays a part of its own, in the same entry because it has the same
  // colour.
  expect(res).toEqual([{ dPath: 'M0,9L4,9L4,6L0,9ZM9,0L8,1', color: '#000000', isFilled: false }]);
});

test('loose lines in inches meet, though their program has written only four decimals', async () => {
  const arc: SampleEntity = ['ARC', 8, '0', 10, 1, 20, 1, 40, 0.2165, 50, 20, 51, 200];
  const [start, end] = [20, 200].map((degrees) => (degrees / 180) * Math.PI);
  // One coordinate of an end of the arc, rounded to four decimals. That moves it by up to 0.00005
  // inches, or 0.00127 millimetres.
  const at = (turn: (angle: number) => number, angle: number) =>
    Number((1 + 0.2165 * turn(angle)).toFixed(4));
  const chord = line(at(Math.cos, start!), at(Math.sin, start!), at(Math.cos, end!), at(Math.sin, end!));
  const { res } = await preprocess(dxfText({ units: 1, entities: [arc, chord] }));
  // A single M and a Z at the end: one outline, and closed.
  expect(res[0]!.dPath).toMatch(/^M[^M]*Z$/);
});

test('an outline of very short lines stays whole, as the user may enlarge a drawing without units', async () => {
  const side = 0.004;
  const sides = [
    line(0, 0, side, 0),
    line(side, 0, side, side),
    line(side, side, 0, side),
    line(0, side, 0, 0),
  ];
  const { res } = await preprocess(dxfText({ entities: sides }));
  // The sides are 0.004 long. If ends within 0.01 of each other were joined here, all four corners
  // would become one point.
  expect(res[0]!.dPath).toMatch(/^M[^M]*Z$/);
});

test('what is drawn twice is burnt once, and its outline is closed', async () => {
  const sides = [line(0, 0, 4, 0), line(4, 3, 4, 0), line(0, 0, 4, 3)];
  const circle: SampleEntity = ['CIRCLE', 8, '0', 10, 9, 20, 1, 40, 1];
  // Its last point is its first, without the mark of a closed one.
  const closed: SampleEntity = [
    ...['LWPOLYLINE', 8, '0', 90, 4, 70, 0],
    ...[10, 5, 20, 5, 10, 7, 20, 5, 10, 7, 20, 8, 10, 5, 20, 5],
  ];
  const { res } = await preprocess(dxfText({ entities: [...sides, circle, closed] }));
  // One of the repeated lines runs from (4, 0) to (4, 3), against its twin in `sides`, so the
  // direction must not matter when doubles are found.
  const doubled = [line(0, 0, 4, 0), ...sides, line(4, 0, 4, 3), circle, circle, closed, closed];
  expect((await preprocess(dxfText({ entities: doubled }))).res).toEqual(res);
});

test.each([
  ['millimetres', 4, 1, 11.89085],
  ['inches', 1, 25.4, 15.2],
  ['feet', 2, 304.8, 15.2],
])('a hole in a drawing in %s is as high as it is wide', async (_, units, size, r) => {
  // The lengths are given in millimetres and divided by the size of the unit, so that a hole is
  // equally large in every unit.
  const [x, y, radius] = [23.14159, 12.71828, r].map((length) => length / size) as [number, number, number];
  // Three ways to draw the same circle. The polyline consists of two half circles, as a bulge of 1
  // is the tangent of a quarter of 180 degrees.
  const holes: SampleEntity[] = [
    ['CIRCLE', 8, '0', 10, x, 20, y, 40, radius],
    ['ARC', 8, '0', 10, x, 20, y, 40, radius, 50, 0, 51, 360],
    ['LWPOLYLINE', 8, '0', 90, 2, 70, 1, 10, x - radius, 20, y, 42, 1, 10, x + radius, 20, y, 42, 1],
  ];
  for (const hole of holes) {
    const { res } = await preprocess(dxfText({ units, entities: [hole] }));
    const { width, height } = measureSvgPathBBox(res[0]!.dPath);
    expect(Math.abs(width - height)).toBeLessThan(0.03);
  }
});

test('loose lines meet wherever they lie', async () => {
  // Steps of 0.001 put the right-hand corners at 40 different places. Joining that depends on how
  // a corner happens to be rounded would fail at some of them.
  const widths = Array.from({ length: 40 }, (_, at) => 20 + at / 1000);
  const plates = widths.map((width) => {
    const sides = [line(0, 0, width, 0), line(width, 5, width, 0), line(0, 5, width, 5), line(0, 0, 0, 5)];
    return preprocess(dxfText({ entities: sides }));
  });
  const outlines = (await Promise.all(plates)).map(({ res }) => res[0]!.dPath);
  // Keeps the outlines that are not closed, so a failure shows them instead of a mere false.
  expect(outlines.filter((outline) => !/^M[^M]*Z$/.test(outline))).toEqual([]);
});

test('the second reader renders by itself and tells the unit', async () => {
  const text = dxfText({ units: 1, entities: [line(0, 0, 2, 1), ['CIRCLE', 8, '0', 10, 0, 20, 0, 40, 1]] });
  const { svg, res, unitScale } = await preprocess({ text, options: { parser: DxfReader.NEW } });
  expect(svg).toContain('<svg');
  // The line and the circle share one entry. The scale is the number of millimetres in an inch.
  expect([res.length, unitScale]).toEqual([1, 25.4]);
});

test('a file is read in place, and the SVG left out when nobody wants it', async () => {
  const file = new Blob([dxfText({ entities: [line(0, 0, 40, 20)] })]);
  const { svg, res } = await preprocess({ text: file, options: { isFrameOnly: true } });
  // The element has its size but no content, while the paths still arrive in `res`.
  expect(svg).toMatch(/^<\?xml.*<svg .* width="40mm" height="20mm"><\/svg>$/);
  expect(res).toHaveLength(1);
});

test('what is no drawing is empty; a broken one fails', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Cutting 30 characters removes EOF and part of the line. Without the name of the layer, the
  // number of lines is odd and codes trade places with values.
  for (const text of [
    '',
    'hello',
    '\u0000PNG\n1\n2\n3',
    dxfText({ entities: [line(0, 0, 1, 1)] }).slice(0, -30),
    // A line is missing, or the end of a table.
    dxfText({ layers: { cut: 1 }, entities: [line(0, 0, 1, 1)] }).replace('\ncut', ''),
    dxfText({ layers: { cut: 1 }, entities: [line(0, 0, 1, 1)] }).replaceAll('0\nENDTAB\n', ''),
  ]) {
    expect(await preprocess(text)).toEqual({ svg: '', res: [], unitScale: 1 });
  }
  await expect(preprocess({} as never)).rejects.toThrow();
  // Objects inherit a member called toString, so a careless lookup would take it for a block
  // instead of reporting a missing one.
  expect(() => toSvg({ entities: [['INSERT', 8, '0', 2, 'toString', 10, 0, 20, 0]] })).toThrow('no block');
  const grid = (name: string, side: number): SampleEntity => [
    ...['INSERT', 8, '0', 2, name, 10, 0, 20, 0],
    ...[70, side, 71, side, 44, 1, 45, 1],
  ];
  const blocks = {
    a: { entities: [line(0, 0, 1, 1)] },
    nested: { entities: [grid('a', 300)] },
    full: { entities: Array.from({ length: 100 }, () => line(0, 0, 1, 1)) },
  };
  // Each passes the limit of a million in another way. 32767² insertions are too many by
  // themselves. 990² = 980,100 would be allowed, but each repeats a block 90,000 times. 300² =
  // 90,000 is few, but with 100 lines each that makes nine million.
  for (const endless of [grid('a', 32767), grid('nested', 990), grid('full', 300)])
    expect(() => toSvg({ blocks, entities: [endless] })).toThrow('too often');
  // The block contains itself and counts as infinite, but is inserted with 0 rows and columns. If
  // that made the sum NaN, the far too large grid after it would slip through.
  const own = { ...blocks, endless: { entities: [grid('endless', 1)] } };
  const text = dxfText({ blocks: own, entities: [grid('endless', 0), grid('nested', 990)] });
  await expect(preprocess({ text, options: { parser: DxfReader.NEW } })).rejects.toThrow('too often');
  // This is a complete drawing without content, which is an error, whereas the damaged texts above
  // give an empty result.
  await expect(preprocess('0\nEOF')).rejects.toThrow('no entities');
});

test('an arc of thousands of turns is one turn, and spaces in names are read at once', () => {
  // An expression that tries each space anew as the start of a run would need billions of steps
  // for 200,000 of them. The time limit of the test would end it.
  const name = `a${' '.repeat(200_000)}b`;
  // The arc of 1e7 degrees makes over 27,000 turns. If all were sampled, the text would be far
  // longer than 5000 characters.
  expect(toSvg({ layers: { [name]: 1 }, entities: [arcHatch(0, 1e7, 1)] }).length).toBeLessThan(5000);
}, 5000);

test('lines are as wide in every unit, and in blocks of any scale', () => {
  const entities = [line(0, 0, 1, 0), ['INSERT', 8, '0', 2, 'part', 10, 0, 20, 0, 41, 2, 42, 2]];
  const svg = toSvg({ units: 1, blocks: { part: { entities: [line(0, 0, 1, 0)] } }, entities });
  const widths = Array.from(svg.matchAll(/stroke-width:(.*?)px/g), ([, width]) => Number(width) * 25.4);
  // In inches the width is written as 0.5 / 25.4, which the factor turns back. The block is drawn
  // at twice its size, so its lines get half the width and come out at 0.5 as well.
  expect(widths).toEqual([expect.closeTo(0.5, 3), expect.closeTo(0.25, 3)]);
});
