// The parts that every program of the machines has. Codes that no comment explains are the firmware's.

export interface Note {
  date: string;
  version: string;
  algorithmVersion?: string;
  /** The side of the work area, in mm. */
  side: number;
  /** More about the axes. */
  axes?: object;
  /** Further facts, each a line of its own. */
  facts?: object[];
  timeConfig?: object;
}

export const timeConfig = { vectorAccel: 3000, bitmapAccel: 3000, thresholdAngle: 1 };

export function note({
  date,
  version,
  algorithmVersion,
  side,
  axes,
  facts = [],
  timeConfig,
}: Note): string[] {
  return [
    `# date=${date}`,
    `# version=${version}`,
    ...(algorithmVersion === undefined ? [] : [`# algorithmVersion=${algorithmVersion}`]),
    `# gc=${JSON.stringify({ size: { w: side, h: side } })}`,
    '# gc={"offset":{"x":0,"y":0}}',
    // Written as text, as JSON.stringify never writes 0.0000.
    '# gc={"start":{"x":0,"y":0.0000}}',
    ...[{ keys: ['x', 'y'], rm: 1, ...axes }, ...facts].map((fact) => `# gc=${JSON.stringify(fact)}`),
    `# timeConfig=${timeConfig ? JSON.stringify(timeConfig) : ''}`,
    'G90',
    'G0 F3000',
  ];
}

const toAccessory = (part: number, command: string) => `G198 P${part} "${command}"`;

/** The commands for fan and purifier. These machines also pass commands on to their accessories. */
export const accessoryLines = {
  fan: ['M9064 B3', toAccessory(78, 'M9064 B3')],
  purifier: ['M9039 C2', toAccessory(76, 'M9039 V50')],
  filter: [toAccessory(76, 'M9043 H1 I1 J1 K194 L1 M1')],
};

const HEAD = ['G0 F180000', 'M4 S0', 'G1 F180000', 'G0 X0 Y0'];

/** Sets the speeds and goes to the origin; some programs do only the first lines of it. */
export const head = (tag: string, lines = HEAD.length): string[] => [
  `# ${tag} HEAD`,
  ...HEAD.slice(0, lines),
];

export const homeLines = HEAD;

export const tail = (tag: string, before: string[] = [], turnsTable = true): string[] => [
  '# END',
  `# ${tag} TAIL`,
  ...before,
  'G90',
  'G0 S0',
  'G0 F180000',
  'G1 F180000',
  ...(turnsTable ? ['M536 U0'] : []),
  'M6 P1',
];

export const blockHead = (tag: string, kind: 'BITMAP' | 'VECTOR') => [
  `# ${tag} ${kind} HEAD`,
  '# motion_start',
];
export const blockTail = (tag: string, kind: 'BITMAP' | 'VECTOR') => [
  `# ${tag} ${kind} TAIL`,
  '# motion_end',
];
export const blockConfig = (config: object) => `# blockConfig=${JSON.stringify(config)}`;

/** The second light is the infrared or the UV one. */
export const lightLine = { blue: 'G21', second: 'G22' };

/** The settings of an engraved picture. The order of the fields matters. */
export const bitmapConfig = (powerFactor: number, density: number | string, power: number) => ({
  powerFactor,
  overDist: 0,
  accel: 5000,
  density,
  power: [0, power],
  bitmapMode: 'grayscale',
  crossDot: false,
  startX: 0,
  isVector: false,
});

/** Moves of the Z axis have to stand between these commands. */
export const moveZ = (...lines: string[]) => ['G102', ...lines, 'G103'];

export const program = (...parts: string[][]) => `${parts.flat().join('\n')}\n`;
