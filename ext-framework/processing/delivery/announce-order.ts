import type { DeviceRequest } from '../../contract/device-api';
import type { OnWhole } from './job-requests';
import { PhoneTransfer } from './phone-transfer';

/** The request with a program, as it gets it from the caller that orders the job. */
export interface OrderedRequest extends DeviceRequest {
  signal?: AbortSignal;
  onOrder?: OnWhole;
}

/**
 * To be called at the step of a transfer from which on the machine may begin: the caller is told first, and may have
 * withdrawn the order.
 */
export function announceOrder(request: DeviceRequest): void {
  const { signal, onOrder } = request as OrderedRequest;
  signal?.throwIfAborted();
  onOrder?.({ isAhead: true });
}

/**
 * As `announceOrder`, where the order is part of the program's address, so that the machine takes it with the last byte. Up
 * to there a cancel breaks the transfer off; from then on its answer is waited for.
 */
export function announceWithProgram(request: DeviceRequest): DeviceRequest {
  const { signal, onOrder, onUploadProgress } = request as OrderedRequest;
  if (!signal || !onUploadProgress) {
    // Nobody follows the progress of a short program, which arrives at once.
    announceOrder(request);
    return { ...request, signal: undefined };
  }
  signal.throwIfAborted();
  const end = new AbortController();
  const transfer = new PhoneTransfer(signal, () => onOrder?.());
  transfer.onCancel(() => end.abort());
  return {
    ...request,
    signal: end.signal,
    onUploadProgress(event) {
      transfer.follow(event.progress ?? 0);
      onUploadProgress(event);
    },
  };
}
