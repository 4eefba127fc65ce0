/*
 * Builds the list of machines for the random walks by joining each laser line of the simulator
 * with its native calls and with the acts a user can perform on it. Both are looked up by the
 * line's name, and lines without an entry get those of the general laser. A walk can thus use the
 * same names for acts on machines whose extensions have quite different methods.
 */
import type { Cm420Ext } from '@/exts/CM420/device/cm420-ext';
import type { FennowMaxExt } from '@/exts/FennowMax/device/fennow-max-ext';
import type { Lr310Ext } from '@/exts/LR310/device/lr310-ext';
import type { SabloMaxExt } from '@/exts/laser/device/sablo-max-ext';
import { type LaserLine, laserLines } from '@/sim/machines/laser-lines';
import { machinesUnderTest } from '../moments/machines';
import type { NativeCalls } from '../moments/native-calls';

/** What the user can do with the machine besides jobs. */
export const deedNames = ['move', 'measure', 'home', 'stop head', 'photo', 'marks', 'end marks'] as const;
export type Deed = (typeof deedNames)[number];
/**
 * The parameter is never so that functions for different extension classes fit into one table. A
 * caller must therefore cast and make sure that the extension belongs to the machine.
 */
export type Deeds = Readonly<Partial<Record<Deed, (ext: never) => unknown>>>;

export interface WalkedMachine extends LaserLine {
  calls: NativeCalls;
  deeds: Deeds;
  /** The stage that the machine reports for a frame, if it has none for frames. */
  frameStage?: string;
  /** The machine confirms a program before it begins it. */
  takesUpLate?: boolean;
}

const { new: laser, gavro, sablo, fennow } = machinesUnderTest;
/**
 * Keys must equal the names of the laser lines: a misspelt one would raise no error, but quietly
 * give that machine the calls of the general laser.
 */
const underTest = { Gavro: gavro, 'Fennow Max': fennow, Sablo: sablo, 'Sablo Mini': sablo };

const laserDeeds: Deeds = {
  move: ({ control }: SabloMaxExt) => control.handFocus(5, false),
  measure: (ext: SabloMaxExt) => ext.autoFocus(),
  home: (ext: SabloMaxExt) => ext.reset(),
  'stop head': ({ control }: SabloMaxExt) => control.endFocus(),
  photo: (ext: SabloMaxExt) => ext.setBackGroundImg(),
  marks: ({ redBlueCalibration }: SabloMaxExt) => redBlueCalibration.startEngraving(),
  'end marks': ({ redBlueCalibration }: SabloMaxExt) => redBlueCalibration.clearCalibration(),
};
const sabloDeeds: Deeds = {
  move: ({ focus }: Lr310Ext) => focus.focusToThickness(5),
  home: ({ focus }: Lr310Ext) => focus.initOrigin(),
};
/**
 * An entry replaces the general acts as a whole. Fennow Max, for example, offers only move and
 * measure, and does not inherit home or photo.
 */
const deeds: Readonly<Partial<Record<string, Deeds>>> = {
  Gavro: {
    move: (ext: Cm420Ext) => ext.gotoPosition({ x: 50, y: 50, z: 0 }),
    measure: (ext: Cm420Ext) => ext.accurateMeasure({ x: 50, y: 50 }),
    home: (ext: Cm420Ext) => ext.selfRepairZAxis(),
    'stop head': (ext: Cm420Ext) => ext.cancelActiveOperation(),
    photo: (ext: Cm420Ext) => ext.setBackGroundImg(),
  },
  'Fennow Max': {
    move: (ext: FennowMaxExt) => ext.moveGoTo({ x: 50, y: 50 }),
    measure: (ext: FennowMaxExt) => ext.autoFocus(),
  },
  Sablo: sabloDeeds,
  'Sablo Mini': sabloDeeds,
};

export const walkedMachines: readonly WalkedMachine[] = laserLines.map((line) => {
  const { calls, frameStage, takesUpLate } = (underTest[line.name as keyof typeof underTest] ?? laser)!;
  // The spread comes first, so that the fields named after it win over equally named ones of the
  // line.
  return { ...line, calls, frameStage, takesUpLate, deeds: deeds[line.name] ?? laserDeeds };
});
