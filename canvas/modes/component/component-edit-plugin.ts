/*
 * Brings one component to the fore, keeps a flat list of its parts and reports when that list
 * changes. Starting looks up the component, lists its parts, listens for new content and lifts it
 * through the `StageLight`; ending takes these steps back and clears the state. `actComponent`
 * tells whether an edit is running, so ending twice does no harm. Both steps can make a record
 * around an empty change, as it only marks that the edit was entered or left.
 */
import type { CanvasContext } from '../../core/canvas-context';
import type { CanvasPlugin } from '../../core/canvas-plugin';
import type { PointerInput } from '../../core/pointer-input';
import type { Display } from '../../displays/display';
import { hitTestDisplaysAtPoint } from '../../selection/picking';
import { DisplayType } from '../../vocab/display-types';
import { DrawEvent } from '../../vocab/events';
import type { ModeOptions } from '../edit-mode';
import { StageLight } from '../stage-light';

export type Component = Display & { getFlattenDisplay(): Display[] };

const NAME = 'component-edit-plugin';

/** Takes a component out of the design while its parts are edited. */
export class ComponentEditPlugin implements CanvasPlugin {
  readonly name = NAME;
  readonly type = NAME;
  actComponent: Component | null = null;
  children: Display[] = [];
  private readonly light: StageLight;

  constructor(
    private readonly context: CanvasContext,
    private readonly onLeave: () => void,
    private readonly onNewParts: () => void,
  ) {
    this.light = new StageLight(context);
  }

  get actId(): string {
    return this.actComponent?.id ?? '';
  }

  startEditModeAction({ target, willRecord }: ModeOptions & { target?: Display | string }): void {
    if (!target) return;
    const component = typeof target === 'string' ? this.context.scene.find(target) : target;
    // An id that isn't found gives undefined, which fails this check too. It throws before any
    // field is set, so no half-started edit remains in the plugin.
    if (component?.type !== DisplayType.COMPONENT) throw new Error('Target is not a KComponent');
    this.actComponent = component as Component;
    this.children = this.actComponent.getFlattenDisplay();
    // `followParts` is an arrow function in a field, so `this` is bound and the same function can
    // be passed to `off` at the end.
    component.on(DrawEvent.CONTENT_UPDATED, this.followParts);
    this.light
      .lift(component)
      .dim()
      .switchTransformer({ dragEnabled: false, rotateEnabled: false, scaleEnabled: false });
    // Entering is recorded only on request, whereas `endEditModeAction` records unless it is told
    // not to.
    if (willRecord) this.record([component, ...this.children]);
  }

  /** Undo, and every change of a prop, replace the component's parts. */
  private readonly followParts = (): void => {
    // The list is replaced before the callback, because the mode reads `children` inside it.
    this.children = this.actComponent?.getFlattenDisplay() ?? [];
    this.onNewParts();
  };

  endEditModeAction({ willRecord = true }: ModeOptions = {}): void {
    // Kept in a constant, as the field is already cleared when the record is made.
    const { actComponent } = this;
    if (!actComponent) return;
    actComponent.off(DrawEvent.CONTENT_UPDATED, this.followParts);
    this.light.restore();
    this.actComponent = null;
    this.children = [];
    if (willRecord) this.record([actComponent]);
  }

  layDown(): () => void {
    return this.light.lower();
  }

  /** Undoing this record needn't redraw anything, as entering and leaving the mode changes nothing visible. */
  private record([component, ...parts]: [Display, ...Display[]]): void {
    // With `willRecord: false` in its data, a start or end that is run with them makes no further
    // record.
    const flags = { willRecord: false, autoSelected: false, isByHistory: true, skipRedraw: true };
    const record = { data: Object.freeze({ ...flags, target: component.id }) };
    this.context.changes.run({ displays: [component, ...parts], record }, () => {});
  }

  isChildObject({ id }: Display): boolean {
    // Compares ids, so a part that was rebuilt under the same id still counts.
    return this.children.some((child) => child.id === id);
  }

  onViewportDoubleClick({ world }: PointerInput): void {
    // Without the check for a component, the list would be empty and each double click would count
    // as a miss.
    if (this.actComponent && hitTestDisplaysAtPoint(this.context, world, this.children).length === 0)
      this.onLeave();
  }
}
