/** What reports may tell beside settings, in the words of the firmware. */
export interface ReportFields {
  mode?: unknown;
  level?: unknown;
  /** Height of the laser head. */
  z?: unknown;
  globalOffsetZ?: unknown;
  front?: unknown;
  back?: unknown;
  ssid?: string;
  ip?: string;
  cola?: unknown;
}

/** Nothing for what is no number; 0 is one. */
export const numberOf = (value: unknown): number | undefined =>
  value != null && value !== '' && Number.isFinite(Number(value)) ? Number(value) : undefined;

export const fieldsOf = (info: unknown) => (info ?? {}) as ReportFields;
