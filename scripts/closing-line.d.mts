/**
 * Gives TypeScript callers the types of the plain JavaScript function.
 */
export function closingLine(total: { passed: number; failed: number; skipped: number }): string;
