import type { ChangedAttributes } from '../core/canvas-events';
import { requestTable } from '../core/canvas-request';
import type { SubEditMode, ToolMode } from '../vocab/tools';
import type { ModeOptions } from './edit-mode';

export const modeRequests = requestTable({
  BACK_TO_NORMAL_SELECT: {
    run({ modes }, options?: ModeOptions) {
      modes.updateSubEditMode(null, { ...options });
      modes.updateEditMode('SELECT');
    },
  },
  GET_MODE_MANAGER: {
    run: ({ modes }) => modes.manager,
  },
  /** Doesn't change whether displays can be pressed, unlike the canvas's own `updateSubEditMode`. */
  UPDATE_SUB_EDIT_MODE: {
    run({ modes }, { mode, options = {} }: { mode?: SubEditMode | ''; options?: ModeOptions }) {
      modes.manager.updateSubEditMode(mode || null, options);
    },
  },
  /** Sent by a mode that has ended, so that the host updates the selection. */
  SUB_EDIT_MODE_END: {
    run({ changes, scene, selection }, { changedAttrs }: { changedAttrs: ChangedAttributes }) {
      changes.announce(changedAttrs, () => selection.displays.map((display) => scene.record(display)));
    },
  },
  UPDATE_EDIT_MODE: {
    run({ modes }, { mode }: { mode: ToolMode }) {
      modes.updateEditMode(mode);
    },
  },
});
