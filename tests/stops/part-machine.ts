import { vi } from 'vitest';
import type { DeviceExtBase } from '@/ext-framework/core/base/device-ext-base';
import type { SimulatedMachine } from '@/sim/machines/simulated-machine';

/** The phone's connection ends for good, and the machine comes to rest. `part` takes both apart. */
export async function partMachine(
  ext: DeviceExtBase,
  machine: SimulatedMachine,
  part: () => void,
): Promise<void> {
  part();
  ext.emit('disconnect');
  ext.onDisconnect();
  machine.setSwitches({ usb: false });
  machine.job.stop();
  await vi.waitUntil(() => machine.connections === 0);
}
