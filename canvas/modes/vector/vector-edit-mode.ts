/*
 * Runs one editing session on the anchors of a path. `startMode` reads the contours into a new
 * `VectorNodeEditor`, the child tools and the commands here change that editor's state, and
 * `endMode` writes the result to the design as one recorded change. Changes between the pen and
 * node editing are requested through `context.modes`, also when they start inside the editor.
 * Commands such as deleting or changing the anchor type cancel an unfinished press first, so that
 * they work on a settled path.
 */
import type { PointerInput } from '../../core/pointer-input';
import type { Display } from '../../displays/display';
import { changeAnchorType } from '../../geometry/anchor-edits';
import { AnchorType } from '../../geometry/path-contours';
import { SubEditMode, ToolMode, VectorEditModel, VectorOperatorKind } from '../../vocab/tools';
import { EditMode, type ModeOptions } from '../edit-mode';
import { AnchorPointGraphic } from './anchor-point-graphic';
import { readContours, replaceByPath, swapForPath } from './edited-display';
import { EditorStage } from './editor-stage';
import {
  countAnchors,
  type EditorPath,
  type EditorPathInfo,
  readEditorPath,
  readPathInfo,
} from './path-info';
import { PenTool } from './pen-tool';
import { PointSnapping } from './point-snapping';
import { VectorEditorTool } from './vector-editor-tool';
import { isSegment, VectorNodeEditor } from './vector-node-editor';
import { VectorPlugin } from './vector-plugin';
import { enterRecord, exitRecord, type VectorSession } from './vector-records';
import { NOTHING_SELECTED, openEnd, sameContours, type VectorState } from './vector-state';
import type { VectorHost, VectorToolState } from './vector-tool-state';

/** In milliseconds. Waits this long before changing to the pen, in case a second press follows. */
const PEN_DELAY = 100;

export interface VectorOptions extends ModeOptions {
  /** A path or its id. Undefined for a new drawing. */
  display?: string | Display;
  /**
   * At the start, a missing mode means editing nodes. Later it means keeping the current mode.
   */
  mode?: VectorEditModel;
  /** The anchors that are selected at the start. */
  selectedIds?: readonly string[];
  tools?: VectorOperatorKind;
  /** If false, the design isn't changed. */
  saveChanged?: boolean;
  /** Only set by the history: the state to which undo or redo leads. */
  session?: VectorSession;
  /**
   * Takes precedence over `mode` and `selectedIds`.
   */
  state?: VectorState;
}

const TOOLS: Record<VectorEditModel, ToolMode> = { ADD: ToolMode.PEN, EDITOR: ToolMode.SELECT };

/** Edits the anchors of a path and draws new ones with the pen. The design is updated when the mode ends. */
export class VectorEditMode extends EditMode implements VectorHost {
  static override readonly id = SubEditMode.VECTOR_EDITOR;
  static override readonly children = [VectorEditorTool, PenTool];

  readonly host = this;
  readonly snapping = new PointSnapping(this.context);
  /**
   * Assigned by `startMode`, so it is still undefined before that, despite its type.
   */
  editor!: VectorNodeEditor;
  /** Empty, as anchors are no displays of the design. */
  override selectScope: Display[] = [];
  private stage!: EditorStage;
  private penTimer: ReturnType<typeof setTimeout> | undefined;

  override startMode({ display, session, state, willRecord = true, ...options }: VectorOptions): void {
    const { changes, config, plugins, scene, selection } = this.context;
    // A session from the history wins over `display`, even if its id is undefined, as it is for a
    // new drawing.
    const id = session ? session.displayId : typeof display === 'string' ? display : display?.id;
    const edited = id === undefined ? undefined : scene.find(id);
    // Undo and redo must reuse the lists of their session. `endMode` compares lists by identity,
    // so contours that were read again would count as a change.
    const initial = session?.initial ?? readContours(this.context, edited);
    const own = session ?? { displayId: edited?.id, initial };
    const mode = state?.mode ?? options.mode ?? VectorEditModel.EDITOR;
    const begun = state ?? { mode, lists: initial, selection: { ids: options.selectedIds ?? [] } };
    const color = edited?.layerColor ?? config.displayConfig.layerColor ?? '#000000';
    // Created before the tool changes, as hosts ask for it as soon as they hear of that.
    this.editor = new VectorNodeEditor(this.context, own, begun, color);
    this.onUpdateNormalMode(TOOLS[mode]);
    this.curPlugin = new VectorPlugin(this, this.context);
    plugins.register(this.curPlugin);
    selection.show([], []);
    if (willRecord) {
      const displays = edited ? [edited] : [];
      const record = enterRecord(this.context, own, begun);
      // The change itself is empty, as opening the editor leaves the design alone. It is run for
      // its record, whose undo closes the editor and whose redo opens it at `begun`.
      changes.run({ type: 'vector_editor_enter', displays, record }, () => {});
    }
    this.stage = new EditorStage(this.context, edited);
    this.stage.open();
    if (mode === VectorEditModel.EDITOR) {
      this.editor.track('parseNode', { pointCount: countAnchors(initial) });
    }
    // Puts the anchors selected at the start into the canvas's selection, so it must follow the
    // clearing above.
    this.editor.restore(begun);
    this.enterChild(mode);
  }

  /**
   * Without a state, a change of mode replaces the selection by `selectedIds`, or by nothing if
   * they are missing. If the mode stays the same, only the cancelling and a given state have an
   * effect, and `tools` is ignored.
   */
  override updateMode({ mode, selectedIds = [], state, tools, willRecord = true }: VectorOptions): void {
    const { editor } = this;
    this.cancel();
    const next = state?.mode ?? mode ?? editor.state.mode;
    const isOther = next !== editor.state.mode;
    if (state) editor.settle(state);
    else if (isOther) editor.show({ mode: next, selection: { ids: selectedIds } });
    if (!isOther) return;
    // Set at each change of mode, so cutting ends unless the caller asks for it again.
    editor.isCutting = tools === VectorOperatorKind.Cutting;
    // The editor already has its new mode here. If the plugin hears of the select tool now,
    // `putPenAway` finds no pen and does nothing.
    this.onUpdateNormalMode(TOOLS[next]);
    this.enterChild(next);
    if (state) return;
    // `show` doesn't report the selection to the canvas. `record` does so at its end, so the
    // unrecorded case needs `select`.
    if (willRecord) editor.record('MODEL_EXCHANGE', { tools });
    else editor.select(editor.state.selection);
  }

  override endMode({ saveChanged = true, willRecord = true, autoSelected = true }: VectorOptions = {}): void {
    const { context, editor, stage } = this;
    const { display } = stage;
    const { changes, events, plugins, selection } = context;
    const { lists, mode } = editor.state;
    const isPen = mode === VectorEditModel.ADD;
    const update = [{ id: display?.id }];
    const data = { name: isPen ? 'vectorAdd' : 'vectorEditor', stage: 'beforeEnd', data: { update } };
    events.emit('MESSAGE_TO_MAIN', { eventName: 'OPERATION_EXEC', data });
    selection.show([], []);
    stage.close();
    // The plugin answers a change to the select tool by putting the pen away, so it is
    // unregistered before the tool is set back.
    plugins.unregister(this.curPlugin!);
    this.onUpdateNormalMode(ToolMode.SELECT);
    // When the history closes the editor, it passes false: the design is then neither changed nor
    // recorded here.
    if (!saveChanged) return;

    let saved = display;
    const record = exitRecord(context, editor.session, editor.state);
    // A function, because `saved` is reassigned within the change. For a new drawing it gives an
    // empty list before, and the created path afterwards.
    const displays = () => (saved ? [saved] : []);
    changes.run({ type: 'vector_editor_exit', displays, needRecord: willRecord, record }, () => {
      // Compared by identity. Undoing every step brings back the very lists of the start, and then
      // the display isn't replaced.
      if (lists !== editor.session.initial) saved = replaceByPath(context, display, lists);
      if (saved && autoSelected) selection.show([saved], []);
    });
    if (isPen) editor.track('exitVectorDraw');
  }

  override layDown(): () => void {
    const { context, editor, stage } = this;
    const { lists } = editor.state;
    // Unchanged lists need no swap, so there is nothing for the returned function to take back.
    return lists === editor.session.initial ? () => {} : swapForPath(context, stage.display, lists);
  }

  override exit(): void {
    // Cancels an unfinished press, which must not change the path.
    this.cancel();
    super.exit();
  }

  /** Called by undo and redo inside of the editor. */
  replay(state: VectorState): void {
    this.cancel();
    this.editor.settle(state);
  }

  /**
   * Looks two levels down: the current tool, then its current step. If either is missing, nothing
   * is pressed.
   */
  private get isPressed(): boolean {
    return !!(this.current?.current as VectorToolState | undefined)?.isPressed;
  }

  /**
   * A second press within the delay may belong to a double click, so the pen isn't taken.
   */
  override onPointerDown(): void {
    this.forgetPen();
  }

  override onCancel(): void {
    this.forgetPen();
  }

  /**
   * Drops an earlier timer first, so at most one is waiting. None is started unless a single open
   * end is selected.
   */
  offerPen(): void {
    this.forgetPen();
    if (openEnd(this.editor.state)) this.penTimer = setTimeout(() => this.takePen(), PEN_DELAY);
  }

  private takePen(): void {
    const { mode, selection } = this.editor.state;
    // Checked again, as the mode or the selection may have changed during the delay.
    if (mode === VectorEditModel.ADD || !openEnd(this.editor.state)) return;
    // The ids are passed on because a change of mode otherwise clears the selection, and the pen
    // would have no end to continue from.
    this.change({ mode: VectorEditModel.ADD, selectedIds: selection.ids });
  }

  forgetPen(): void {
    clearTimeout(this.penTimer);
  }

  /** Changed through the canvas, which tells its host. */
  private change(options: VectorOptions): void {
    this.context.modes.updateSubEditMode(SubEditMode.VECTOR_EDITOR, options);
  }

  private leave(): void {
    this.context.modes.updateSubEditMode(null, {});
  }

  onDoubleClick(input: PointerInput): void {
    const { editor } = this;
    // Ignores the double click that has opened the editor, and double clicks with the pen.
    if (!this.isPressed || editor.isCutting || editor.state.mode === VectorEditModel.ADD) return;
    // Looked up before cancelling, which can return the path to its shape before the press.
    const hit = editor.hit(input);
    this.cancel();
    if (!hit) {
      editor.track('doubleClickEnd');
      this.leave();
    } else if (!isSegment(hit)) this.toggleSmooth(hit.id);
  }

  /**
   * Selects the anchor alone first, as `updateAnchorType` works on the selection. Any type but the
   * mirrored one becomes mirrored, and only that one becomes straight.
   */
  private toggleSmooth(id: string): void {
    const anchor = this.editor.state.lists.flatMap(({ anchors }) => anchors).find((other) => other.id === id);
    const isSmooth = anchor?.cpType === AnchorType.MIRROR_ANGLE_AND_LENGTH;
    const type = isSmooth ? AnchorType.STRAIGHT : AnchorType.MIRROR_ANGLE_AND_LENGTH;
    this.editor.select({ ids: [id] });
    this.updateAnchorType(type);
    this.editor.track('anchorTypeChanged', { type });
  }

  /** With the Escape key, the selection is cleared first, and the next press closes the editor. */
  override onEsc(event?: { isHotKey?: boolean }): void {
    const { editor } = this;
    // Takes back one thing per call: a press, then the pen, then the selection, then the editor
    // itself. Without `isHotKey`, a selection doesn't delay closing.
    if (this.isPressed) this.cancel();
    else if (editor.state.mode === VectorEditModel.ADD) this.putPenAway();
    else if (event?.isHotKey && editor.state.selection.ids.length > 0) editor.select(NOTHING_SELECTED);
    else this.leave();
  }

  /** Changes from the pen to editing the nodes that were drawn. */
  putPenAway(): void {
    const { lists, mode } = this.editor.state;
    if (mode !== VectorEditModel.ADD) return;
    // Without any contour there are no nodes to edit, so the editor closes instead.
    if (lists.length === 0) this.leave();
    else this.change({ mode: VectorEditModel.EDITOR });
  }

  override setSelected(displays: Display[]): void {
    const { editor } = this;
    if (editor.isCutting && displays.length > 0) return;
    const { lists, selection } = editor.state;
    const ids = displays.flatMap((display) =>
      display instanceof AnchorPointGraphic && display.type === 'ANCHOR_POINT' ? display.anchorId : [],
    );
    // The pen needs the selected end, as it continues there.
    if (ids.length === 0 && editor.state.mode === VectorEditModel.ADD) return;
    // The new ids replace the old ones, but stay on the contours selected so far. With an anchor
    // of contour A selected, a frame around one anchor of A and one of B selects only the one of
    // A.
    editor.select(ids.length > 0 ? { ids: sameContours(lists, selection.ids, ids) } : NOTHING_SELECTED);
  }

  override getSelected(): Display[] {
    return [...this.context.selection.displays];
  }

  override selectAll(): void {
    const { lists, mode } = this.editor.state;
    // The pen continues from a single selected anchor, which selecting all would take away.
    if (mode === VectorEditModel.ADD) return;
    this.editor.select({ ids: lists.flatMap(({ anchors }) => anchors.map(({ id }) => id)) });
  }

  override removeSelected(): void {
    this.cancel();
    this.editor.removeSelectedGraphics();
  }

  override onDelete(): void {
    this.removeSelected();
  }

  override getCurModeEditDisplayId(): string | null {
    // The stage is missing before the start, and its display for a new drawing. Both give null.
    return this.stage?.display?.id ?? null;
  }

  updateAnchorType(type: AnchorType): void {
    this.cancel();
    const { editor } = this;
    const { lists, selection } = editor.state;
    if (selection.ids.length === 0) return;
    // Leaves out the slot, so a selected handle gives way to its anchor. Must precede `record`,
    // which stores the state that is shown.
    editor.show({ lists: changeAnchorType(lists, selection.ids, type), selection: { ids: selection.ids } });
    editor.record('UPDATE');
  }

  toggleTools({ name, args }: { name: string; args?: { available?: boolean } }): void {
    if (name === VectorOperatorKind.Cutting) this.toggleCutting(!!args?.available);
  }

  private toggleCutting(isOn: boolean): void {
    const { editor } = this;
    this.cancel();
    if (isOn && editor.state.mode === VectorEditModel.ADD) {
      // `updateMode` turns on cutting and clears the selection as part of this change.
      this.change({ mode: VectorEditModel.EDITOR, tools: VectorOperatorKind.Cutting });
    }
    editor.isCutting = isOn;
    // Points can't be hit while cutting, so none stays selected.
    if (isOn) editor.select(NOTHING_SELECTED);
    this.context.surface.setCursor(isOn ? 'cutting' : 'default');
  }

  getCurEditorPathInfo(): EditorPathInfo {
    return readPathInfo(this.editor.state.lists);
  }

  /** Shows another path without recording it, as a slider may cause many changes. Returns the number of anchors. */
  updateCurEditorPath(path: EditorPath): number {
    this.cancel();
    const lists = readEditorPath(path, this.context.services.newId);
    this.editor.restore({ ...this.editor.state, lists, selection: NOTHING_SELECTED });
    return countAnchors(lists);
  }

  /**
   * Records the path that `updateCurEditorPath` showed last. Those calls leave the last recorded
   * state alone, so a single undo returns to the path before the first of them, even after twenty
   * slider steps.
   */
  recordSimplifyPathLog(simplifiedNodes: unknown): void {
    this.editor.record('SIMPLIFY_POINT', { simplifiedNodes });
  }
}
