interface JsonOptions {
  /** The result for null, and for what can't be parsed. */
  defaultValue?: unknown;
  allowNull?: boolean;
}

/** Parses without throwing. */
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
