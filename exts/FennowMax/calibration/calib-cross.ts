import { compileTemplate } from '@/gcode/template';
import { laserHeadTable } from '../heads/head-table';

/** The place of the red cross over the burnt one if nothing is out of place, in mm. */
export const CALIB_ORIGIN = { x: 40, y: 40 } as const;

/** Power in tenths of a percent, speed in mm/min; the keys are the power of the head in watts. */
export const calibLaserPowerTable: Readonly<Partial<Record<number, { power: number; speed: number }>>> = {
  5: { power: 1000, speed: 6000 },
  10: { power: 800, speed: 6000 },
  20: { power: 500, speed: 6000 },
};

export const calibParamsOf = (headCode: number) =>
  calibLaserPowerTable[laserHeadTable[headCode]?.power ?? 10]!;

/** The program of a cross. Its centre lies beside the origin by the distance between the laser and the red cross. */
const lines = `# FENNOW MINI HEAD
G90
G0 F9600
M4 S1000
M17 S1
M19 S1
M18 S0
M15 S1
M204 V0

G0 X11.000 Y20.000
G0 Z\${focalLen}
G1 X11.000 Y60.000S\${power}F\${speed}
G0 X31.000 Y40.000
G1 X-9.000 Y40.000S\${power}F\${speed}

# FENNOW MINI TAIL
G90
G0 S0
M3 S0
G0 Z0
G0 X\${originX} Y\${originY}
G0 F10000
G1 F10000
G4 P0.1
M109 S0
M6
`;

/** The machine wants this program's lines to end as on Windows. */
export const calibCrossTemplate = lines.replaceAll('\n', '\r\n');

const fill = compileTemplate(calibCrossTemplate);

export const calibCrossProgram = (headCode: number, focalLen: number): string =>
  fill({ ...calibParamsOf(headCode), focalLen, originX: CALIB_ORIGIN.x, originY: CALIB_ORIGIN.y });
