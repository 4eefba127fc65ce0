/*
 * Declares the notifications about a CM420 machine: their names, their domain and the schemas of
 * their payloads. Nothing is sent from here. Lasting conditions such as the head or a reset are
 * declared as states, single occurrences such as a closed lid as events. The reset, the camera
 * progress and the circles not found carry no device id, so a listener can't tell from the payload
 * which machine they concern.
 */
import * as z from 'zod';
import { defineEvent, defineState } from '@/main/device-src-bridge/core/notifications';

/**
 * These three build schemas with a description, unlike the readers of the same names in
 * `core/shapes`, which convert values.
 */
const flag = (description: string) => z.boolean().describe(description);
const text = (description: string) => z.string().describe(description);
const number = (description: string) => z.number().describe(description);
/**
 * A listener has to keep a missing value apart from 0: the one means no reading, the other an
 * empty cartridge.
 */
const ink = (colour: string) => number(`${colour} ink left, 0 to 100; absent without a reading`).optional();

/**
 * One schema for the payloads that name a device, so the rule for listeners is worded the same in
 * all of them.
 */
const instanceId = text('The device; pushes of any but the current one are to be ignored');

/**
 * A notification's `name` is its key with the prefix "cm420", so both have to be changed together.
 * Two payloads need care. Positions of `[1, 3]` mean that the circles at the top left and bottom
 * right were not found. "UNKNOW" must be compared in just this spelling, and as it can occur
 * during a change, it is no final model.
 */
export const cm420Pushes = {
  resetState: defineState({
    name: 'cm420ResetState',
    domain: 'gv',
    description: 'Whether the machine is being reset: the processing page is covered meanwhile',
    payload: z.object({ resetting: flag('True at the start, false at the end') }),
  }),
  printerInfo: defineState({
    name: 'cm420PrinterInfo',
    domain: 'gv',
    description: 'The inkjet head, for its card on the details page',
    escape: true,
    payload: z.object({
      instanceId,
      printerInfo: z
        .object({
          status: z.enum(['DISCONNECTED', 'CONNECTED', 'INITIALIZING']).describe('State of the head'),
          calibrated: flag('The head is calibrated'),
          tonerInstalled: flag('An ink cartridge is in'),
          inkCapInPlace: flag('The ink cap is in place'),
          autoCoverSwitch: flag('The ink cap closes by itself'),
          cInkQuantity: ink('Cyan'),
          mInkQuantity: ink('Magenta'),
          yInkQuantity: ink('Yellow'),
          kInkQuantity: ink('Black'),
          sn: text('Serial number of the head'),
          version: text('Firmware of the head'),
          tonerSN: text('Serial number of the cartridge'),
        })
        .describe('Flat snapshot of the head'),
    }),
  }),
  cameraCaptureProgress: defineEvent({
    name: 'cm420CameraCaptureProgress',
    domain: 'gv',
    description: 'Progress of a picture that is stitched from many',
    payload: z.object({
      scene: text('"stitch": single shots report no progress'),
      percent: number('0 to 90 while pictures are taken; the rest is for joining them'),
      current: number('Pictures taken'),
      total: number('Pictures to take'),
    }),
  }),
  ringDetectHint: defineEvent({
    name: 'cm420RingDetectHint',
    domain: 'gv',
    description: 'The far camera could not be corrected: some of its circles were not found',
    payload: z.object({
      positions: z
        .array(z.number())
        .describe('Circles not found: 1 top left, 2 top right, 3 bottom right, 4 bottom left'),
      imgPath: text('Path of the picture in which they are framed, or the empty text'),
    }),
  }),
  processHeadMissing: defineEvent({
    name: 'cm420ProcessHeadMissing',
    domain: 'gv',
    description: 'The lid was closed without a process module; to be told every time',
    payload: z.object({ instanceId }),
  }),
  lidClosed: defineEvent({
    name: 'cm420LidClosed',
    domain: 'gv',
    description: 'The lid was closed: the background picture is out of date',
    payload: z.object({ instanceId }),
  }),
  laserHeadInfo: defineState({
    name: 'cm420LaserHeadInfo',
    domain: 'gv',
    description: 'The process head, which decides the work area. Passing values of a change come too',
    payload: z.object({
      instanceId,
      type: text('Model as reported; "UNKNOW" or "RECOGNIZE" during a change, empty when not known'),
      manufacture: text('Maker as reported, or the empty text'),
      sn: text('Serial number, or the empty text'),
    }),
  }),
  processThickness: defineEvent({
    name: 'cm420ProcessThickness',
    domain: 'gv',
    description: 'The machine has measured the material, as no thickness was set',
    payload: z.object({ instanceId, thickness: number('Millimetres, above 0') }),
  }),
};
