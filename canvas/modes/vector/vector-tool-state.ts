import type { CanvasContext } from '../../core/canvas-context';
import { StateNode } from '../../input/state-node';
import type { PointSnapping } from './point-snapping';
import type { VectorNodeEditor } from './vector-node-editor';

/** What the vector tools and their steps need of the mode. */
export interface VectorHost {
  readonly editor: VectorNodeEditor;
  readonly snapping: PointSnapping;
  /** The pen goes on from a selected open end, unless another press comes. */
  offerPen(): void;
}

export abstract class VectorToolState extends StateNode {
  /** A press has begun here: whatever it does can still be taken back. */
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
