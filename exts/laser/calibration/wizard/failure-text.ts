import { runDeviceChecks } from '@/ext-framework/core/checks/guard';
import type { SabloMaxDevice } from '../../device/sablo-max-device';

/** What may keep the machine from a step, and the user can change, by its check. */
const obstacles = {
  cloudOnlyBlocked: 't7k_app.available_processing_equipment',
  usbKeyLock: 'device.lr320.usbkey_lost',
  gapClose: 't7k_close_lid_start',
};

/**
 * The failures of the steps don't say what was in the way, as the native screens ask for that before. So the page runs the
 * checks afterwards.
 */
export async function failureText(ext: SabloMaxDevice, otherwise: string): Promise<string> {
  const obstacle = await runDeviceChecks(ext, Object.keys(obstacles), obstacles).catch(() => true as const);
  return obstacle === true ? otherwise : obstacle;
}
