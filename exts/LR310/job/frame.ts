/*
 * Sends framing programs, either as a new frame or in place of the current one; both ways hand the
 * port's order callback to the delivery's transfer.
 */
import { DeliveredFrame, type FrameOptions } from '@/ext-framework/processing/delivery/delivered-frame';
import type { Lr310Ext } from '../device/lr310-ext';
import { deviceGate } from '../wire/device-checks';

/** Framing with the programs of the native side. */
export class Lr310Frame extends DeliveredFrame<Lr310Ext> {
  protected async send(gcode: string, ordered: AbortSignal, { loop }: FrameOptions): Promise<void> {
    const { ext } = this;
    // Comes before beginFrame, so if the gate throws, no frame has been begun.
    await deviceGate(ext, { tag: 'walk-border-start', requiresLocal: true, checkUsbKeyLock: true });
    const { delivery, deviceCommandPort: port } = ext;
    const frame = delivery.beginFrame(ordered);
    await delivery.transferFrame(frame, (onOrder) => port.startWalkBorder({ gcode, loop, onOrder }));
  }

  protected override async sendInPlace(
    gcode: string,
    signal: AbortSignal,
    { loop }: FrameOptions,
  ): Promise<void> {
    const { delivery, deviceCommandPort: port } = this.ext;
    // The given signal is passed on as it is, with neither a gate nor a beginFrame before it.
    await delivery.transferFrame({ signal }, (onOrder) => port.replaceWalkBorder({ gcode, loop, onOrder }));
  }
}
