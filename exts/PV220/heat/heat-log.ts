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

/** What happens to the heat of a printer's heads, and why it is taken as it is. */
export class HeatLog {
  private readonly last = new Map<string, string>();

  constructor(private readonly ext: Pick<UvPrinter, 'logInfo'>) {}

  readonly write = (event: string, details?: unknown): void => {
    this.ext.logInfo(TAG, event, ...(details === undefined ? [] : [textOf(details)]));
  };

  /** Decisions are made anew with each report. */
  onChange(event: string, details: object): void {
    const text = String(textOf(details));
    if (this.last.get(event) === text) return;
    this.last.set(event, text);
    this.write(event, details);
  }
}
