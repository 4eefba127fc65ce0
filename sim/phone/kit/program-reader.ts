/** Where the axes stand, in mm. */
export type Position = Readonly<Record<'X' | 'Y' | 'Z' | 'U', number>>;

export interface Move {
  from: Position;
  to: Position;
  /** From 0, off, to 1000. */
  power: number;
  /** mm/min */
  feed: number;
  /** The second laser is the red or the UV one. */
  light: 'blue' | 'second';
}

const AXES = ['X', 'Y', 'Z', 'U'] as const;
const NO_MOVES: readonly Move[] = [];

type Words = Partial<Record<string, number>>;

/** Follows a program line by line, as a machine does. */
export class ProgramReader {
  private position: Position = { X: 0, Y: 0, Z: 0, U: 0 };
  /** The speeds of jumps and of working moves. */
  private readonly feeds = [0, 0];
  private power = 0;
  private light: Move['light'] = 'blue';
  private isRelative = false;

  /** A block of commands that the machine repeats by itself. */
  private block: { passes: number; commands: string[] } | undefined;

  /** `height` is where the head stands when the program begins. */
  constructor(height = 0) {
    this.position = { ...this.position, Z: height };
  }

  /** Answers the moves that the line makes. The line that ends a block makes the moves of all its further passes. */
  read(line: string): readonly Move[] {
    const command = line.replace(/#.*/, '').trim();
    if (!command.startsWith('G')) return NO_MOVES;
    const code = Number.parseInt(command.slice(1), 10);
    if (code === 105) return this.repeatBlock();
    if (code === 104) {
      this.block = { passes: wordsOf(command).P ?? 1, commands: [] };
      return NO_MOVES;
    }
    this.block?.commands.push(command);
    const move = this.run(code, command);
    return move ? [move] : NO_MOVES;
  }

  private repeatBlock(): readonly Move[] {
    const { passes = 1, commands = [] } = this.block ?? {};
    this.block = undefined;
    const further = Array.from({ length: passes - 1 }, () =>
      commands.flatMap((command) => this.read(command)),
    );
    return further.flat();
  }

  private run(code: number, command: string): Move | undefined {
    switch (code) {
      case 0:
        return this.move(wordsOf(command), 0);
      case 1: {
        const words = wordsOf(command);
        this.power = words.S ?? this.power;
        return this.move(words, 1);
      }
      case 21:
        this.light = 'blue';
        break;
      case 22:
        this.light = 'second';
        break;
      case 90:
        this.isRelative = false;
        break;
      case 91:
        this.isRelative = true;
    }
    return undefined;
  }

  private move(words: Words, kind: 0 | 1): Move | undefined {
    this.feeds[kind] = words.F ?? this.feeds[kind]!;
    if (!AXES.some((axis) => axis in words)) return undefined;
    const from = this.position;
    const at = (axis: keyof Position) =>
      this.isRelative ? from[axis] + (words[axis] ?? 0) : (words[axis] ?? from[axis]);
    const to = { X: at('X'), Y: at('Y'), Z: at('Z'), U: at('U') };
    this.position = to;
    return { from, to, power: kind ? this.power : 0, feed: this.feeds[kind]!, light: this.light };
  }
}

/** The values of a command by their letters. */
function wordsOf(command: string): Words {
  const words: Words = {};
  for (const [, letter, value] of command.matchAll(/([A-Z])\s*(-?[\d.]+)/g)) words[letter!] = Number(value);
  return words;
}

export function* readMoves(program: string, height?: number): Generator<Move> {
  const reader = new ProgramReader(height);
  for (const line of program.split('\n')) yield* reader.read(line);
}

export function secondsOf({ from, to, feed }: Move): number {
  if (!feed) return 0;
  const length = Math.hypot(...AXES.map((axis) => to[axis] - from[axis]));
  return (length / feed) * 60;
}
