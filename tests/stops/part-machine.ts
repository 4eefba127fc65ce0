import { vi } from 'vitest';
import type { DeviceExtBase } from '@/ext-framework/core/base/device-ext-base';
import type { SimulatedMachine } from '@/sim/machines/simulated-machine';

/** Ends the phone's connection for good, and brings the machine to rest. `part` disconnects the two. */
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
