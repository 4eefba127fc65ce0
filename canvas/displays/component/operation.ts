import type { Size } from '../../geometry/types';
import type { DisplayPatch } from '../../vocab/display-json';
import type { Display } from '../display';

/** What an operation may ask of its component. All displays lie in the component's frame. */
export interface OperationContext {
  /** The component without its scale, when its record says so. */
  readonly size?: Size;
  /** New displays, with ids of their own. */
  build(records: DisplayPatch[]): Display[];
  /** Another operation of the table. */
  run(key: string, input: Display[], params: Record<string, unknown>): Display[];
}

type Given = Record<string, unknown>;

export interface Operation<P extends object> {
  /** The parameters, and what they are when a step leaves them out. */
  defaults: P;
  run(input: Display[], params: P & Given, context: OperationContext): Display[];
}

/** A number that a step can't do without. */
export const REQUIRED: number = Number.NaN;

/** A row of the table; its parameters have the types of their defaults. */
export function operation<P extends object>(defaults: P, run: Operation<P>['run']): Operation<P> {
  return { defaults, run };
}

/** Placeholders leave texts, where numbers and switches are meant. Says which parameter is missing. */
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
