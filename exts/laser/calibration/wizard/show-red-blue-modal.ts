/*
 * Opens the red-blue modal at most once at a time per machine: the machine is noted before
 * opening, and further calls do nothing until `onClose` removes it.
 */
import type { SabloMaxDevice } from '../../device/sablo-max-device';
import { V2_UV_BLUE_CALIBRATION_ENABLED } from '../red-blue-calibration-v2';

/** Machines whose lights are being aligned on this page. */
const open = new WeakSet<SabloMaxDevice>();

export function showRedBlueModal(ext: SabloMaxDevice): void {
  if (open.has(ext)) return;
  open.add(ext);
  const looksTwice = V2_UV_BLUE_CALIBRATION_ENABLED && Boolean(ext.config.lightCalibrationV2Txt);
  const onClose = () => open.delete(ext);
  ext.showModal({ component: ext.uiApp.RedBlueModal, props: { looksTwice, onClose } });
}
