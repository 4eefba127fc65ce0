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
  /** How often the machine runs the block that the move is in. */
  passes: number;
}

const AXES = ['X', 'Y', 'Z', 'U'] as const;

/** Follows a program line by line, as a machine does. */
export class ProgramReader {
  private position: Position = { X: 0, Y: 0, Z: 0, U: 0 };
  /** Of jumps and of working moves. */
  private readonly feeds = [0, 0];
  private power = 0;
  private light: Move['light'] = 'blue';
  private isRelative = false;
  private passes = 1;

  /** The move that the line makes, if any. */
  read(line: string): Move | undefined {
    const [command, ...values] = line.replace(/#.*/, '').matchAll(/([A-Z])\s*(-?[\d.]+)/g);
    if (command?.[1] !== 'G') return undefined;
    const words: Partial<Record<string, number>> = {};
    for (const [, letter, value] of values) words[letter!] = Number(value);
    switch (Number(command[2])) {
      case 0:
        return this.move(words, 0);
      case 1:
        this.power = words.S ?? this.power;
        return this.move(words, 1);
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
        break;
      case 104:
        this.passes = words.P ?? 1;
        break;
      case 105:
        this.passes = 1;
    }
    return undefined;
  }

  private move(words: Partial<Record<string, number>>, kind: 0 | 1): Move | undefined {
    this.feeds[kind] = words.F ?? this.feeds[kind]!;
    if (!AXES.some((axis) => axis in words)) return undefined;
    const from = this.position;
    const at = (axis: keyof Position) =>
      this.isRelative ? from[axis] + (words[axis] ?? 0) : (words[axis] ?? from[axis]);
    const to = { X: at('X'), Y: at('Y'), Z: at('Z'), U: at('U') };
    this.position = to;
    const { light, passes } = this;
    return { from, to, power: kind ? this.power : 0, feed: this.feeds[kind]!, light, passes };
  }
}

export function* readMoves(program: string): Generator<Move> {
  const reader = new ProgramReader();
  for (const line of program.split('\n')) {
    const move = reader.read(line);
    if (move) yield move;
  }
}

export function secondsOf({ from, to, feed, passes }: Move): number {
  if (!feed) return 0;
  const length = Math.hypot(...AXES.map((axis) => to[axis] - from[axis]));
  return (length / feed) * 60 * passes;
}
