import { type LaserLine, laserLines } from '@/sim/machines/laser-lines';
import { machinesUnderTest } from '../moments/machines';
import type { NativeCalls } from '../moments/native-calls';

export interface WalkedMachine extends LaserLine {
  calls: NativeCalls;
  /** As what it tells of a frame, where it has no word for one. */
  frameStage?: string;
  /** It answers a program before it takes it up. */
  takesUpLate?: boolean;
}

const { new: laser, gavro, sablo, fennow } = machinesUnderTest;
const underTest = { Gavro: gavro, 'Fennow Max': fennow, Sablo: sablo, 'Sablo Mini': sablo };

export const walkedMachines: readonly WalkedMachine[] = laserLines.map((line) => {
  const { calls, frameStage, takesUpLate } = (underTest[line.name as keyof typeof underTest] ?? laser)!;
  return { ...line, calls, frameStage, takesUpLate };
});
