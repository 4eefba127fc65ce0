import type { CanvasContext } from '../../core/canvas-context';
import { StateNode } from '../../input/state-node';
import type { PointSnapping } from './point-snapping';
import type { VectorNodeEditor } from './vector-node-editor';

/** The members of the mode that the vector tools and their steps need. */
export interface VectorHost {
  readonly editor: VectorNodeEditor;
  readonly snapping: PointSnapping;
  /** If an open end is selected, changes to the pen, unless another press follows at once. */
  offerPen(): void;
}

export abstract class VectorToolState extends StateNode {
  /** True while something is pressed. It can still be cancelled. */
  readonly isPressed: boolean = false;
  readonly host: VectorHost;

  constructor(context: CanvasContext, parent?: StateNode) {
    super(context, parent);
    this.host = (parent as unknown as { host: VectorHost }).host;
  }

  protected get editor(): VectorNodeEditor {
    return this.host.editor;
  }
}
