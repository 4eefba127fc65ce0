import type { Size } from '../../geometry/types';
import type { DisplayPatch } from '../../vocab/display-json';
import type { Display } from '../display';

/** What an operation may use of its component. All displays are in the component's coordinates. */
export interface OperationContext {
  /** The component's size without its scale, if its record has one. */
  readonly size?: Size;
  /** Makes displays with new ids. */
  build(records: DisplayPatch[]): Display[];
  /** Runs another operation of the table. */
  run(key: string, input: Display[], params: Record<string, unknown>): Display[];
}

type Given = Record<string, unknown>;

export interface Operation<P extends object> {
  /** The default values of the parameters. */
  defaults: P;
  run(input: Display[], params: P & Given, context: OperationContext): Display[];
}

/** The default of a number that must be given. */
export const REQUIRED: number = Number.NaN;

/** Defines an operation. Its parameters have the types of their defaults. */
export function operation<P extends object>(defaults: P, run: Operation<P>['run']): Operation<P> {
  return { defaults, run };
}

/** Converts the texts that placeholders have left to numbers and switches. Fails with the name of a missing parameter. */
export function readParams<P extends object>(given: Given, defaults: P): P & Given {
  const read = Object.entries(defaults).map(([name, value]) => [name, readParam(name, given[name], value)]);
  return { ...given, ...Object.fromEntries(read) };
}

function readParam(name: string, value: unknown, fallback: unknown): unknown {
  const isText = typeof fallback === 'string';
  if (value === undefined || value === null || (value === '' && !isText)) {
    if (Number.isNaN(fallback)) throw new Error(`The parameter "${name}" is missing`);
    return fallback;
  }
  if (isText) return String(value);
  if (typeof fallback === 'boolean') return value !== 'false' && !!value;
  if (typeof fallback !== 'number') return value;
  const number = Number(value);
  if (!Number.isFinite(number)) throw new Error(`The parameter "${name}" is no number: ${value}`);
  return number;
}
