import { unzipSync } from 'fflate';
import { MachineRefusal } from '../request';
import { workpieceOf } from '../workpiece';
import type { Colour, Marks } from './bed-picture';

const BURNT: Colour = [59, 35, 20];
/** Each ink's part of the program begins with its colour. */
const INK = /^# ink=#(\w{2})(\w{2})(\w{2})$/m;

/** The archive of an inkjet job holds one program. */
export function readPrintProgram(archive: Buffer): string {
  const [program] = Object.values(unzipSync(archive));
  if (!program) throw new MachineRefusal(422, 'the archive holds no program');
  return Buffer.from(program).toString('utf8');
}

/** What a program leaves on the material up to a share of it: burnt lines, or lines in its inks. */
export function marksOf(program: string, progress: number): Marks[] {
  const parts = program.split(/^(?=# ink=)/m);
  return parts.map((part, index) => {
    const ink = INK.exec(part);
    const colour = ink ? (ink.slice(1).map((hex) => Number.parseInt(hex, 16)) as unknown as Colour) : BURNT;
    const own = progress * parts.length - index;
    return { colour, lines: workpieceOf(part).burns.filter(([, , , , , until]) => until <= own) };
  });
}
