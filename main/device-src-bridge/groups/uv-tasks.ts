import * as z from 'zod';
import { BusinessError } from '@/common/business-error';
import { requireExt } from '@/main/device-src-bridge/core/device-access';
import { extMember } from '../core/call';
import { CANCELLED } from '../core/errors';
import { flag, record, type Shape, text } from '../core/shapes';

// Long tasks return at once after their start. Their steps and their end are pushed.

export const startAck = z.object({
  accepted: z.boolean(),
  /** Why the task was refused: the key of a text, or a code. */
  code: z.string(),
});
export const readAck = record({ accepted: flag, code: text });

/** Some screens recognise a busy printer only by an error, so that refusal is thrown. */
export const ackUnlessBusy =
  (task: string): Shape<z.infer<typeof startAck>> =>
  (answer) => {
    const ack = readAck(answer);
    if (ack.accepted || ack.code !== 'DEVICE_BUSY') return ack;
    throw new BusinessError('DEVICE_BUSY', `device is busy, cannot start ${task}`);
  };

export const parking = z.object({ success: z.boolean(), code: z.string() });

/**
 * For work that a later call continues, such as a retry, or values that the user has read off a print. The later call names
 * no printer. If the user has turned to another one meanwhile, that one would start unprepared, or its prints would be
 * spoilt.
 */
export function resumedService(name?: string) {
  const target: () => object = name ? extMember(name) : requireExt;
  /** The printers on which the work was started since the app's start, and whether it was continued. */
  const begun = new Map<string, boolean>();
  return {
    target,
    toBegin() {
      const service = target();
      // A printer that already has its values must not get the next ones, too.
      for (const [id, isContinued] of begun) if (isContinued) begun.delete(id);
      begun.set(requireExt().instanceId, false);
      return service;
    },
    toGoOn() {
      const service = target();
      const { instanceId } = requireExt();
      if (begun.has(instanceId)) begun.set(instanceId, true);
      else if (begun.size) throw new BusinessError(CANCELLED, 'another device has become the active one');
      return service;
    },
  };
}
