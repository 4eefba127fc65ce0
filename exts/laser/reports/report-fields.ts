/** What reports may contain besides settings, named as in the firmware. */
export interface ReportFields {
  mode?: unknown;
  level?: unknown;
  /** The height of the laser head. */
  z?: unknown;
  globalOffsetZ?: unknown;
  front?: unknown;
  back?: unknown;
  ssid?: string;
  ip?: string;
  cola?: unknown;
}

/** Undefined for a value that is no number. 0 is one. */
export const numberOf = (value: unknown): number | undefined =>
  value != null && value !== '' && Number.isFinite(Number(value)) ? Number(value) : undefined;

export const fieldsOf = (info: unknown) => (info ?? {}) as ReportFields;
