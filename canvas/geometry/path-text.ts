import { log } from './log';
import type { PathCommand } from './path-command';
import type { Point } from './types';

/** The separators in a path text. The defaults write M0,0L1,1C1,2 3,4 5,6Z. */
export interface PathTextOptions {
  cmdSeparator?: string;
  /** After a move, if that differs from other commands. */
  moveSeparator?: string;
  /** Before a close, if that differs from other commands. */
  closeSeparator?: string;
  /** Between a letter and its first number. */
  letterSeparator?: string;
  /** Between the two numbers of a point. */
  numberSeparator?: string;
}

/** Writes M 0 0 L 1 1 Z. */
export const SPACED_PATH_TEXT: PathTextOptions = {
  cmdSeparator: ' ',
  letterSeparator: ' ',
  numberSeparator: ' ',
};

/** Writes M0 0 L1 1L2 2 Z. */
export const POLYGON_PATH_TEXT: PathTextOptions = {
  moveSeparator: ' ',
  closeSeparator: ' ',
  numberSeparator: ' ',
};

const ARC_GROUPS = [2, 3, 2];

export class PathStringifier {
  private text = '';
  private last: PathCommand['type'] | undefined;
  private readonly separators: Required<PathTextOptions>;

  constructor({
    cmdSeparator = '',
    moveSeparator = cmdSeparator,
    closeSeparator = cmdSeparator,
    letterSeparator = '',
    numberSeparator = ',',
  }: PathTextOptions = {}) {
    this.separators = { cmdSeparator, moveSeparator, closeSeparator, letterSeparator, numberSeparator };
  }

  append(command: PathCommand): this {
    if (this.last) this.text += this.separatorBefore(command.type);
    this.text += this.stringifyCommand(command);
    this.last = command.type;
    return this;
  }

  appendBatch(commands: Iterable<PathCommand>): this {
    for (const command of commands) this.append(command);
    return this;
  }

  toString(): string {
    return this.text;
  }

  stringifyCommand({ type, values }: PathCommand): string {
    if (!'MLQCAZ'.includes(type)) {
      log.error('Invalid Command', type, values);
      return '';
    }
    if (values.length === 0) return type;
    const { letterSeparator, numberSeparator } = this.separators;
    let text = type + letterSeparator;
    for (let at = 0, group = 0; at < values.length; group++) {
      const end = at + (type === 'A' ? (ARC_GROUPS[group] ?? values.length) : 2);
      if (at > 0) text += ' ';
      text += values.slice(at, end).join(numberSeparator);
      at = end;
    }
    return text;
  }

  private separatorBefore(type: PathCommand['type']): string {
    if (this.last === 'M') return this.separators.moveSeparator;
    return type === 'Z' ? this.separators.closeSeparator : this.separators.cmdSeparator;
  }
}

export function writePath(commands: Iterable<PathCommand>, options?: PathTextOptions): string {
  return new PathStringifier(options).appendBatch(commands).toString();
}

/** The commands of a polyline, which is closed by default. */
export function polygonCommands(points: Point[], { close = true } = {}): PathCommand[] {
  const commands = points.map(
    ({ x, y }, index): PathCommand => ({ type: index === 0 ? 'M' : 'L', values: [x, y] }),
  );
  return close ? [...commands, { type: 'Z', values: [] }] : commands;
}
