import type { Cm420Ext } from '@/exts/CM420/device/cm420-ext';
import type { FennowMaxExt } from '@/exts/FennowMax/device/fennow-max-ext';
import type { Lr310Ext } from '@/exts/LR310/device/lr310-ext';
import type { SabloMaxExt } from '@/exts/laser/device/sablo-max-ext';
import { type LaserLine, laserLines } from '@/sim/machines/laser-lines';
import { machinesUnderTest } from '../moments/machines';
import type { NativeCalls } from '../moments/native-calls';

/** What moves its head. */
type Move = (ext: never) => Promise<unknown>;

export interface WalkedMachine extends LaserLine {
  calls: NativeCalls;
  move: Move;
  /** As what it tells of a frame, where it has no word for one. */
  frameStage?: string;
  /** It answers a program before it takes it up. */
  takesUpLate?: boolean;
}

const { new: laser, gavro, sablo, fennow } = machinesUnderTest;
const underTest = { Gavro: gavro, 'Fennow Max': fennow, Sablo: sablo, 'Sablo Mini': sablo };

const focusLaser: Move = ({ control }: SabloMaxExt) => control.handFocus(5, false);
const focusSablo: Move = ({ focus }: Lr310Ext) => focus.focusToThickness(5);
const moves: Readonly<Partial<Record<string, Move>>> = {
  Gavro: (ext: Cm420Ext) => ext.gotoPosition({ x: 50, y: 50, z: 0 }),
  'Fennow Max': (ext: FennowMaxExt) => ext.moveGoTo({ x: 50, y: 50 }),
  Sablo: focusSablo,
  'Sablo Mini': focusSablo,
};

export const walkedMachines: readonly WalkedMachine[] = laserLines.map((line) => {
  const { calls, frameStage, takesUpLate } = (underTest[line.name as keyof typeof underTest] ?? laser)!;
  return { ...line, calls, frameStage, takesUpLate, move: moves[line.name] ?? focusLaser };
});
