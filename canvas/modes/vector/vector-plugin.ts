/*
 * Connects an editing session to the canvas for as long as it is registered. It supplies the
 * graphics, redraws them when the zoom changes, and turns commands such as aligning or moving into
 * calls on the mode or its node editor. It keeps no editing state and looks up `mode.editor` at
 * each call.
 */
import type { Container } from 'pixi.js';
import type { CanvasContext } from '../../core/canvas-context';
import type { CanvasPlugin } from '../../core/canvas-plugin';
import type { ChannelMessage } from '../../core/channels';
import type { PointerInput } from '../../core/pointer-input';
import type { DisplayPatch } from '../../vocab/display-json';
import { TargetContainer } from '../../vocab/layout';
import { type AlignType, ToolMode, VectorToolName } from '../../vocab/tools';
import type { VectorEditMode } from './vector-edit-mode';

/** Adds the editor's graphics to the canvas, and passes events of the canvas and its host on to the editor. */
export class VectorPlugin implements CanvasPlugin {
  readonly name = VectorToolName.PLUGIN;
  readonly type = 'build-in';

  constructor(
    private readonly mode: VectorEditMode,
    private readonly context: CanvasContext,
  ) {}

  initViewportDisplay(): { display: Container; targetContainer: string } {
    return { display: this.mode.editor.graphics, targetContainer: TargetContainer.tempLayer };
  }

  globalConf() {
    return { enableHover: false, enableFrameSelection: true };
  }

  onViewportScale(): void {
    this.mode.editor.draw();
  }

  onViewportDoubleClick(input: PointerInput): void {
    this.mode.onDoubleClick(input);
  }

  /** If the host chooses the select tool while the pen is active, changes to editing the nodes. */
  onMessage({ eventName, data }: ChannelMessage): void {
    if (eventName !== 'EDIT_MODE_CHANGED' || this.context.modes.curSubEditMode !== this.mode) return;
    const { next, phase } = data as { next: { editMode?: ToolMode }; phase: string };
    if (phase === 'after' && next.editMode === ToolMode.SELECT) this.mode.putPenAway();
  }

  align(type: AlignType): void {
    this.mode.editor.align(type);
  }

  translateSelected({ deltaX = 0, deltaY = 0 }: { deltaX?: number; deltaY?: number }): void {
    this.mode.editor.nudge({ x: deltaX, y: deltaY });
  }

  updateDisplayObjectsAttributes({ x, y }: DisplayPatch, { needRecord }: { needRecord: boolean }): void {
    if (x === undefined && y === undefined) return;
    // A missing coordinate keeps that of each point. With only x = 40, points at (10, 5) and (20,
    // 8) go to (40, 5) and (40, 8).
    this.mode.editor.place((point) => ({ x: x ?? point.x, y: y ?? point.y }), needRecord);
  }

  destroy(): void {
    // A timer that is still waiting could otherwise change to the pen after the graphics are
    // destroyed.
    this.mode.forgetPen();
    this.mode.editor.destroy();
  }
}
