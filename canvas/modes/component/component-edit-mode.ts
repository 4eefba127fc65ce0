/*
 * Lets the user hover over and select the parts of one component. The plugin supplies the parts;
 * `selectScope` takes over its list and bounds each hit test and selection made here. Starting
 * registers the plugin, hands it the component and then reads the parts. When the component's
 * content changes, the plugin calls back into `followParts`, which reads them again. Ending resets
 * the highlights, lets the plugin put the component back and empties both the scope and the
 * selection.
 */
import type { PointerInput } from '../../core/pointer-input';
import type { Display } from '../../displays/display';
import type { Point } from '../../geometry/types';
import { GuideLineMessage } from '../../plugins/guide-lines';
import { getMinAreaElement, hitTestDisplaysAtPoint } from '../../selection/picking';
import { ToolMode } from '../../vocab/tools';
import { EditMode, type ModeOptions } from '../edit-mode';
import { ComponentEditPlugin } from './component-edit-plugin';

interface StartOptions extends ModeOptions {
  target?: Display | string;
  /** The place of the double click, in the world. The part that lies there is selected at once. */
  enterPoint?: Point;
}

type Highlighted = Display & { highlightBound?(): void; reset?(): void };

/** Selects parts of a component. All parts with the same process are selected together. */
export class ComponentEditMode extends EditMode {
  override readonly takesPointer = false;
  /**
   * The plugin calls the first function after a double click that hits no part, and the second
   * once it has a new list of parts.
   */
  override readonly curPlugin = new ComponentEditPlugin(
    this.context,
    () => this.onEsc(),
    () => this.followParts(),
  );
  override selectScope: Display[] = [];
  /**
   * The displays that are highlighted now, so that these same ones can be reset later, even if the
   * scope has changed by then.
   */
  curPointerOverTarget: Highlighted[] = [];

  override startMode({ enterPoint, ...options }: StartOptions): void {
    this.onUpdateNormalMode(ToolMode.SELECT);
    const { plugins } = this.context;
    plugins.register(this.curPlugin);
    this.switchHelpers(false);
    this.context.selection.show([], []);
    // This call fills the plugin's `children`, so the scope can only be read after it. The hit
    // test and `setSelected` below depend on the scope in turn.
    this.curPlugin.startEditModeAction(options);
    this.selectScope = this.curPlugin.children;
    const entered =
      enterPoint && getMinAreaElement(hitTestDisplaysAtPoint(this.context, enterPoint, this.selectScope));
    if (entered) this.setSelected([entered]);
  }

  private followParts(): void {
    this.selectScope = this.curPlugin.children;
    this.resetPointerOverTarget();
    // Parts are compared as objects, so one that was replaced drops out even if its successor
    // looks the same. If three were selected and one was replaced, two are left and are shown
    // again; if all three are still there, the selection isn't touched.
    const left = this.selected.filter((part) => this.selectScope.includes(part));
    if (left.length < this.selected.length) this.setSelected(left);
  }

  override endMode(options?: ModeOptions): void {
    this.resetPointerOverTarget();
    this.curPlugin.endEditModeAction(options);
    this.context.plugins.unregister(this.curPlugin);
    this.switchHelpers(true);
    this.selectScope = [];
    this.selected = [];
    this.context.selection.show([], []);
  }

  override layDown(): () => void {
    return this.curPlugin.layDown();
  }

  /** Switches the guide lines and the handle that bends texts. */
  private switchHelpers(isOn: boolean): void {
    const { plugins } = this.context;
    plugins.notify({ eventName: GuideLineMessage.TOGGLE_GUIDE_LINE_ENABLED, data: isOn });
    plugins.notify({ eventName: 'TEXT_CURVE_CHANGE_VISIBLE', data: isOn });
  }

  /** The displays, with all other parts that have the same processes. */
  private sameProcess(displays: readonly Display[]): Display[] {
    // Missing ids are left out of the set. Otherwise picking one part without a process would
    // select all others without one. If A and B have process 7 and C has none, picking A gives A
    // and B, while picking C gives C alone.
    const processes = new Set(displays.map(({ processId }) => processId).filter((id) => id !== undefined));
    return this.selectScope.filter((part) => displays.includes(part) || processes.has(part.processId!));
  }

  override setSelected(displays: Display[]): void {
    const parts = displays.filter((display) => this.selectScope.includes(display));
    this.selected = this.sameProcess(parts);
    this.context.selection.show(this.selected, []);
  }

  /**
   * Only clears the selection. The parts stay in the component.
   */
  override removeSelected(): void {
    if (this.selected.length > 0) this.setSelected([]);
  }

  override onEsc(): void {
    this.setSelected([]);
    // The empty options matter: the plugin then falls back to its default, so leaving is recorded.
    this.context.modes.updateSubEditMode(null, {});
  }

  override getCurModeEditDisplayId(): string | null {
    return this.curPlugin.actId || null;
  }

  /** Only for a mouse, as a finger can't hover. */
  override onPointerMove({ pointerType, world }: PointerInput): void {
    if (pointerType !== 'mouse') return;
    this.onPointerOverTarget(
      getMinAreaElement(hitTestDisplaysAtPoint(this.context, world, this.selectScope)),
    );
  }

  override onPointerOverTarget(display?: Display): void {
    // While the pointer stays within a highlighted group, nothing is done. Without this, each move
    // would reset and highlight the same parts again.
    if (display && this.curPointerOverTarget.includes(display)) return;
    this.resetPointerOverTarget();
    if (!display) return;
    this.curPointerOverTarget = this.sameProcess([display]);
    for (const part of this.curPointerOverTarget) part.highlightBound?.();
  }

  resetPointerOverTarget(): void {
    // `splice(0)` empties the list and returns what was in it, so a second call finds nothing to
    // reset. Parts without a parent are no longer on the canvas and are skipped.
    for (const part of this.curPointerOverTarget.splice(0)) if (part.parent) part.reset?.();
  }
}
