import { blockConfig } from './program-parts';

/* The native kit makes a program from these files. With it the blue light traces its cross while the camera looks through
   the laser's lenses. */

const text = (...lines: string[]) => `${lines.join('\n')}\n`;

const element = {
  planningMode: 'Default',
  type: 'Vector',
  x: 108.00000000000001,
  y: 95.00000000000003,
  power: 474,
  speed: 960_000,
  layer_id: 1,
  priority_id: 1,
  repeat: 1,
  filename: 'border.svg',
  overDist: 0,
  processingLightSource: 'blue',
  tab_type: 'None',
  processDirection: { direct: 'leftToRight', angle: 0 },
};

const elementHead = (powerFactor: number) => {
  const config = blockConfig({ powerFactor, isVector: true, crossDot: false });
  return text('', '# LR390-4 VECTOR HEAD', '# motion_start', '', 'G21', 'G90', '', '', '', config, config);
};

const axis = (originalKey: string, targetKey: string) => ({ originalKey, targetKey, factor: 1, offset: 0 });

const params = {
  processMode: 'LASER_PLANE',
  start: { x: 0, y: 0, z: 0 },
  size: { w: 200, h: 200 },
  offset: { x: 0, y: 0 },
  rotate: false,
  accel: 5000,
  maxPower: 1000,
  overScan: false,
  version: 'unknow',
  delta: 0.1,
  neg_sign: 0,
  swap_xy: 0,
  enableRelative: false,
  surfacePath: 'surface.txt',
  cylJsonPath: 'cyl_json.txt',
  imageComposite: 'smart',
  imageCompositeCoefficient: 3,
  imagePlanning: 'default',
  dreedyTsp: false,
  scanDirection: 'topToBottom',
  rollerMultipleObject: { LASER_CYLINDER: 0.59917, CONVEYOR_EXTENSION: 0.74592 },
  speed: { CONVEYOR_EXTENSION: 9600 },
  processDirection: { direct: 'leftToRight' },
  enableAvoidSmoke: false,
  transform: [axis('P1', 'X'), axis('P2', 'Y')],
  subdivide: 0.1,
};

const processingData = {
  material: 0,
  lightSourceMode: 'blue',
  thickness: 0.3,
  isProcessByLayer: false,
  pathPlanning: 'auto',
  fillPlanning: 'separate',
  dreedyTsp: false,
  avoidSmokeModal: false,
  scanDirection: 'topToBottom',
  enableOddEvenKerf: true,
  vyxUsed: [],
  mode: 'LASER_PLANE',
  isDangerousMaterial: false,
  isFlammability: false,
};

interface PassThroughJob {
  /** The path of the machine's correction for the blue light. */
  correctionFile: string;
  /** The power of the light in thousandths, if it differs from that in the program. `speed` differs then, too. */
  power?: number;
}

/** For frames, in mm/s. The speed in the program itself is that of a job. */
const FRAMING_SPEED = 24_000;

export function passThroughManifest({ correctionFile, power }: PassThroughJob): object {
  const powerFactor = Number(((power ?? element.power) / 1000).toFixed(3));
  return {
    head: text('', '# LR390-4 HEAD', 'G0 F180000', 'M4 S0', 'G1 F180000', 'M114 S1', 'M599 S1'),
    tail: text(
      ...[
        '# END',
        '# LR390-4 TAIL',
        'M599 S0',
        'G90',
        'G0 S0',
        'G0 F180000',
        'G1 F180000',
        'M536 U0',
        'M6 P1',
      ],
    ),
    params,
    material_h: 0,
    z_origin: 0,
    fl_calib_big_blue_LR390: correctionFile,
    elements: [
      {
        ...element,
        ...(power !== undefined && { power, speed: FRAMING_SPEED }),
        head: elementHead(powerFactor),
        tail: text('', '# LR390-4 VECTOR TAIL', '# motion_end'),
      },
    ],
    processingData,
  };
}

const SIDE = 5.4017642238258645;

/** A cross. Its middle lies 0.3 mm before the mark that the blue light burns, on both axes. */
const plus = [
  [110.846, 94.9],
  [110.846, 97.5559],
  [113.502, 97.5559],
  [113.502, 97.8459],
  [110.846, 97.8459],
  [110.846, 100.502],
  [110.556, 100.502],
  [110.556, 97.8459],
  [107.9, 97.8459],
  [107.9, 97.5559],
  [110.556, 97.5559],
  [110.556, 94.9],
  [110.846, 94.9],
  [110.846, 94.9],
];

const pathData = `M ${plus.map((point) => point.map((value) => value.toFixed(5)).join(',')).join(' L ')}`;

export const passThroughOutline = `<svg xmlns="http://www.w3.org/2000/svg" id="fill-svg" viewBox="${element.x} ${element.y} ${SIDE} ${SIDE}" width="${SIDE}" height="${SIDE}"><path d="${pathData}" fill="none" stroke="#000" stroke-width="0.2"/></svg>`;
