interface JsonOptions {
  /** Stands in for what cannot be parsed, and for null. */
  defaultValue?: unknown;
  allowNull?: boolean;
}

/** Parses without failing. */
export function safeJsonParse(
  value: unknown,
  { defaultValue, allowNull }: JsonOptions = { defaultValue: null },
): unknown {
  try {
    const parsed = JSON.parse(String(value));
    return parsed === null && !allowNull ? (defaultValue ?? null) : parsed;
  } catch {
    return defaultValue;
  }
}
