import { nameSet } from '@/common/value-set';
import type { Display } from '../../displays/display';
import type { Point } from '../../geometry/types';
import type { DisplayPatch } from '../../vocab/display-json';
import type { ModeOptions } from '../edit-mode';

export const TEXT_EDIT_CONFIG = {
  /** Also "none": the caret is hidden while a range is selected. */
  selectionDirectionMode: 'with-none',
  selectionFillStyle: { color: 0x2661f1, alpha: 0.2 },
  textCursorLineStyle: { width: 1, color: 0, pixelLine: true },
  textBoundsLineStyle: { width: 1, color: 0x008177, alpha: 0.9, pixelLine: true },
  textCursorAnimationInterval: 500,
  /** Quiet time after the last key before the history gets a step. */
  recordInputDelay: 500,
  initialSelectionWhenCreate: 'all',
  initialSelectionWhenUpdate: 'end',
  /** The element whose place on the page the textarea follows. */
  textAreaRelativeParent: '.k-canvas-container',
  textAreaClassName: 'text-edit',
  // Phones zoom the page to a field with smaller letters.
  textAreaStyleCssText:
    'position: fixed; left: 0; top: 0; white-space: nowrap; text-align: center; resize: none; width: 0.1px; height: 0.1px; opacity: 0; font-size: 16px;',
  /** A selector; the body without one. */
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
  /** On the stage. */
  globalPoint?: Point;
  /** For a text that is made because the target isn't there. */
  targetJSON?: DisplayPatch;
  type?: 'create' | 'update';
  selection?: InitialSelection;
  isByHistory?: boolean;
}
