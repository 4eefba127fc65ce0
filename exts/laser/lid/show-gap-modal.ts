import { extAppContextHolder } from '@/ext-framework/core/base/ui-app-context';
import { mountToBody } from '@/ext-framework/widgets/mount-to-body';
import type { SabloMaxDevice } from '../device/sablo-max-device';

/** Machines whose user is being asked to close the lid. */
const asked = new WeakSet<SabloMaxDevice>();

/** Once at a time, however many things wait for the lid. */
export function showGapModal(ext: SabloMaxDevice, gapBreak: boolean): void {
  if (asked.has(ext)) return;
  asked.add(ext);
  const onClose = () => asked.delete(ext);
  mountToBody(extAppContextHolder.appContext, ext.uiApp.GapModal, { ext, gapBreak, onClose });
}
