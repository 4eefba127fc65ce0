import type { DeviceRequest } from '../../contract/device-api';
import type { OnWhole } from './job-requests';
import { PhoneTransfer } from './phone-transfer';

/** What whoever orders a job gives with its program. */
export interface OrderedRequest extends DeviceRequest {
  signal?: AbortSignal;
  onOrder?: OnWhole;
}

/**
 * Belongs to the step of a transfer from which on the machine may begin: whoever waits for the order hears of it
 * first, and may have withdrawn it.
 */
export function announceOrder(request: DeviceRequest): void {
  const { signal, onOrder } = request as OrderedRequest;
  signal?.throwIfAborted();
  onOrder?.({ isAhead: true });
}

/**
 * The same where the order stands in the address of its program, so that the machine takes it with the last byte.
 * Up to there a cancel breaks the transfer off; from then on its answer is waited for.
 */
export function announceWithProgram(request: DeviceRequest): DeviceRequest {
  const { signal, onOrder, onUploadProgress } = request as OrderedRequest;
  if (!signal || !onUploadProgress) {
    // Nobody follows a short program: it is there at once.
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
