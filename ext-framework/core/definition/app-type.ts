import type { AppType } from '../../contract/platform';

export function resolveAppType(context?: { appType?: string }): AppType {
  return context?.appType === 'vyx' ? 'vyx' : 'kws';
}

/** The entry for the host application. A value without such entries is the same for all. */
export function pickByAppType<T>(value: T | Record<AppType, T>, appType: AppType): T {
  return value && typeof value === 'object' ? (value as Record<AppType, T>)[appType] : (value as T);
}
