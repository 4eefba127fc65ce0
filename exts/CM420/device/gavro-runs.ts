import { watch } from 'vue';
import type { RunTraits } from '@/ext-framework/core/runs/machine-runs';
import { gavroStates } from './borrowed-states';
import type { Cm420Ext } from './cm420-ext';
import { lidOpened } from './user-operation';

/** The kind of run of a frame. */
export const AIMING = 'aiming';

/** What interrupts the runs of a Gavro, and which settings they restore. */
export const gavroRuns = (ext: Cm420Ext): RunTraits => ({
  states: Object.values(gavroStates(ext)),
  /** Who opens the lid may reach in, while the next step would move the head. A frame may be watched with an open lid. */
  watchDanger(kind, onDanger) {
    const isOpen = () => kind !== AIMING && ext.deviceInfo.lidState === true;
    return watch(isOpen, (isOpenNow) => isOpenNow && onDanger(lidOpened), { flush: 'sync' });
  },
});
