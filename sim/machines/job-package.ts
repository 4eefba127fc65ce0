import { unzipSync } from 'fflate';
import { MachineRefusal } from './request';

/** The program of a machine's job. */
export interface Program {
  /** Its moves, as G-code. */
  motion: string;
  /** The outline that the machine traces when its own frame button is pressed. */
  frame?: string;
  /** What the app says about the job; frames come without. */
  description?: { mode?: string; light?: string; time?: string };
}

const BLOCK = 512;

function readTar(tar: Buffer): Map<string, string> {
  const members = new Map<string, string>();
  const text = (start: number, length: number) => tar.toString('utf8', start, start + length).split('\0')[0]!;
  for (let at = 0; tar[at]; ) {
    const size = Number.parseInt(text(at + 124, 12), 8);
    const start = at + BLOCK;
    if (!(size >= 0) || start + size > tar.length)
      throw new MachineRefusal(422, 'the job package is damaged');
    members.set(text(at, 100), tar.toString('utf8', start, start + size));
    at = start + Math.ceil(size / BLOCK) * BLOCK;
  }
  return members;
}

/** A job package is a tar archive of the program, its frame, a description and a preview. */
export function readPackage(content: Buffer): Program {
  const members = readTar(content);
  const motion = members.get('motion.gcode');
  if (motion === undefined) throw new MachineRefusal(422, 'the job package holds no program');
  return {
    motion,
    frame: members.get('border.gcode'),
    description: JSON.parse(members.get('description.json') ?? '{}'),
  };
}

/** An archive of tasks lists its programs in "describe.json"; they run one after the other. */
export function readTaskArchive(content: Buffer): Program {
  const members = unzipSync(content);
  const text = (name: string) => {
    const member = Object.keys(members).find((path) => path.split('/').at(-1) === name);
    if (member === undefined) throw new MachineRefusal(422, `the task archive lacks ${name}`);
    return Buffer.from(members[member]!).toString('utf8');
  };
  const { task_list: tasks, ...entries } = JSON.parse(text('describe.json'));
  return { motion: tasks.map((task: string) => text(entries[task].file_name)).join('') };
}

export const isTaskArchive = (content: Buffer) => content.subarray(0, 2).toString() === 'PK';
