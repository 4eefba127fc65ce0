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
  /** Every display that enters the canvas takes it. Setting merges. */
  displayConfig: CanvasDisplayConfig;
  imageProcessConfig: Record<string, unknown> | undefined;
  readonly pointer: Readonly<{
    multiSelectEnabled: boolean;
    groupSelectEnabled: boolean;
    hoverEnabled: boolean;
    lockSelectEnabled: boolean;
    accuratePointSelectEnabled: boolean;
  }>;
  /** Takes the members that are given. */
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
  /** When it can paint again, too: phones take the graphics context away from apps in the background. */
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
  /** Hears of each frame that was drawn, and how many milliseconds after the one before. */
  onFrame(listener: (ms: number) => void): void;
  resize(size: Size): void;
  followPixelRatio(): void;
  /** The element whose size the surface has from now on. */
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
  /** Its pixels, as large as it is shown. */
  readonly backgroundImageData: ImageData | null;
  readonly worldWidth: number;
  readonly worldHeight: number;
  readonly worldPadding: Sides;
  readonly screenWidth: number;
  readonly screenHeight: number;
  readonly isDragMode: boolean;
  readonly zoom: number;
  /** The pointer moves the view. */
  toDragMode(): void;
  /** What the wheel does: it scrolls, and zooms when it comes from a pinch, unless told otherwise. */
  toWheelMode(scrolls?: boolean, pinches?: boolean, zooms?: boolean, center?: Point): void;
  /** Nobody has moved the view since it was fitted. */
  readonly isFitted: boolean;
  /** Shows the point of the world in the middle. */
  lookAt(world: Point, zoom: number): void;
  resize(screen: Size, world: Size, mode?: ViewportAlignMode): void;
  setWorldPadding(padding?: Partial<Sides>): void;
  updatePosition(x: number, y: number): void;
  toWorld(screen: Point): Point;
  toScreen(world: Point): Point;
  /** Keeps the world point under the screen point where it is. The type says in "zoomed" who wanted it. */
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

  /** What a display needs before it enters any container of the canvas. */
  prepare(displays: Display[], actions?: AddOptions['beforeActions']): void;
  /** Part of a change: it announces the displays, but records nothing. */
  add(displays: Display[], options?: AddOptions): void;
  /** The rest of an addition, for displays that came into a container in another way. */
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
  /** The user has put it together with the key for several displays: the last one leads the others. */
  isPickedOneByOne: boolean;
  /** A drag over empty space: whether it draws its rectangle, and whether that selects. */
  readonly area: { isActive: boolean; selects: boolean };
  /** While the pointer moves, resizes or turns displays. Runs the work while the display is where it would be without that. */
  drag: { atRest<T>(display: Display, work: () => T): T } | undefined;
  select(displays: readonly Display[], groupTags?: readonly string[]): void;
  /** For sub-edit modes: what they have chosen themselves. */
  show(displays: readonly Display[], groupTags?: readonly string[]): void;
  clear(): void;
  /** The displays that may be selected now. */
  targets(options?: DisplayQueryOptions): Display[];
  data(options?: { texture?: boolean }): SelectedData;
  payload(options?: { texture?: boolean }): SelectionPayload;
  /** Lets go of displays that are no longer there. */
  dropDestroyed(): void;
  readonly transformer: CanvasTransformer;
}

/** The displays that light up because the pointer is over them, or because a panel points at them. */
export interface CanvasHover {
  readonly displays: readonly Display[];
  /** Selectable displays under the last press of the right button, for a list to choose from. */
  penetrable: readonly Display[];
  show(displays: readonly Display[]): void;
  /** The same ones again, after something has redrawn them. */
  highlight(): void;
  clear(): void;
}

/** A change of the design, from the first notice to its history record. */
export interface Change {
  type?: OperationRecordType;
  /** Asked after the work, when new ones are there and old ones gone. The selection when it is absent. */
  displays?: readonly Display[] | (() => readonly Display[]);
  /** What the change was about, for the host's panels. */
  attributes?: ChangedAttributes;
  /** Tells the plugins before and after the work, with these displays. */
  operation?: { type: string; addIDs?: string[]; removeIDs?: string[] };
  /** False keeps it from the host: the plugins hear of it all the same. */
  needEmit?: boolean;
  needRecord?: boolean;
  /** Set when a gesture has moved the displays: the host hears of it when it can already be undone. */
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
 * The one road of a change. Commands, tools and modes all take it; nobody else announces or records. A change inside of
 * another one becomes part of it.
 */
export interface CanvasChanges {
  run<T>(change: Change, work: (actionTag: string) => T): T;
  /** A step of a drag that is still under way: announced, not recorded. */
  step(attributes: ChangedAttributes, extra?: Record<string, unknown>): void;
  /** A change that has its record already: the history went back or forth, a picture has arrived. */
  announce(attributes: ChangedAttributes, records: () => DisplayJSON[]): void;
}

export interface HistoryGuest {
  readonly canUndo: boolean;
  readonly canRedo: boolean;
  undo(): void;
  redo(): void;
  /** Whether a record is about displays that only help the tool and are no part of the design. */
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
  /** Takes undo and redo over while it is there: an image tool with steps of its own. */
  guest: HistoryGuest | undefined;
  /** For `changes` and for modes with records of their own. */
  record(displays: readonly Display[], props?: RecordProps, options?: RecordOptions): void;
  /** The same for a record that was made elsewhere. */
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
  /** Takes back what a pointer has begun and not ended. */
  cancelPress: () => void;
  /** The display that a tool draws now. */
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
  /** Whether the tool gets nothing of what the pointer does. */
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
  /** Records what the mode has kept back, since undo and redo are about to begin. */
  settle?(): void;
  /** Makes the design what it would be if the mode ended now, unseen and unheard: the answer takes that back at once. */
  layDown?(): () => void;
  afterUndo?: (stack: HistoryStack, record: OperationRecord) => void;
  afterRedo?: (stack: HistoryStack, record: OperationRecord) => void;
}

export interface CanvasPlugins {
  readonly list: readonly CanvasPlugin[];
  register(plugin: CanvasPlugin): void;
  unregister(plugin: CanvasPlugin): void;
  find(name: string): CanvasPlugin | undefined;
  /** Whether any plugin has the hook: what it would be told may take long to make. */
  has(hook: PluginHook): boolean;
  /** Calls the hook of every plugin that has it, in the order of their registration. */
  call<H extends PluginHook>(hook: H, ...args: Parameters<PluginHooks[H]>): void;
  /** A message to all plugins. */
  notify(message: ChannelMessage): void;
}
