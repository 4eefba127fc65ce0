import * as z from 'zod';
import { BusinessError } from '@/common/business-error';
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
