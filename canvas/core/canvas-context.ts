import type { Container, Renderer } from 'pixi.js';
import type { EventEmitter } from '@/common/events';
import type { Display } from '../displays/display';
import type { Point, Rect, Size } from '../geometry/types';
import type { DisplayJSON } from '../vocab/display-json';
import type { DisplayConfig } from '../vocab/display-style';
import type { OperationRecordType } from '../vocab/events';
import type { ViewportAlignMode } from '../vocab/layout';
import type { SubEditMode, ToolMode } from '../vocab/tools';
import type { CanvasEmitter, ChangedAttributes, SelectionPayload } from './canvas-events';
import type { CanvasOptions, DisplayQueryOptions, PointerConfig, Sides } from './canvas-options';
import type { CanvasPlugin, PluginHook, PluginHooks } from './canvas-plugin';
import type { CanvasTransformer } from './canvas-transformer';
import type { ChannelMessage } from './channels';
import type {
  DisplaysSnapshot,
  EffectData,
  HistoryStack,
  OperationRecord,
  RecordOptions,
  RecordProps,
  TransformKind,
} from './operation-record';
import type { KeyInput, PointerInput } from './pointer-input';
import type { SelectedData } from './selected-data';
import type { GroupEntry, GroupMap, LayerMap } from './tables';

export type { CanvasTransformer };

/**
 * What every module of a canvas works with. The members are made in the order in which they stand here, and none uses
 * another one before all are there.
 */
export interface CanvasContext {
  readonly id: string;
  readonly options: CanvasOptions;
  /** The canvas itself, as its host listens to it. */
  readonly events: CanvasEmitter;
  readonly services: CanvasServices;
  readonly config: CanvasConfig;
  readonly surface: CanvasSurface;
  readonly view: CanvasView;
  readonly scene: CanvasScene;
  readonly selection: CanvasSelection;
  readonly hover: CanvasHover;
  readonly history: CanvasHistory;
  readonly changes: CanvasChanges;
  readonly modes: CanvasModes;
  readonly plugins: CanvasPlugins;
}

/** What a canvas needs of the outside world, passed in so that tests can replace it. */
export interface CanvasServices {
  now(): number;
  newId(): string;
  /** Calls back before the next frame; returns what takes the call back. */
  nextFrame(callback: () => void): () => void;
}

/** Settings that change while the canvas lives. */
export interface CanvasConfig {
  /** Applied to every display that enters the canvas. A new value is merged into the old one. */
  displayConfig: CanvasDisplayConfig;
  imageProcessConfig: Record<string, unknown> | undefined;
  readonly pointer: Readonly<{
    multiSelectEnabled: boolean;
    groupSelectEnabled: boolean;
    hoverEnabled: boolean;
    lockSelectEnabled: boolean;
    accuratePointSelectEnabled: boolean;
  }>;
  /** Changes only the settings that are given. */
  setPointer(config: PointerConfig): void;
  /** Settings of the whole project, handed to the plugins. */
  readonly vyxGlobalConf: Map<string, unknown>;
}

export type CanvasDisplayConfig = DisplayConfig & {
  layerTag?: string;
  layerColor?: string;
  enableShowFill?: boolean;
} & Record<string, unknown>;

/** Where the canvas is drawn. The scene lives without it: the renderer arrives a moment after the canvas is made. */
export interface CanvasSurface extends EventEmitter<{ resize: [size: Size] }> {
  readonly stage: Container;
  readonly canvas: HTMLCanvasElement | undefined;
  readonly renderer: Renderer | undefined;
  readonly ready: Promise<void>;
  /**
   * Settles when the canvas can paint, also after a phone has taken the graphics context away from an app in the background.
   */
  whenPaintable(): Promise<void>;
  /** -1 until the renderer is there. */
  readonly maxTextureSize: number;
  /** Between `start` and `stop`. */
  readonly started: boolean;
  /** False also while another canvas draws with the graphics context that both share. */
  readonly isRendering: boolean;
  /** Screen pixels. */
  readonly width: number;
  readonly height: number;
  setCursor(cursor: string): void;
  start(): void;
  stop(): void;
  render(): void;
  /** Called after each frame, with the milliseconds since the one before. */
  onFrame(listener: (ms: number) => void): void;
  resize(size: Size): void;
  followPixelRatio(): void;
  /** From now on the surface is as large as this element. */
  followSize(element: HTMLElement): void;
}

/** Pan and zoom: the world, in millimetres, on the screen, in pixels. A container that holds all that is in the world. */
export interface CanvasView extends Container {
  readonly displayLayer: Container;
  readonly tempLayer: Container;
  readonly bgLayer: Container;
  /** The photo of the machine's bed. */
  readonly backgroundSprite: Display | undefined;
  readonly isBackgroundVisible: boolean;
  /** The pixels of that photo, in the size in which it is shown. */
  readonly backgroundImageData: ImageData | null;
  readonly worldWidth: number;
  readonly worldHeight: number;
  readonly worldPadding: Sides;
  readonly screenWidth: number;
  readonly screenHeight: number;
  readonly isDragMode: boolean;
  readonly zoom: number;
  /** From now on a drag moves the view. */
  toDragMode(): void;
  /** What the wheel does: it scrolls, and zooms when it comes from a pinch, unless told otherwise. */
  toWheelMode(scrolls?: boolean, pinches?: boolean, zooms?: boolean, center?: Point): void;
  /** Neither the user nor the host has moved the view since it was fitted. */
  readonly isFitted: boolean;
  /** Shows the point of the world in the middle. */
  lookAt(world: Point, zoom: number): void;
  resize(screen: Size, world: Size, mode?: ViewportAlignMode): void;
  setWorldPadding(padding?: Partial<Sides>): void;
  updatePosition(x: number, y: number): void;
  toWorld(screen: Point): Point;
  toScreen(world: Point): Point;
  /** Zooms while the world point under the screen point stays where it is. The "zoomed" event passes `type` on. */
  zoomAt(zoom: number, screen?: Point, type?: string): void;
  panBy(dx: number, dy: number): void;
  align(mode?: ViewportAlignMode): void;
  getViewCenter(): Point;
  isPointInView(world: Point): boolean;
  focusDisplay(displays: Display[]): void;
  /** The upright box around the displays, on the screen or in the world. */
  getGroupBounds(displays: Display[], isLocal?: boolean): Rect;
  getContainer(name?: string): Container;
  addToContainer(display: Container, name?: string): void;
  /** Takes all displays away without a record. */
  clearLayer(): void;
}

export interface AddOptions {
  autoSelected?: boolean;
  ignoreUpdateZOrder?: boolean;
  beforeActions?: { action(...args: never[]): void; args?: unknown[] }[];
  ignoreBeforeHook?: boolean;
  ignoreAfterHook?: boolean;
  needEmit?: boolean;
  fromProjectInit?: boolean;
  formHistory?: boolean;
  sourceCanvasId?: string;
}

/** The displays of the design, their layers and groups. */
export interface CanvasScene {
  /** Stands for the open project: another one that is opened on the same canvas brings its own. */
  project: object;
  layerMap: LayerMap;
  groupMap: GroupMap;
  /** Names that the user gave to layers. */
  layerNames: Record<string, string>;
  /** `isFill` of the displays that were removed since the last history record. */
  readonly elementsFillMap: Map<string, { isFill: boolean }>;
  /** What displays may ask of the canvas later on. */
  canvasAction: object;

  query(options?: DisplayQueryOptions): Display[];
  /** The interactive displays of both layers, whether they are shown or not. */
  all(): Display[];
  /** By id, of both layers. */
  find(id: string): Display | undefined;
  record(display: Display, options?: { texture?: boolean }): DisplayJSON;

  /** Prepares displays that are about to enter any container of the canvas. */
  prepare(displays: Display[], actions?: AddOptions['beforeActions']): void;
  /** Part of a change: announces the displays, but doesn't record them. */
  add(displays: Display[], options?: AddOptions): void;
  /** The last steps of an addition, for displays that came into a container in another way. */
  connectToCanvas(display: Display): void;
  announceAdded(displays: Display[], options?: AddOptions): void;
  remove(displays: Display[], options?: { deepDestroy?: boolean }): void;

  /** Each display's own visibility and lock together with those of its group and layer. */
  refreshAttributes(
    displays: readonly Display[],
    options?: { visible?: { value?: boolean }; lock?: { value?: boolean } },
  ): void;
  /** 1 to n from the bottom up. */
  renumber(): void;
  setGroup(tag: string, entry?: Partial<GroupEntry>): GroupEntry;
  dropUnusedGroups(): void;
}

export interface CanvasSelection {
  readonly displays: readonly Display[];
  readonly ids: string[];
  /** The groups that are selected as a whole. */
  groupTags: readonly string[];
  /** The group's tag or display's id that was picked last. */
  lastKey: string;
  /** Additive selection, switched on by the host. */
  isMulti: boolean;
  /**
   * The user has picked the displays one by one, holding the key for several. Then the others are aligned to the last one.
   */
  isPickedOneByOne: boolean;
  /** A drag over empty space: whether it draws its rectangle, and whether that selects. */
  readonly area: { isActive: boolean; selects: boolean };
  /**
   * Set while the pointer moves, resizes or turns displays. `atRest` runs the work with the display where it would be
   * without the drag.
   */
  drag: { atRest<T>(display: Display, work: () => T): T } | undefined;
  select(displays: readonly Display[], groupTags?: readonly string[]): void;
  /** For sub-edit modes: shows what they have selected themselves. */
  show(displays: readonly Display[], groupTags?: readonly string[]): void;
  clear(): void;
  /** The displays that may be selected now. */
  targets(options?: DisplayQueryOptions): Display[];
  data(options?: { texture?: boolean }): SelectedData;
  payload(options?: { texture?: boolean }): SelectionPayload;
  /** Drops displays from the selection that no longer exist. */
  dropDestroyed(): void;
  readonly transformer: CanvasTransformer;
}

/** The displays that light up because the pointer is over them, or because a panel points at them. */
export interface CanvasHover {
  readonly displays: readonly Display[];
  /** Selectable displays under the last press of the right button, for a list to choose from. */
  penetrable: readonly Display[];
  show(displays: readonly Display[]): void;
  /** Highlights the same displays again after something has redrawn them. */
  highlight(): void;
  clear(): void;
}

/** A change of the design, from the first notice to its history record. */
export interface Change {
  type?: OperationRecordType;
  /**
   * May be a function, which is called after the work, when new displays exist and old ones are gone. The selection by
   * default.
   */
  displays?: readonly Display[] | (() => readonly Display[]);
  /** What the change was about, for the host's panels. */
  attributes?: ChangedAttributes;
  /** Tells the plugins before and after the work, with these displays. */
  operation?: { type: string; addIDs?: string[]; removeIDs?: string[] };
  /** False when only the plugins are told of the change, not the host. */
  needEmit?: boolean;
  needRecord?: boolean;
  /** Set when a gesture has moved the displays. Then the host is told only when the change can be undone. */
  transform?: TransformKind;
  /** For the plugins' notice of changed attributes. */
  options?: { isApply?: boolean; action?: unknown };
  /** What the record says beyond the displays' state. */
  record?: RecordProps | (() => RecordProps);
  effectData?: EffectData;
  /** More members of the commit that the host hears. */
  commit?: Record<string, unknown>;
}

/**
 * The only way to change a design: commands, tools and modes all use it, and nothing else announces or records a change. A
 * change within another one becomes part of it.
 */
export interface CanvasChanges {
  run<T>(change: Change, work: (actionTag: string) => T): T;
  /** A step of a drag that is still under way: announced, not recorded. */
  step(attributes: ChangedAttributes, extra?: Record<string, unknown>): void;
  /** Announces a change that already has its record, as by undo or redo, or when a picture has arrived. */
  announce(attributes: ChangedAttributes, records: () => DisplayJSON[]): void;
}

export interface HistoryGuest {
  readonly canUndo: boolean;
  readonly canRedo: boolean;
  undo(): void;
  redo(): void;
  /** Whether a record is only about displays that help the tool and are no part of the design. */
  owns?(displayIds: ReadonlySet<string>): boolean;
}

export interface CanvasHistory {
  readonly stack: HistoryStack & { clearRedoStack(): void; clear(): void };
  readonly canUndo: boolean;
  readonly canRedo: boolean;
  /** One tag for all notices and the record of one action of the user. */
  readonly actionTag: string;
  undo(): void;
  redo(): void;
  /** An image tool with steps of its own. While it is set, it takes over undo and redo. */
  guest: HistoryGuest | undefined;
  /** For `changes` and for modes with records of their own. */
  record(displays: readonly Display[], props?: RecordProps, options?: RecordOptions): void;
  /** As `record`, for a record that was made elsewhere. */
  recordFinal(props: RecordProps, options?: RecordOptions): void;
  snapshot(displays: readonly Display[], options?: { texture?: boolean }): DisplaysSnapshot;
}

export interface CanvasModes {
  /** For plugins and sub-edit modes that change the mode themselves. */
  readonly manager: {
    updateSubEditMode(name?: SubEditMode | null, options?: Record<string, unknown>): unknown;
    selectingElements(isSelecting: boolean): void;
    readonly curMode: ToolMode | undefined;
    readonly curSubEditMode: SubEditModeObject | null;
    readonly curSubEditModeName: SubEditMode | undefined;
  };
  /** Reverts what a pointer has begun and not finished. */
  cancelPress: () => void;
  /** The display that is being drawn with a tool. */
  drawn: Display | undefined;
  /** The tool. */
  readonly curMode: ToolMode | undefined;
  readonly curSubEditMode: SubEditModeObject | null;
  readonly curSubEditModeName: SubEditMode | undefined;
  /** What a toolbar can offer for the mask of a picture. */
  readonly bitmapMaskState: string;
  updateEditMode(mode?: ToolMode): void;
  /** The cursor that belongs to the tool. */
  updateEditModeCursor(mode: ToolMode): void;
  updateSubEditMode(name?: SubEditMode | null, options?: Record<string, unknown>): void;
  finishCurMode(options?: { resetEditMode?: boolean }): void;
}

/** What the canvas asks of the sub-edit mode that is current. */
export interface SubEditModeObject {
  readonly name: SubEditMode;
  readonly selectScope: 'displayLayer' | 'tempLayer' | Display[];
  readonly modeConfig: { includeChildren?: boolean; excludeRecurseChildrenTypes?: readonly string[] };
  readonly curPlugin?: CanvasPlugin;
  /** Whether the mode takes all pointer input, so that the tool gets none. */
  readonly takesPointer: boolean;
  handlePointer(input: PointerInput): void;
  handleKey(input: KeyInput): void;
  setSelected(displays: Display[]): void;
  getSelected(): Display[];
  removeSelected(): void;
  onEsc(event?: unknown): void;
  onDirection(direction: unknown): void;
  onEnterKey(): void;
  onCopy(): string;
  onCut(): string;
  onPaste(data: unknown): void;
  selectAll?(): void;
  /** Called before undo and redo: records the changes that the mode has held back. */
  settle?(): void;
  /**
   * Changes the design, without any notice, to what it would be if the mode ended now. The returned function reverts that at
   * once.
   */
  layDown?(): () => void;
  afterUndo?: (stack: HistoryStack, record: OperationRecord) => void;
  afterRedo?: (stack: HistoryStack, record: OperationRecord) => void;
}

export interface CanvasPlugins {
  readonly list: readonly CanvasPlugin[];
  register(plugin: CanvasPlugin): void;
  unregister(plugin: CanvasPlugin): void;
  find(name: string): CanvasPlugin | undefined;
  /** Whether any plugin has the hook. To be asked where the data for it takes long to make. */
  has(hook: PluginHook): boolean;
  /** Calls the hook of every plugin that has it, in the order of their registration. */
  call<H extends PluginHook>(hook: H, ...args: Parameters<PluginHooks[H]>): void;
  /** A message to all plugins. */
  notify(message: ChannelMessage): void;
}
