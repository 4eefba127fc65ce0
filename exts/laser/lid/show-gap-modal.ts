import type { SabloMaxDevice } from '../device/sablo-max-device';

/** Machines whose user is being asked to close the lid. */
const asked = new WeakSet<SabloMaxDevice>();

/** Shows only one sheet at a time, however many things wait for the lid. */
export function showGapModal(ext: SabloMaxDevice, gapBreak: boolean): void {
  if (asked.has(ext)) return;
  asked.add(ext);
  const onClose = () => asked.delete(ext);
  ext.showModal({ component: ext.uiApp.GapModal, props: { gapBreak, onClose } });
}
