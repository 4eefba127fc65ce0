/*
 * Sends a cancel at half and at full upload progress and checks whether it still reaches the
 * request's signal and whether the caller hears of the order.
 */
import { expect, test, vi } from 'vitest';
import { announceWithProgram, type OrderedRequest } from './announce-order';

test.each([
  { progress: 0.5, isBrokenOff: true },
  { progress: 1, isBrokenOff: false },
])(
  'a cancel breaks a program off only before its last byte is sent: $progress of it',
  ({ progress, isBrokenOff }) => {
    const user = new AbortController();
    const onOrder = vi.fn();
    const order: OrderedRequest = { signal: user.signal, onOrder, onUploadProgress: vi.fn() };
    const sent = announceWithProgram(order) as OrderedRequest;
    sent.onUploadProgress!({ progress });
    user.abort();
    expect(sent.signal!.aborted).toBe(isBrokenOff);
    // Without the last byte the machine has no complete order, so it can't begin.
    expect(onOrder).toHaveBeenCalledTimes(isBrokenOff ? 0 : 1);
    // The user's own signal stays aborted, so a new announcement throws before it sets up a
    // transfer.
    expect(() => announceWithProgram(order)).toThrow();
  },
);
