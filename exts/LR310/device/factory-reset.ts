/*
 * Resets the machine once the gate and the busy check let it, then forgets its switches and origin
 * and disconnects.
 */
import { orderReset } from '@/ext-framework/core/base/reset-factory';
import { CommonError, raiseCommonError } from '@/ext-framework/core/checks/common-error';
import { COMMON_GATE_CODES, deviceGate } from '../wire/device-checks';
import type { Lr310Ext } from './lr310-ext';

export class Lr310FactoryReset {
  constructor(private readonly ext: Lr310Ext) {}

  async resetFactory(): Promise<true> {
    const { ext } = this;
    await deviceGate(ext, { tag: 'factory-reset', checkError: false, codes: COMMON_GATE_CODES });
    // Read after the gate's wait, so a job that began meanwhile still refuses the reset.
    if (ext.isInProcessing) raiseCommonError(CommonError.BUSY);
    await orderReset(ext, () => ext.deviceCommandPort.resetFactory());
    // If the order throws, the known settings and the connection stay.
    ext.clearVolatileDeviceInfo();
    ext.device?.closeConnect();
    return true;
  }
}
