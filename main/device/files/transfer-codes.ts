import type { ValueOf } from '@/common/value-set';

/** How a file transfer ended; app and machine share the numbers. */
export const FileTransferCode = {
  Success: 0,
  Canceled: 1,
  Timeout: 2,
  ChannelOccupied: 3,
  Disconnected: 4,
  AppInternalError: 5,
  ReceiveDataTimeout: 6,
  VerificationFailed: 7,
} as const;
export type FileTransferCode = ValueOf<typeof FileTransferCode>;

export interface TransferResult {
  code: FileTransferCode;
  message: string;
  data?: unknown;
}
