/*
 * Describes a set of shapes twice, as display records and as SVG markup, so that two renderers can
 * be compared. The position of a sample in the list decides its cell on the sheet, and
 * sampleRecords and samplesAsSvg() work that cell out with the same arithmetic, which has to stay
 * in step. Stroke widths are in points in the records and in millimetres in the markup. A second
 * set of records repeats the first eleven samples in small, to fill a sheet of the same size with
 * thousands of displays.
 */
import type { DisplayPatch } from '@/canvas/vocab/display-json';

/** One display as a record, beside the SVG markup that has to look the same in the print view. */
export interface Sample {
  /**
   * The browser test counts differing pixels under this name, so two samples of one name would be
   * counted together.
   */
  name: string;
  /**
   * Position and size are in millimetres from the top left corner of the cell; sampleRecords moves
   * them to the sheet.
   */
  record: DisplayPatch;
  /** Drawn in a cell of its own, in millimetres. */
  svg: string;
}

/**
 * The markup, ring() and starLeft() have the middle of the cell written out as 20, so another size
 * means changing them too.
 */
export const CELL = 40;
export const COLUMNS = 6;

/**
 * Millimetres in a point, about 0.353. A record's stroke width of 4 thus becomes 1.41 in the
 * markup.
 */
const PT = 25.4 / 72;

/**
 * A missing paint becomes { visible: false } instead of being left out, so that a record always
 * says whether it has a fill and a stroke.
 */
const style = (fill: object | undefined, stroke: object | undefined) => ({
  fill: { visible: !!fill, ...fill },
  stroke: { visible: !!stroke, ...stroke },
});

/**
 * The same two colours as in svgStops below, as numbers here and as text there; they have to be
 * changed together.
 */
const stops = [
  { offset: 0, color: 0xff7a00, alpha: 1 },
  { offset: 1, color: 0x0050ff, alpha: 1 },
];
/**
 * The gradients around these stops use the cell's own coordinates. The radial one turns cx 0.4 of
 * a box that starts at 5 and is 30 wide into 5 + 0.4 × 30 = 17, and its radius of 1 is scaled to
 * half the box, 15 by 10.
 */
const svgStops = '<stop offset="0" stop-color="#ff7a00"/><stop offset="1" stop-color="#0050ff"/>';

/** Corners on a circle about the middle of the cell, from the top clockwise; every other one nearer to it. */
function ring(count: number, radius: number, innerScale = 1): string {
  // Sine for x and minus cosine for y start at the top and run clockwise, as y grows downwards. In
  // ring(6, 15) corner 1 lies at 60 degrees, which gives about 32.99,12.5.
  const corner = (index: number) => {
    const angle = (2 * Math.PI * index) / count;
    // Even corners are the outer ones. A star of five points therefore takes a count of 10, and an
    // odd count would put two outer corners side by side where the ring closes.
    const reach = index % 2 === 0 ? radius : radius * innerScale;
    return `${20 + reach * Math.sin(angle)},${20 - reach * Math.cos(angle)}`;
  };
  return Array.from({ length: count }, (_, index) => corner(index)).join(' ');
}

/** How far left the corners of a five-pointed star reach. */
const starLeft = (radius: number) => 20 - radius * Math.sin((2 * Math.PI) / 5);
/**
 * Used both as the outline and as the clip of "Stroke inside". SVG centres a stroke on its
 * outline, so that sample draws 12 points and clips away the outer half, which leaves the 6 points
 * that its record asks for.
 */
const insideStar = ring(10, 17, 0.5);

/**
 * New samples belong at the end: the order decides the cells, and the first eleven also feed
 * manyRecords. The markup goes into one document, so the ids of gradients and clips must differ
 * between samples. A polygon's or star's x is the left edge of its corners and not of the circle
 * around them: the hexagon starts at 20 - 15 × sin 60° = 7.01, though oWidth is 30. "Stroke
 * outside" doubles the stroke to 16 points and paints the fill over its inner half.
 */
export const samples: Sample[] = [
  {
    name: 'Circle',
    record: {
      type: 'CIRCLE',
      x: 5,
      y: 5,
      width: 30,
      height: 30,
      scale: { x: 0.01, y: 0.01 },
      layerColor: '#0a7a3c',
      ...style({ color: 0xffd34d }, { color: 0x1d3557, width: 4 }),
    },
    svg: `<circle cx="20" cy="20" r="15" fill="#ffd34d" stroke="#1d3557" stroke-width="${4 * PT}"/>`,
  },
  {
    name: 'Ellipse',
    record: {
      type: 'CIRCLE',
      x: 12,
      y: 4,
      angle: 30,
      width: 30,
      height: 16,
      scale: { x: 0.01, y: 0.01 },
      isFill: true,
      ...style({ color: 0x9bd1ff }, undefined),
    },
    svg: '<ellipse cx="15" cy="8" rx="15" ry="8" transform="translate(12 4) rotate(30)" fill="#9bd1ff"/>',
  },
  {
    name: 'Rectangle',
    record: {
      type: 'RECT',
      x: 5,
      y: 8,
      width: 30,
      height: 24,
      radius: 0,
      layerColor: '#d00000',
      ...style({ color: 0xf4f1de }, { color: 0xd00000, width: 6, join: 'bevel' }),
    },
    svg: `<rect x="5" y="8" width="30" height="24" fill="#f4f1de" stroke="#d00000" stroke-width="${6 * PT}" stroke-linejoin="bevel"/>`,
  },
  {
    name: 'Round corners',
    record: {
      type: 'RECT',
      x: 5,
      y: 8,
      width: 30,
      height: 24,
      radius: 7,
      isFill: true,
      layerColor: '#6a4c93',
      ...style({ color: 0x6a4c93, alpha: 0.4 }, { color: 0x2b1d3f, width: 3 }),
    },
    svg: `<rect x="5" y="8" width="30" height="24" rx="7" fill="#6a4c93" fill-opacity="0.4" stroke="#2b1d3f" stroke-width="${3 * PT}"/>`,
  },
  {
    name: 'Polygon',
    record: {
      type: 'REGULAR_POLYGON',
      count: 6,
      oWidth: 30,
      oHeight: 30,
      x: 20 - 15 * Math.sin(Math.PI / 3),
      y: 5,
      ...style({ color: 0x2ec4b6 }, { color: 0x011627, width: 5, join: 'round' }),
    },
    svg: `<polygon points="${ring(6, 15)}" fill="#2ec4b6" stroke="#011627" stroke-width="${5 * PT}" stroke-linejoin="round"/>`,
  },
  {
    name: 'Star',
    record: {
      type: 'STAR',
      count: 5,
      starInnerScale: 0.382,
      oWidth: 30,
      oHeight: 30,
      x: starLeft(15),
      y: 5,
      isFill: true,
      layerColor: '#e09f3e',
      ...style({ color: 0xe09f3e }, { color: 0x540b0e, width: 3, miterLimit: 10 }),
    },
    svg: `<polygon points="${ring(10, 15, 0.382)}" fill="#e09f3e" stroke="#540b0e" stroke-width="${3 * PT}" stroke-miterlimit="10"/>`,
  },
  {
    name: 'Line',
    record: {
      type: 'LINE',
      endPoint: { x: 28, y: 20 },
      x: 6,
      y: 10,
      ...style(undefined, { color: 0x3a86ff, width: 8, cap: 'round' }),
    },
    svg: `<line x1="6" y1="10" x2="34" y2="30" stroke="#3a86ff" stroke-width="${8 * PT}" stroke-linecap="round"/>`,
  },
  {
    name: 'Polyline',
    record: {
      type: 'POLYGON',
      points: [0, 20, 8, 0, 16, 20, 24, 0, 30, 16],
      isClosePath: false,
      x: 5,
      y: 10,
      ...style(undefined, { color: 0xff006e, width: 6, cap: 'square', join: 'miter' }),
    },
    svg: `<polyline points="5,30 13,10 21,30 29,10 35,26" fill="none" stroke="#ff006e" stroke-width="${6 * PT}" stroke-linecap="square"/>`,
  },
  {
    name: 'Path with a hole',
    record: {
      type: 'PATH',
      dPath: 'M0 0 H30 V30 H0 Z M8 8 H22 V22 H8 Z',
      fillRule: 'evenodd',
      x: 5,
      y: 5,
      isFill: true,
      ...style({ color: 0x4361ee }, { color: 0x10002b, width: 2 }),
    },
    svg: `<path d="M5 5 h30 v30 h-30 z M13 13 h14 v14 h-14 z" fill-rule="evenodd" fill="#4361ee" stroke="#10002b" stroke-width="${2 * PT}"/>`,
  },
  {
    name: 'Path over itself',
    record: {
      type: 'PATH',
      dPath: 'M15 0 L24 28 L0 10 H30 L6 28 Z',
      fillRule: 'nonzero',
      x: 5,
      y: 6,
      isFill: true,
      layerColor: '#2a9d8f',
      ...style({ color: 0x2a9d8f }, undefined),
    },
    svg: '<path d="M20 6 L29 34 L5 16 H35 L11 34 Z" fill="#2a9d8f"/>',
  },
  {
    name: 'Curves and arcs',
    record: {
      type: 'PATH',
      dPath: 'M0 15 A15 15 0 0 1 15 0 Q30 0 30 15 T15 30 C5 30 0 25 0 15 Z',
      fillRule: 'nonzero',
      x: 5,
      y: 5,
      ...style({ color: 0xffe5ec }, { color: 0xc9184a, width: 5 }),
    },
    svg: `<path transform="translate(5 5)" d="M0 15 A15 15 0 0 1 15 0 Q30 0 30 15 T15 30 C5 30 0 25 0 15 Z" fill="#ffe5ec" stroke="#c9184a" stroke-width="${5 * PT}"/>`,
  },
  {
    name: 'Pen',
    record: {
      type: 'PEN',
      points: [
        { x: 0, y: 20 },
        { x: 15, y: 0 },
        { x: 30, y: 20 },
      ],
      controlPoints: {
        1: [
          { x: 5, y: 0 },
          { x: 25, y: 0 },
        ],
      },
      isClosePath: true,
      x: 5,
      y: 10,
      offsetX: 5,
      offsetY: 10,
      isFill: true,
      layerColor: '#8338ec',
      ...style({ color: 0xcdb4db }, { color: 0x8338ec, width: 4 }),
    },
    svg: `<path d="M5 30 Q10 10 20 10 Q30 10 35 30 Z" fill="#cdb4db" stroke="#8338ec" stroke-width="${4 * PT}"/>`,
  },
  {
    name: 'Pen over itself',
    record: {
      type: 'PEN',
      points: [
        { x: 0, y: 0 },
        { x: 30, y: 24 },
        { x: 30, y: 0 },
        { x: 0, y: 24 },
      ],
      controlPoints: {},
      isClosePath: true,
      x: 5,
      y: 8,
      offsetX: 5,
      offsetY: 8,
      isFill: true,
      ...style({ color: 0x588157 }, undefined),
    },
    svg: '<path d="M5 8 L35 32 V8 L5 32 Z" fill="#588157"/>',
  },
  {
    name: 'Scaled and skewed',
    // Three times as wide, leaning by 45 degrees: the stroke stays as wide as it is everywhere else.
    record: {
      type: 'PATH',
      dPath: 'M0 0 H6 V14 H0 Z',
      fillRule: 'nonzero',
      x: 3,
      y: 13,
      scale: { x: 3, y: Math.SQRT2 },
      skew: { x: Math.PI / 4, y: 0 },
      ...style({ color: 0xbde0fe }, { color: 0x023047, width: 6 }),
    },
    svg: `<path d="M3 13 H21 L35 27 H17 Z" fill="#bde0fe" stroke="#023047" stroke-width="${6 * PT}"/>`,
  },
  {
    name: 'Linear gradient',
    record: {
      type: 'RECT',
      x: 5,
      y: 5,
      width: 30,
      height: 30,
      radius: 0,
      isFill: true,
      ...style({ paintType: 'gradient', gradient: { type: 'linear', angle: 45, stops } }, undefined),
    },
    svg: `<linearGradient id="linear" gradientUnits="userSpaceOnUse" x1="${20 - 15 * Math.SQRT1_2}" y1="${20 - 15 * Math.SQRT1_2}" x2="${20 + 15 * Math.SQRT1_2}" y2="${20 + 15 * Math.SQRT1_2}">${svgStops}</linearGradient><rect x="5" y="5" width="30" height="30" fill="url(#linear)"/>`,
  },
  {
    name: 'Radial gradient',
    record: {
      type: 'CIRCLE',
      x: 5,
      y: 10,
      width: 30,
      height: 20,
      scale: { x: 0.01, y: 0.01 },
      isFill: true,
      ...style({ paintType: 'gradient', gradient: { type: 'radial', cx: 0.4, cy: 0.5, stops } }, undefined),
    },
    svg: `<radialGradient id="radial" gradientUnits="userSpaceOnUse" cx="0" cy="0" r="1" gradientTransform="translate(17 20) scale(15 10)">${svgStops}</radialGradient><ellipse cx="20" cy="20" rx="15" ry="10" fill="url(#radial)"/>`,
  },
  {
    name: 'Gradient stroke',
    record: {
      type: 'RECT',
      x: 7,
      y: 7,
      width: 26,
      height: 26,
      radius: 8,
      ...style(undefined, { paintType: 'gradient', width: 12, gradient: { type: 'linear', stops } }),
    },
    svg: `<linearGradient id="along" gradientUnits="userSpaceOnUse" x1="7" y1="0" x2="33" y2="0">${svgStops}</linearGradient><rect x="7" y="7" width="26" height="26" rx="8" fill="none" stroke="url(#along)" stroke-width="${12 * PT}"/>`,
  },
  {
    name: 'Stroke inside',
    record: {
      type: 'STAR',
      count: 5,
      starInnerScale: 0.5,
      oWidth: 34,
      oHeight: 34,
      x: starLeft(17),
      y: 3,
      ...style({ color: 0xfefae0 }, { color: 0xbc6c25, width: 6, alignment: 0 }),
    },
    svg: `<clipPath id="inside"><polygon points="${insideStar}"/></clipPath><polygon points="${insideStar}" fill="#fefae0" stroke="#bc6c25" stroke-width="${12 * PT}" clip-path="url(#inside)"/>`,
  },
  {
    name: 'Stroke outside',
    record: {
      type: 'PATH',
      dPath: 'M0 0 H24 V24 H0 Z M7 7 H17 V17 H7 Z',
      fillRule: 'evenodd',
      x: 8,
      y: 8,
      ...style({ color: 0xdad7cd }, { color: 0x3a5a40, width: 8, alignment: 1, join: 'round' }),
    },
    svg: `<path d="M8 8 h24 v24 h-24 z M15 15 h10 v10 h-10 z" fill="none" stroke="#3a5a40" stroke-width="${16 * PT}" stroke-linejoin="round"/><path d="M8 8 h24 v24 h-24 z M15 15 h10 v10 h-10 z" fill="#dad7cd" fill-rule="evenodd"/>`,
  },
  {
    name: 'Faint stroke',
    record: {
      type: 'PATH',
      dPath: 'M0 24 C0 -8 30 -8 30 24 L15 10 Z',
      fillRule: 'nonzero',
      x: 5,
      y: 8,
      ...style(undefined, { color: 0xd00000, alpha: 0.5, width: 10, join: 'round' }),
    },
    svg: `<path transform="translate(5 8)" d="M0 24 C0 -8 30 -8 30 24 L15 10 Z" fill="none" stroke="#d00000" stroke-opacity="0.5" stroke-width="${10 * PT}" stroke-linejoin="round"/>`,
  },
];

/** Every sample's record in its cell of one design. */
export const sampleRecords: DisplayPatch[] = samples.map(({ record }, index) => {
  // Cells fill row by row. Index 7, the polyline, comes to column 1 of row 1, so left and top are
  // 40 and its x and y go from 5 and 10 to 45 and 50.
  const left = (index % COLUMNS) * CELL;
  const top = Math.floor(index / COLUMNS) * CELL;
  const moved = { x: record.x! + left, y: record.y! + top };
  // The offsets of a pen are sheet coordinates like x and y and have to move with them. The first
  // pen, at index 11, gets left 200 and top 40, so its x and offsetX both become 205. Other
  // records get no offset keys at all.
  const origin =
    record.offsetX === undefined ? {} : { offsetX: record.offsetX + left, offsetY: record.offsetY! + top };
  // The moved position has to be spread after the record to replace the one within the cell. A
  // layerTag of the record's own would win over its layerColor.
  return { layerTag: record.layerColor, ...record, ...moved, ...origin };
});

export const DESIGN_WIDTH = COLUMNS * CELL;
/**
 * Twenty samples in six columns take four rows, so the sheet is 240 by 160 and the last row is
 * partly empty.
 */
export const DESIGN_HEIGHT = Math.ceil(samples.length / COLUMNS) * CELL;

/** Small copies of the plainer samples, all over the same sheet. */
export const manyRecords: DisplayPatch[] = manyCopies(samples.slice(0, 11), 5000);

function manyCopies(originals: Sample[], count: number): DisplayPatch[] {
  // Makes the grid about as wide in proportion as the sheet. For 5000 copies on 240 by 160 the
  // root is 86.6, so there are 87 columns with a step of 2.76; the 58 rows this needs are just 160
  // high.
  const columns = Math.ceil(Math.sqrt((count * DESIGN_WIDTH) / DESIGN_HEIGHT));
  const step = DESIGN_WIDTH / columns;
  const size = step / CELL;
  return Array.from({ length: count }, (_, index) => {
    // Goes round the originals. With 87 columns and 11 originals each row starts one sample
    // earlier than the row above, so the same shape doesn't stand in straight columns.
    const { record } = originals[index % originals.length]!;
    // The cast only quiets the compiler: paths, for one, have no width, which is why it is tested
    // below.
    const { scale = { x: 1, y: 1 }, width, height, stroke } = record as Required<DisplayPatch>;
    // The position is taken as a part of the cell and then stretched to the step: copy 88 is a
    // circle in column 1 of row 1, so its x is (1 + 5 / 40) × 2.76 = 3.10. The stroke is shrunk by
    // itself because scaling a display leaves its stroke width as it is.
    return {
      ...record,
      x: ((index % columns) + record.x! / CELL) * step,
      y: (Math.floor(index / columns) + record.y! / CELL) * step,
      scale: { x: scale.x * size, y: scale.y * size },
      ...(width ? { width: (width as number) * size, height: (height as number) * size } : {}),
      stroke: { ...stroke, width: stroke.width! * size },
    };
  });
}

/** The whole design as an SVG document. */
export function samplesAsSvg(pixelsPerUnit: number): string {
  // Moves whole cells by a group's transform instead of changing the markup. Gradients in user
  // space and clips follow, as they are resolved in the coordinates of the shape that uses them.
  const cells = samples.map(({ svg }, index) => {
    const left = (index % COLUMNS) * CELL;
    const top = Math.floor(index / COLUMNS) * CELL;
    return `<g transform="translate(${left} ${top})">${svg}</g>`;
  });
  // The viewBox keeps millimetres while width and height are pixels: at 4 pixels per unit the
  // picture is 960 by 640. The namespace is needed for the text to load as an image. The laser
  // test puts its styles behind the first closing bracket, so the root tag must stay first and
  // hold no other one.
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${DESIGN_WIDTH * pixelsPerUnit}" height="${DESIGN_HEIGHT * pixelsPerUnit}" viewBox="0 0 ${DESIGN_WIDTH} ${DESIGN_HEIGHT}">${cells.join('')}</svg>`;
}
