import { watch } from 'vue';
import type { RunTraits } from '@/ext-framework/core/runs/machine-runs';
import { gavroStates } from './borrowed-states';
import type { Cm420Ext } from './cm420-ext';
import { lidOpened } from './user-operation';

/** The run of a frame. */
export const AIMING = 'aiming';

/** What ends the runs of a Gavro, and what they give back then. */
export const gavroRuns = (ext: Cm420Ext): RunTraits => ({
  states: Object.values(gavroStates(ext)),
  /** Whoever opens the lid reaches in, where the next step would move the head. A frame may be watched from there. */
  watchDanger(kind, onDanger) {
    const isOpen = () => kind !== AIMING && ext.deviceInfo.lidState === true;
    return watch(isOpen, (isOpenNow) => isOpenNow && onDanger(lidOpened), { flush: 'sync' });
  },
});
