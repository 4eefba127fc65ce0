/** The code by which the native side knows a failed check. */
export const CheckCode: Readonly<Partial<Record<string, string>>> = {
  connect: 'COMMON_DISCONNECTED',
  isWorking: 'COMMON_BUSY',
  isInGrave: 'COMMON_BUSY',
  flammability: 'COMMON_FLAMMABILITY',
  checkSize: 'COMMON_FILE_TOO_LARGE',
  usbKeyLock: 'COMMON_NO_KEY_LOCK',
  cloudOnlyBlocked: 'COMMON_CLOUD_ONLY',
};

/** A device action that was refused or has failed. `msg` is for developers, as the native side has its own texts. */
export interface CommonErrorEntry {
  code: string;
  msg: string;
}

export const CommonError = {
  DISCONNECTED: { code: 'COMMON_DISCONNECTED', msg: 'device not connected' },
  BUSY: { code: 'COMMON_BUSY', msg: 'device is busy / working' },
  CLOUD_ONLY: { code: 'COMMON_CLOUD_ONLY', msg: 'cloud only connection not supported' },
  NO_KEY_LOCK: { code: 'COMMON_NO_KEY_LOCK', msg: 'usb key lock not inserted' },
  RESET_FAIL: { code: 'COMMON_RESET_FAIL', msg: 'reset factory failed' },
  DEVICE_SLEEPING: { code: 'COMMON_DEVICE_SLEEPING', msg: 'device sleeping, wake up timeout' },
  OPERATION_FAIL: { code: 'COMMON_OPERATION_FAIL', msg: 'operation failed' },
  ACCESSORY_CONNECT_FAIL: { code: 'COMMON_ACCESSORY_CONNECT_FAIL', msg: 'accessory connect failed' },
  FIRMWARE_UPGRADING: { code: 'COMMON_FIRMWARE_UPGRADING', msg: 'device firmware is upgrading' },
} as const satisfies Record<string, CommonErrorEntry>;

/** A plain record, by which the host tells such failures from programming errors. */
export const failureOf = ({ code, msg }: CommonErrorEntry) => ({ code, message: msg });

export function raiseCommonError(entry: CommonErrorEntry): never {
  throw failureOf(entry);
}

export function isCommonError(value: unknown): value is { code: string; message?: string } {
  return typeof (value as { code?: unknown } | null | undefined)?.code === 'string';
}
