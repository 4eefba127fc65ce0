const SECRET_FIELD = /token|passw|pwd|psk|secret|cookie|authorization|(user|sign|access|app)_?key/i;

/** The value as text for a log line, with credentials masked. */
export function maskedJson(value: unknown): string {
  try {
    return (
      JSON.stringify(value, (field, item) => (SECRET_FIELD.test(field) && item ? '***' : item)) ??
      String(value)
    );
  } catch {
    return String(value);
  }
}
