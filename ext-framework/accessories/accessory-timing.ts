/** For how long a Bluetooth scan of the machine goes on. */
export const ACCESSORY_SCAN_WINDOW_MS = 170_000;
/** From the start of a scan until its first findings can be read. */
export const ACCESSORY_SCAN_SETTLE_MS = 500;
export const PURIFIER_GEAR_RETRY_DELAY_MS = 800;
/** Through the cloud alone, an answer is used again for this long. */
export const CLOUD_READ_REUSE_MS = 6000;

/** Also true when no scan ran (a start of 0), or the clock was set back since. */
export function isAccessoryScanExpired(start: number, now: number): boolean {
  return Math.abs(now - start) > ACCESSORY_SCAN_WINDOW_MS;
}

/** The device is reached through the cloud alone, and its answer got lost. It may well have acted. */
export function isCloudOnlyTimeout(
  connector: { isCloudConnected?: boolean; isLocalConnected?: boolean } | undefined,
  failure: unknown,
): boolean {
  if (!connector?.isCloudConnected || connector.isLocalConnected) return false;
  const text = (failure as { message?: unknown } | null | undefined)?.message ?? failure;
  return String(text).includes('wsRequest timeout');
}
