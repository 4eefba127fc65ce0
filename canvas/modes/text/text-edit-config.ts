import { nameSet } from '@/common/value-set';
import type { Display } from '../../displays/display';
import type { Point } from '../../geometry/types';
import type { DisplayPatch } from '../../vocab/display-json';
import type { ModeOptions } from '../edit-mode';

export const TEXT_EDIT_CONFIG = {
  /** "with-none" also allows the direction "none". The caret is hidden while a range is selected. */
  selectionDirectionMode: 'with-none',
  selectionFillStyle: { color: 0x2661f1, alpha: 0.2 },
  textCursorLineStyle: { width: 1, color: 0, pixelLine: true },
  textBoundsLineStyle: { width: 1, color: 0x008177, alpha: 0.9, pixelLine: true },
  textCursorAnimationInterval: 500,
  /** In milliseconds. After this pause in typing, the history gets a step. */
  recordInputDelay: 500,
  initialSelectionWhenCreate: 'all',
  initialSelectionWhenUpdate: 'end',
  /** The hidden textarea is placed relative to this element. */
  textAreaRelativeParent: '.k-canvas-container',
  textAreaClassName: 'text-edit',
  // The font size is large enough to keep phones from zooming to the field.
  textAreaStyleCssText:
    'position: fixed; left: 0; top: 0; white-space: nowrap; text-align: center; resize: none; width: 0.1px; height: 0.1px; opacity: 0; font-size: 16px;',
  /** A selector for the textarea's parent. By default this is the body. */
  textAreaContainer: undefined as string | undefined,
};

export const TextEditCommand = {
  START: 'StartTextEdit',
  INPUT: 'InputText',
  END: 'EndTextEdit',
} as const;

export const TextEditMessage = {
  START_EDIT: 'TEXT_EDIT_START_EDIT',
  END_EDIT: 'TEXT_EDIT_END_EDIT',
} as const;

export const SelectionDirection = nameSet('forward', 'backward', 'none');
export type SelectionDirection = keyof typeof SelectionDirection;

export type InitialSelection = readonly number[] | 'start' | 'end' | 'all' | 'pointer';

export interface TextEditOptions extends ModeOptions {
  target?: Display | string | null;
  /** In stage coordinates. */
  globalPoint?: Point;
  /** For a new text, if the target doesn't exist. */
  targetJSON?: DisplayPatch;
  type?: 'create' | 'update';
  selection?: InitialSelection;
  isByHistory?: boolean;
}
