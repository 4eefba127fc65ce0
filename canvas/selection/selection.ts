/*
 * Holds the selected displays and group tags of a canvas and tells the rest of the program about
 * changes. Requests enter through select, which either hands them to the active sub-edit mode or
 * passes them to show. That stores the new state and then reports it to the transformer, the event
 * listeners and the plugins, in this order. The same class also decides which displays can be
 * selected at all and builds the data record that listeners can ask for.
 */
import type { CanvasContext, CanvasSelection } from '../core/canvas-context';
import type { SelectionPayload } from '../core/canvas-events';
import type { DisplayQueryOptions } from '../core/canvas-options';
import { canCombine, type SelectedData } from '../core/selected-data';
import { isGroupTag } from '../core/tables';
import type { Display } from '../displays/display';
import type { DisplayPatch } from '../vocab/display-json';
import { SelectionTransformer } from './transformer/selection-transformer';
import { selectionUnits } from './units';
import { warmUpPicking } from './warm-up';

const NOTHING: readonly Display[] = [];

/** Which displays are selected, and which groups as a whole. */
export class Selection implements CanvasSelection {
  readonly transformer: SelectionTransformer;
  lastKey = '';
  isMulti = false;
  isPickedOneByOne = false;
  readonly area: CanvasSelection['area'];
  drag: CanvasSelection['drag'];
  /**
   * Replaced on each change and not altered in place, so a list handed out earlier keeps its
   * content.
   */
  private selected = NOTHING;
  private selectedTags: readonly string[] = [];

  constructor(private readonly context: CanvasContext) {
    this.area = { isActive: context.options.selectorConfig?.active ?? true, selects: true };
    this.transformer = new SelectionTransformer(context);
    context.surface.stage.addChild(this.transformer);
    warmUpPicking(context);
  }

  get displays(): readonly Display[] {
    return this.selected;
  }

  get ids(): string[] {
    return this.selected.map(({ id }) => id);
  }

  get groupTags(): readonly string[] {
    return this.selectedTags;
  }

  /**
   * Drops whatever isn't a group tag. Setting tags reports nothing; listeners learn of it with the
   * next show.
   */
  set groupTags(tags: readonly string[]) {
    this.selectedTags = tags.filter(isGroupTag);
  }

  /** In a sub-edit mode, that decides what is selected. */
  select(displays: readonly Display[], groupTags?: readonly string[]): void {
    const { curSubEditMode } = this.context.modes;
    // The mode gets its own copy of the displays, and the group tags are not passed on.
    if (curSubEditMode) curSubEditMode.setSelected([...displays]);
    else this.show(displays, groupTags);
  }

  /**
   * Omitted tags leave the current ones in place, but an empty selection clears them in any case.
   * The tags are settled before the plugins are called, while the displays are replaced only after
   * that call.
   */
  show(displays: readonly Display[], groupTags?: readonly string[]): void {
    const { plugins, scene } = this.context;
    if (groupTags) this.groupTags = groupTags;
    if (displays.length === 0) this.selectedTags = [];
    plugins.call('setGroupSelection', this.selectedTags, scene.groupMap);
    this.selected = displays.length === 0 ? NOTHING : [...displays];
    this.report();
  }

  clear(): void {
    // An empty selection is not reported again, but a sub-edit mode is still told to clear.
    if (this.selected.length > 0 || this.context.modes.curSubEditMode) this.select([]);
  }

  /**
   * Removes destroyed displays without asking a sub-edit mode, and reports only if there were
   * some. A group tag survives as long as one selected display still carries it.
   */
  dropDestroyed(): void {
    if (!this.selected.some(({ destroyed }) => destroyed)) return;
    this.selected = this.selected.filter(({ destroyed }) => !destroyed);
    const left = new Set(this.selected.map(({ groupTag }) => groupTag));
    this.selectedTags = this.selectedTags.filter((tag) => left.has(tag));
    this.report();
  }

  private report(): void {
    const { events, plugins } = this.context;
    // The transformer comes first, because the payload takes the group's box from it.
    this.transformer.setSelection(this.selected);
    events.emit('SELECT_OBJECT', this.payload());
    plugins.call('onTransformerSelect', this.transformer);
  }

  targets(options: DisplayQueryOptions = {}): Display[] {
    const { config, modes, scene } = this.context;
    const { selectScope = 'displayLayer', modeConfig } = modes.curSubEditMode ?? {};
    // A mode can supply the list of displays itself; it is returned as it is, and the options
    // don't apply.
    if (typeof selectScope !== 'string') return selectScope;
    // With lockSelectEnabled, locked displays stay in even if the caller asks to exclude them.
    const excludeLock = options.excludeLock && !config.pointer.lockSelectEnabled;
    return scene.query({ ...modeConfig, ...options, excludeLock, scope: selectScope });
  }

  data(options: { texture?: boolean } = {}): SelectedData {
    const { id: canvasId, scene } = this.context;
    const selectedJSON = this.selected.map((display) => scene.record(display, options));
    return {
      canvasId,
      selectedJSON,
      isGroup: this.selectedTags.length > 0,
      groupNum: this.selectedTags.length,
      selectedLength: selectionUnits(
        this.selected,
        this.selected.map(({ groupTag }) => groupTag),
      ).length,
      groupJSON: this.groupRecord(selectedJSON),
      bitmapMask: this.context.modes.bitmapMaskState,
    };
  }

  /**
   * For a single display, its own record fills in the details, but position, size and angle still
   * come from the transformer's box. For none or several, the box stands alone.
   */
  private groupRecord(records: DisplayPatch[]): DisplayPatch {
    const box = this.transformer.groupJSON;
    if (records.length !== 1) return box;
    const { x: _x, y: _y, width: _width, height: _height, angle: _angle, ...own } = records[0]!;
    return { ...box, ...own };
  }

  payload(options?: { texture?: boolean }): SelectionPayload {
    return {
      // Built only when a listener calls it, so it describes the selection at that time, which may
      // have changed since the event.
      getData: () => {
        const { canUndo: enableUndo, canRedo: enableRedo } = this.context.history;
        return { ...this.data(options), enableUndo, enableRedo, enableCombine: canCombine(this.selected) };
      },
    };
  }
}
