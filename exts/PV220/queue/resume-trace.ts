import { failureRecord } from '@/common/failure-text';

function textOf(detail: unknown): string {
  if (typeof detail === 'string') return detail;
  if (detail instanceof Error) return failureRecord(detail);
  try {
    return JSON.stringify(detail) ?? String(detail);
  } catch {
    return String(detail);
  }
}

/** Logs one line for each step, as the user can't see why a job is not offered. */
export function traceResume(ext: { logInfo(...values: unknown[]): void }, phase: string) {
  return (step: string, ...details: unknown[]): undefined => {
    ext.logInfo(['[PV220断电续打]', phase, step, ...details.map(textOf)].join(' '));
  };
}
