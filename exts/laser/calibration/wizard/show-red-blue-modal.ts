import { extAppContextHolder } from '@/ext-framework/core/base/ui-app-context';
import { mountToBody } from '@/ext-framework/widgets/mount-to-body';
import type { SabloMaxDevice } from '../../device/sablo-max-device';
import { V2_UV_BLUE_CALIBRATION_ENABLED } from '../red-blue-calibration-v2';

/** Machines whose lights are being aligned on this page. */
const open = new WeakSet<SabloMaxDevice>();

export function showRedBlueModal(ext: SabloMaxDevice): void {
  if (open.has(ext)) return;
  open.add(ext);
  const looksTwice = V2_UV_BLUE_CALIBRATION_ENABLED && Boolean(ext.config.lightCalibrationV2Txt);
  const onClose = () => open.delete(ext);
  mountToBody(extAppContextHolder.appContext, ext.uiApp.RedBlueModal, { ext, looksTwice, onClose });
}
