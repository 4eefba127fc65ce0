import type { ProcessMode } from '@/ext-framework/contract/processing';

/** The laser heads by the codes that the machine tells. 0 stands for an empty slot. */
export const LaserHeadCode = {
  Active_Laser_Blue_Power_5: 1,
  Active_Laser_Blue_Power_10: 2,
  Active_Laser_Blue_Power_20: 3,
  Active_Orvel_Laser_Blue_Power_5: 11,
  Active_Orvel_Laser_Blue_Power_10: 12,
  Active_Orvel_Laser_Blue_Power_20: 13,
  Active_Orvel_define_Laser_Power_5: 14,
  Active_Orvel_define_Laser_Power_10: 15,
  Active_Orvel_define_Laser_Power_20: 16,
} as const;

const codes: readonly number[] = Object.values(LaserHeadCode);

export const isLaserHeadCode = (code: unknown): boolean => codes.includes(code as number);

/** The keys under which the serial numbers are read and stored. */
export const HeadSnType = {
  LASER: 'drivingLaserSN',
  LASER_5W: 'drivingLaser5WSN',
  LASER_10W: 'drivingLaser10WSN',
  LASER_20W: 'drivingLaser20WSN',
} as const;

export const OFFSET_TYPE = { zControl: 'Zcontrol', drivingLaser: 'drivingLaser' } as const;

export interface OffsetQuery {
  action: 'get';
  offset: string;
  type: string;
}

const ask = (type: string, ...offsets: string[]): OffsetQuery[] =>
  offsets.map((offset) => ({ action: 'get', offset, type }));

/** Asks the machine for the calibrations that it stores. */
export const CalibOffsetQuery = {
  redCross: ask(OFFSET_TYPE.zControl, '1', '2'),
  laser: ask(OFFSET_TYPE.drivingLaser, '1', '2'),
  laser_touch: ask(OFFSET_TYPE.drivingLaser, '3'),
};

/** Between the parts of a laser head, in mm. */
export const headOffsets = {
  laser_to_redCross: { x: -29, y: 0 },
  laser_touch_to_redCross: { x: -16.5, y: 0 },
  laser_to_touch: { z: 6.83 },
} as const;

/** The thickest material, in mm. */
export const MAX_THICKNESS = 33;

type Watts = 5 | 10 | 20;

const snTypes = { 5: HeadSnType.LASER_5W, 10: HeadSnType.LASER_10W, 20: HeadSnType.LASER_20W } as const;
const focusDistances = { 5: 1, 10: 2, 20: 3 } as const;

const laserHead = (power: Watts) => ({
  power,
  isActiveHead: true,
  canMeasure: true,
  isLaserHead: true,
  calib: CalibOffsetQuery.laser,
  /** The distance from the red cross to the probe. */
  touchOffset: headOffsets.laser_touch_to_redCross,
  name: 'device.fennowmini.active_laser_head',
  nameExtra: `${power}w`,
  /** How much higher the probe stands than the laser's focus, in mm. */
  measureOffset: headOffsets.laser_to_touch.z,
  measureMax: MAX_THICKNESS,
  snType: snTypes[power],
  calibType: 'LASER',
  focusDistance: focusDistances[power],
  supportMode: ['LASER_PLANE'] as ProcessMode[],
});
export type LaserHead = ReturnType<typeof laserHead>;

const POWERS: readonly Watts[] = [5, 10, 20];

/** Every maker's heads come in the same three powers, in the order of the codes. */
export const laserHeadTable: Readonly<Partial<Record<number, LaserHead>>> = Object.fromEntries(
  codes.map((code, at) => [code, laserHead(POWERS[at % POWERS.length]!)]),
);

/** Only these have parameters of their own, so a 5 W head takes no job. */
export const headWattageByCode: Readonly<Partial<Record<number, number>>> = Object.fromEntries(
  Object.entries(laserHeadTable).flatMap(([code, head]) => (head!.power === 5 ? [] : [[code, head!.power]])),
);

export const laserPowerOfHead = (code: number): number | undefined => headWattageByCode[code];

/** The kinds of programs, as the machine names them. */
export const PrintToolType = { Frame: 'Frame', Laser: 'Laser' } as const;

interface ProcessHead {
  in: string;
  out: string;
  previewPath?: string;
  funcName: string;
  processType: string;
  isActive: boolean;
  isLaser: boolean;
  headName: string;
  priority: number;
  canMeasure: boolean;
  /** Codes of the heads that can do it. */
  checkHead: readonly number[];
  tips: Partial<Record<ProcessMode, string>>;
  picture: string;
  toolType?: string;
  notCombine?: boolean;
}

/** What a part of a job is made with, by its `processHead`. */
export const processHeadTable: Readonly<Partial<Record<string, ProcessHead>>> = {
  LASER: {
    in: 'laser_manifest.json',
    out: 'laser_gcode.txt',
    previewPath: 'laser_gcode.txt',
    funcName: 'genGCodeSync',
    processType: PrintToolType.Laser,
    isActive: true,
    isLaser: true,
    headName: 'device.fennowmini.active_laser_head',
    priority: 8,
    canMeasure: true,
    checkHead: codes,
    tips: { LASER_PLANE: 'device.fennowmini.laser_safety_tip' },
    picture: 'activeLaser',
  },
};
