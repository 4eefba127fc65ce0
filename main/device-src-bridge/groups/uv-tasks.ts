import * as z from 'zod';
import { BusinessError } from '@/common/business-error';
import { requireExt } from '@/main/device-src-bridge/core/device-access';
import { extMember } from '../core/call';
import { CANCELLED } from '../core/errors';
import { flag, record, type Shape, text } from '../core/shapes';

// Long tasks are started and answered at once; their steps and their end come as pushes.

export const startAck = z.object({
  accepted: z.boolean(),
  /** Why it hasn't begun: the key of a text, or a code. */
  code: z.string(),
});
export const readAck = record({ accepted: flag, code: text });

/** Some screens tell a busy printer from the other refusals by the failure of their call. */
export const ackUnlessBusy =
  (task: string): Shape<z.infer<typeof startAck>> =>
  (answer) => {
    const ack = readAck(answer);
    if (ack.accepted || ack.code !== 'DEVICE_BUSY') return ack;
    throw new BusinessError('DEVICE_BUSY', `device is busy, cannot start ${task}`);
  };

export const parking = z.object({ success: z.boolean(), code: z.string() });

/**
 * The targets of a service, or of the printer itself, whose work goes on with a later call: a retry, or what the user has
 * read off a print. That names no printer: another one, to which he has turned meanwhile, would begin unprepared, or have
 * its prints spoilt.
 */
export function resumedService(name?: string) {
  const target: () => object = name ? extMember(name) : requireExt;
  /** Since the app's start. */
  const begun = new Set<string>();
  return {
    target,
    toBegin() {
      const service = target();
      begun.add(requireExt().instanceId);
      return service;
    },
    toGoOn() {
      const service = target();
      if (!begun.size || begun.has(requireExt().instanceId)) return service;
      throw new BusinessError(CANCELLED, 'another device has become the active one');
    },
  };
}
