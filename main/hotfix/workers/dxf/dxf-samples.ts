/** The name of an entity, followed by its group codes and values: ['LINE', 10, 0, 20, 0, 11, 5, 21, 5]. */
export type SampleEntity = (string | number)[];

/**
 * Just `entities` is required. HEADER is left out if there are no units, but TABLES and BLOCKS are
 * written even if they are empty.
 */
export interface SampleDrawing {
  /** The value of $INSUNITS. */
  units?: number;
  /** The colour index of each layer, negative if it is switched off, and optionally its flags. */
  layers?: Record<string, number | [color: number, flags: number]>;
  /** Dash lengths by line type. */
  lineTypes?: Record<string, number[]>;
  blocks?: Record<string, { base?: [number, number]; entities: SampleEntity[] }>;
  entities: SampleEntity[];
}

/** The DXF text of a small drawing. */
export function dxfText({ units, layers, lineTypes, blocks, entities }: SampleDrawing): string {
  // A 0 goes before each row, so the first item of a row is the type of its record, and pairs of
  // code and value follow. If ENDTAB is missing, the drawing is taken for a damaged one.
  const table = (name: string, rows: SampleEntity[]): SampleEntity => [
    ...[0, 'TABLE', 2, name, 70, rows.length],
    ...rows.flatMap((row) => [0, ...row]),
    ...[0, 'ENDTAB'],
  ];
  const section = (name: string, content: SampleEntity) => [0, 'SECTION', 2, name, ...content, 0, 'ENDSEC'];
  // An entity can carry further records, if its list contains a 0 and their type: that is how a
  // polyline brings its vertices.
  const write = (list: SampleEntity[]) => list.flatMap((entity) => [0, ...entity]);
  return [
    ...(units === undefined ? [] : section('HEADER', [9, '$INSUNITS', 70, units])),
    ...section('TABLES', [
      ...table(
        'LTYPE',
        Object.entries(lineTypes ?? {}).map(
          ([name, dashes]): SampleEntity => [
            ...['LTYPE', 2, name, 73, dashes.length],
            ...dashes.flatMap((dash) => [49, dash]),
          ],
        ),
      ),
      ...table(
        'LAYER',
        Object.entries(layers ?? {}).map(([name, layer]) => {
          // `flat` makes a list of both forms: 5 becomes [5] and gets the flags 0, while [5, 1] is
          // the colour 5 with the flags 1.
          const [color, flags = 0] = [layer].flat();
          return ['LAYER', 2, name, 70, flags, 62, color!];
        }),
      ),
    ]),
    ...section(
      'BLOCKS',
      Object.entries(blocks ?? {}).flatMap(([name, { base: [baseX, baseY] = [0, 0], entities: inside }]) => [
        ...[0, 'BLOCK', 8, '0', 2, name, 70, 0, 10, baseX, 20, baseY, 30, 0],
        ...write(inside),
        ...[0, 'ENDBLK', 8, '0'],
      ]),
    ),
    ...section('ENTITIES', write(entities)),
    ...[0, 'EOF'],
  ].join('\n');
}

/** A mounting plate with everything that a drawing can contain: blocks, a spline, arcs, dashes and a hatch. */
export function samplePlate(): string {
  const hole: SampleEntity[] = [
    ['CIRCLE', 8, 'cut', 10, 0, 20, 0, 40, 4],
    ['LINE', 8, 'notes', 6, 'axis', 10, -7, 20, 0, 11, 7, 21, 0],
    ['LINE', 8, 'notes', 6, 'axis', 10, 0, 20, -7, 11, 0, 21, 7],
  ];
  // The bulge of a quarter turn, about 0.414: the tangent of a quarter of 90 degrees.
  const corner = Math.tan(Math.PI / 8);
  // A plate of 160 by 100 with corners of radius 10. The bulge belongs to the vertex where an arc
  // starts, so the one at (150, 0) leads to (160, 10). Straight sides get no code 42.
  const outline = [
    [10, 0, 0],
    [150, 0, corner],
    [160, 10, 0],
    [160, 90, corner],
    [150, 100, 0],
    [10, 100, corner],
    [0, 90, 0],
    [0, 10, corner],
  ].flatMap(([x, y, bulge]) => [10, x!, 20, y!, ...(bulge ? [42, bulge] : [])]);
  const wave = [30, 45, 60, 75, 90, 105, 120, 130];
  // A spline of degree 3 with 8 control points needs 8 + 3 + 1 = 12 knots, or it would be drawn as
  // nothing. As the first and last knots are there four times, the curve starts and ends at its
  // outer control points.
  const knots = [0, 0, 0, 0, 1, 2, 3, 4, 5, 5, 5, 5];
  const insertions = [
    [15, 15],
    [145, 15],
    [145, 85],
    [15, 85],
  ].map(([x, y]): SampleEntity => ['INSERT', 8, '0', 2, 'hole', 10, x!, 20, y!]);
  return dxfText({
    units: 4,
    layers: { cut: 1, notes: 5, engrave: 3 },
    lineTypes: { axis: [3, -1, 1, -1] },
    blocks: { hole: { entities: hole } },
    entities: [
      ['LWPOLYLINE', 8, 'cut', 90, 8, 70, 1, ...outline],
      ...insertions,
      ['INSERT', 8, '0', 2, 'hole', 10, 80, 20, 28, 41, 2, 42, 2, 50, 45],
      ['ELLIPSE', 8, 'cut', 10, 80, 20, 75, 11, 40, 21, 0, 40, 0.25, 41, 0, 42, 2 * Math.PI],
      ['ARC', 8, 'engrave', 10, 80, 20, 28, 40, 16, 50, 200, 51, 340],
      [
        ...['SPLINE', 8, 'engrave', 70, 8, 71, 3, 72, knots.length, 73, wave.length, 74, 0],
        ...knots.flatMap((knot) => [40, knot]),
        ...wave.flatMap((x, at) => [10, x, 20, at % 2 ? 58 : 50]),
      ],
      [
        ...['HATCH', 8, 'engrave', 10, 0, 20, 0, 91, 1, 92, 2, 72, 0, 73, 1, 93, 3],
        ...[10, 72, 20, 70, 10, 88, 20, 70, 10, 80, 20, 82, 97, 0],
      ],
    ],
  });
}

/** Tiles of lines, polylines, circles and arcs, until the text has about the given size. */
export function largeDrawing(bytes: number): string {
  // A tile is 8 wide and 8 high. Tiles are placed 10 apart, so the shapes of neighbours don't
  // touch.
  const tile = (x: number, y: number): SampleEntity[] => [
    ['LINE', 8, 'cut', 10, x, 20, y, 11, x + 8, 21, y],
    ['LINE', 8, 'cut', 10, x + 8, 20, y, 11, x + 8, 21, y + 8],
    ['LINE', 8, 'cut', 10, x, 20, y, 11, x + 8, 21, y + 8],
    ['CIRCLE', 8, 'engrave', 10, x + 6, 20, y + 2, 40, 1.25],
    ['ARC', 8, 'engrave', 10, x + 6, 20, y + 2, 40, 1.75, 50, 30, 51, 300],
    [
      'LWPOLYLINE',
      8,
      'notes',
      90,
      3,
      70,
      1,
      10,
      x + 1,
      20,
      y + 3,
      10,
      x + 4,
      20,
      y + 7,
      42,
      0.3,
      10,
      x,
      20,
      y + 7,
    ],
  ];
  // The difference leaves out the sections that are written just once. Numbers take more or fewer
  // digits at other places than at 1000.5, so the final size is an estimate.
  const tileBytes = dxfText({ entities: tile(1000.5, 1000.5) }).length - dxfText({ entities: [] }).length;
  const count = Math.ceil(bytes / tileBytes);
  // Makes the grid about square. 10 tiles get 4 columns, and the last row holds the remaining 2.
  const columns = Math.ceil(Math.sqrt(count));
  return dxfText({
    units: 4,
    layers: { cut: 1, notes: 5, engrave: 3 },
    entities: Array.from({ length: count }, (_, at) =>
      tile((at % columns) * 10 + 0.5, Math.floor(at / columns) * 10 + 0.5),
    ).flat(),
  });
}
