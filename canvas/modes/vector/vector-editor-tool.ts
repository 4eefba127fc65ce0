/*
 * The id of this tool is the editor's mode itself, so `VectorEditMode` can pass a mode straight to
 * `enterChild`, while the child steps handle pointing and pressing.
 */
import { VectorEditModel } from '../../vocab/tools';
import { PointingAtNodes } from './pointing-at-nodes';
import { PressingArea } from './pressing-area';
import { PressingPoint } from './pressing-point';
import { PressingSegment } from './pressing-segment';
import { VectorToolState } from './vector-tool-state';

/** Selects, moves and adds anchors, and cuts segments. */
export class VectorEditorTool extends VectorToolState {
  static override readonly id = VectorEditModel.EDITOR;
  static override readonly children = [PointingAtNodes, PressingPoint, PressingSegment, PressingArea];
}
