/**
 * Writes the log lines for the printer's reports: which handler ran, which way it took and how a
 * status came about. The functions only format and pass text to the logInfo they are given, and
 * keep no state.
 */
type Logging = { logInfo(...values: unknown[]): void };

export function logPushHandler(ext: Logging, handler: string, data: unknown): void {
  ext.logInfo('deviceMqtt handler', handler, data);
}

/** Logs which way a handler has taken. */
export function logPushBranch(ext: Logging, handler: string, detail: object): void {
  ext.logInfo('deviceMqtt handler', 'debug', handler, detail);
}

function textOf(value: unknown): string {
  if (value === null || typeof value !== 'object') return String(value);
  try {
    // Throws for a cyclic object, for example; the catch turns that into text, so tracing doesn't
    // break the handler.
    return JSON.stringify(value);
  } catch (error) {
    return `unserializable:${(error as Error).message}`;
  }
}

/** Logs how the status that pages show came about. */
export function traceStatus(
  ext: Logging,
  source: string,
  step: string,
  fields: Record<string, unknown> = {},
): void {
  // Only undefined is dropped: { a: 0, b: undefined, c: null } gives " a=0 c=null".
  const known = Object.entries(fields).filter(([, value]) => value !== undefined);
  const pairs = known.map(([name, value]) => ` ${name}=${textOf(value)}`).join('');
  ext.logInfo(`[PV220_STATUS_TRACE] source=${source} step=${step}${pairs}`);
}

export function traceDeviceState(ext: Logging, text: string): void {
  ext.logInfo(`[PV220_STATUS_TRACE] deviceMqtt handler deviceStateHandler ${text}`);
}
