import type { Container } from 'pixi.js';
import type { Display } from '../displays/display';
import type { Point, Size } from '../geometry/types';
import type { DisplayJSON, DisplayPatch } from '../vocab/display-json';
import type { CanvasView } from './canvas-context';
import type { ChangedAttributes } from './canvas-events';
import type { ChannelMessage } from './channels';
import type { PointerInput } from './pointer-input';
import type { GroupMap } from './tables';

/** Makes the displays of a plugin: not interactive, and no part of the design. */
export type PluginDisplayFactory = (type: string, options?: DisplayPatch) => Container | undefined;

type PointerHook = (event: PointerInput, view: CanvasView) => void;
type ViewHook = (view: CanvasView) => void;

/** What the canvas calls while a plugin is registered. */
export interface PluginHooks {
  updateVYXGlobalConf(settings: ReadonlyMap<string, unknown>): void;
  onMessage(message: ChannelMessage): void;
  resize(width: number, height: number): void;
  /** The surface has a new size, which the view doesn't follow yet. */
  beforeFollowingSurface(): void;
  afterFollowingSurface(): void;
  /** The work area has a new size; the host may have sent settings of the grid with it. */
  onWorldResize(config: Size & Record<string, unknown>): void;
  setGroupSelection(groupTags: readonly string[], groupMap: GroupMap): void;
  onViewportMove: ViewHook;
  onViewportScale: ViewHook;
  onViewportScaleEnd: ViewHook;
  onViewportPointerDown: PointerHook;
  onViewportPointerMove: PointerHook;
  onViewportPointerUp: PointerHook;
  onViewportPointerupoutside: PointerHook;
  onViewportPointerCancel: PointerHook;
  onViewportDoubleClick: PointerHook;
  onTransformerSelect(transformer: unknown): void;
  onTransformerChange(
    transformer: unknown,
    change: { changeAttrs?: ChangedAttributes; selectedJSON?: DisplayJSON[]; formTransformer: boolean },
  ): void;
  onTransformerCommit(
    transformer: unknown,
    commit: { log: { id?: Promise<string> }; selectedJSON: DisplayJSON[]; type?: string },
  ): void;
  onTransformerPointerDown(event: PointerInput): void;
  onTransformerPointerMove(event: PointerInput): void;
  onTransformerPointerMoved(event: PointerInput): void;
  onTransformerPointerUp(event: PointerInput): void;
  onSelectorEnd(start: Point, end: Point, info: { enableSelectElements: boolean }): void;
  selectingElements(isSelecting: boolean): void;
}
export type PluginHook = keyof PluginHooks;

/**
 * Draws and reacts on top of the design without being part of it. Only the name is required. A plugin with `on` and `emit`
 * can send messages.
 */
export interface CanvasPlugin extends Partial<PluginHooks> {
  readonly name: string;
  /** Plugins of the type "build-in" stay when the machine's extension leaves. */
  readonly type?: string;
  on?(channel: string, listener: (message: ChannelMessage) => void): unknown;
  off?(channel: string, listener: (message: ChannelMessage) => void): unknown;
  emit?(channel: string, message: unknown): unknown;
  getDisplayObject?(): Container | undefined;
  init?(view: CanvasView, transformer: unknown): void | Promise<void>;
  initStageDisplay?(create: PluginDisplayFactory): Container | undefined;
  initViewportDisplay?(
    create: PluginDisplayFactory,
  ): Container | { display: Container; targetContainer?: string } | undefined;
  destroy?(options?: { children: boolean; texture: boolean; baseTexture: boolean }): void;

  // While a sub-edit mode drives the plugin, these take the place of the canvas's own operations.
  align?(type: string): void;
  translateSelected?(offset: { deltaX?: number; deltaY?: number }): void;
  updateDisplayObjectsAttributes?(
    attributes: DisplayPatch,
    options: { displaysAsGroup: boolean; needRecord: boolean },
  ): void;
  globalConf?(): { enableHover?: boolean; enableFrameSelection?: boolean };
  onEsc?(event?: unknown): void;
  removeSelected?(): Display[] | undefined;
}
