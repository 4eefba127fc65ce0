/*
 * Maps the name of a sub-edit mode to the class that runs it and to the settings and reuse rules
 * that go with it. Nothing is created here: a row is plain data that takes effect once other code
 * looks it up and constructs the class. The table's type is partial, so a lookup by name can give
 * undefined, and a new mode needs a row before it can be entered.
 */
import type { CanvasContext } from '../core/canvas-context';
import { DisplayType } from '../vocab/display-types';
import type { SubEditMode, ToolMode } from '../vocab/tools';
import { BitmapMaskMode } from './bitmap-mask/bitmap-mask-mode';
import { ComponentEditMode } from './component/component-edit-mode';
import { CompoundPathEditMode } from './compound-path/compound-path-edit-mode';
import type { EditMode } from './edit-mode';
import type { ModeConfig } from './mode-config';
import { ImageProcessMode } from './picture/image-process-mode';
import { ImageTracingMode } from './picture/image-tracing-mode';
import { TangentLineMode } from './tangent-line/tangent-line-mode';
import { TextEditMode } from './text/text-edit-mode';
import { VectorEditMode } from './vector/vector-edit-mode';

/**
 * Only the class is required. The row of TANGENT_LINE_EDIT has nothing else, so code that reads a
 * row has to accept undefined for the other fields.
 */
export interface ModeRow {
  /**
   * Holds the constructor, not an instance, so a listed class has to work with these three
   * arguments in this order.
   */
  Mode: new (context: CanvasContext, name: SubEditMode, config?: Partial<ModeConfig>) => EditMode;
  config?: Partial<ModeConfig>;
  /** The mode is created once and reused, together with its plugin. */
  isPersistent?: boolean;
  /** Tools that can be chosen without ending the mode. */
  noAutoFinishModes?: readonly ToolMode[];
}

/** The sub-edit modes. A mode that isn't in this table can't be entered; asking for it ends the present one. */
export const SUB_EDIT_MODE_REGISTRY: Partial<Record<SubEditMode, ModeRow>> = {
  VECTOR_EDITOR: {
    Mode: VectorEditMode,
    config: { enableDisplayLayerInteractive: false },
    noAutoFinishModes: ['SELECT', 'PEN'],
  },
  TANGENT_LINE_EDIT: { Mode: TangentLineMode },
  COMPOUND_PATH_EDIT: {
    Mode: CompoundPathEditMode,
    config: { enableDisplayLayerInteractive: false },
    isPersistent: true,
  },
  COMPONENT_EDIT: {
    Mode: ComponentEditMode,
    config: {
      enableDisplayLayerInteractive: false,
      includeChildren: true,
      excludeRecurseChildrenTypes: [DisplayType.TEXT, DisplayType.BITMAP],
    },
    isPersistent: true,
  },
  TEXT_EDIT: {
    Mode: TextEditMode,
    config: { enableDisplayLayerInteractive: false },
    isPersistent: true,
  },
  IMAGE_PROCESS: { Mode: ImageProcessMode, config: { enableDisplayLayerInteractive: false } },
  IMAGE_TRACING: { Mode: ImageTracingMode, config: { enableDisplayLayerInteractive: false } },
  BITMAP_MASK: {
    Mode: BitmapMaskMode,
    config: { enableDisplayLayerInteractive: false },
    isPersistent: true,
  },
};
