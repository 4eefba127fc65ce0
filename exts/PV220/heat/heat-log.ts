import type { UvPrinter } from '../uv-printer';

const TAG = '[PV220HeadTemp]';

const textOf = (value: unknown): unknown => {
  if (typeof value !== 'object' || value === null || value instanceof Error) return value;
  try {
    return JSON.stringify(value);
  } catch {
    return String(value);
  }
};

/** Logs what happens to the heat of the heads, and what the app makes of it. */
export class HeatLog {
  private readonly last = new Map<string, string>();

  constructor(private readonly ext: Pick<UvPrinter, 'logInfo'>) {}

  readonly write = (event: string, details?: unknown): void => {
    this.ext.logInfo(TAG, event, ...(details === undefined ? [] : [textOf(details)]));
  };

  /** Decisions are repeated with each report, so only changes are logged. */
  onChange(event: string, details: object): void {
    const text = String(textOf(details));
    if (this.last.get(event) === text) return;
    this.last.set(event, text);
    this.write(event, details);
  }
}
