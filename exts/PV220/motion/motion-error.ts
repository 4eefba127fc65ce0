export type Axis = 'x' | 'y' | 'z';

export type MotionFault = 'NO_AXIS_PROVIDED' | 'MOVE_RESULT_FAILED' | 'MOVE_NO_RESULT';

/** A move that has failed, or whose outcome isn't known. */
export class MotionError extends Error {
  override readonly name = 'MotionError';

  constructor(
    readonly code: MotionFault,
    /** Null when the failure isn't about a single axis. */
    readonly axis: Axis | null,
    message: string,
  ) {
    super(message);
  }
}

export type ScanFault =
  | 'SCAN_TIMEOUT'
  | 'SCAN_FAILED'
  | 'SCAN_NO_DETECT'
  | 'SCAN_LIGHT_PATH_POLLUTION'
  | 'SCAN_OBSTRUCTION_OR_OVERFLOW'
  | 'SCAN_Z_BELOW_MINIMUM'
  | 'NO_LIFT_HEIGHT_DATA';

/** A height that couldn't be measured, or isn't known. */
export class ScanError extends Error {
  override readonly name = 'ScanError';

  constructor(
    readonly code: ScanFault,
    message: string,
    /** For the text that the user sees. */
    readonly args?: Record<string, unknown>,
  ) {
    super(message);
  }
}

const told: readonly string[] = ['message', 'msg', 'error'];

/** Describes any failure in one line. */
export function formatErrorDetail(value: unknown): string {
  if (value instanceof Error) return value.message;
  if (typeof value !== 'object' || value === null) return String(value);
  const record = value as Record<string, unknown>;
  const isPresent = (name: string) => record[name] !== undefined && record[name] !== null;
  const text = told.find((name) => typeof record[name] === 'string' && record[name]);
  const names = [...['code', 'status'].filter(isPresent), ...(text ? [text] : [])];
  if (names.length) return names.map((name) => `${name}=${record[name]}`).join(', ');
  try {
    return JSON.stringify(value);
  } catch {
    return String(value);
  }
}
