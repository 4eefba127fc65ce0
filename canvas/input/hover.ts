/*
 * Turns pointer inputs into a list of highlighted displays and reports its changes as
 * DISPLAYS_HOVER_CHANGED. An input arrives in follow, which either drops the highlight or picks
 * the display below the pointer and passes it, with its group, to show. The list in displays is
 * the state that all steps share: it tells whether a move changes anything, and what has to be
 * reset later.
 */
import { displayItem, mergeGroups } from '../commands/layer-tree';
import type { CanvasContext, CanvasHover } from '../core/canvas-context';
import type { PointerInput } from '../core/pointer-input';
import { isGroupTag } from '../core/tables';
import type { Display } from '../displays/display';
import { displaysBelow, pickAt } from '../selection/select';
import { SubEditMode, ToolMode } from '../vocab/tools';

/** Members that only displays with a highlight have. */
type Lit = Display & { highlightBound?(): void; reset?(): void };

const RIGHT_BUTTON = 2;
const SELECTING_TOOLS: readonly unknown[] = [ToolMode.SELECT, ToolMode.BITMAP_MASK];
const HOVERING_MODES: readonly unknown[] = [undefined, SubEditMode.COMPOUND_PATH_EDIT];

/** Highlights what a press would select. Does nothing for a finger, which can't point without pressing. */
export class Hover implements CanvasHover {
  displays: readonly Display[] = [];
  penetrable: readonly Display[] = [];
  private isPressed = false;

  constructor(private readonly context: CanvasContext) {}

  follow(input: PointerInput): void {
    if (input.phase !== 'move') {
      this.isPressed = input.phase === 'down';
      if (input.phase === 'down' && input.button === RIGHT_BUTTON) {
        // Taken at the press and not touched by the clear below, so the list can still be read
        // after the button is up.
        this.penetrable = displaysBelow(this.context, input.world);
      }
      this.clear();
      return;
    }
    if (this.isPressed || input.pointerType === 'touch') return;
    const display = this.isWanted(input) ? pickAt(this.context, input.world) : undefined;
    // A selected display gets no highlight. One that is already in the list changes nothing, so
    // moving between two members of a group sends no event.
    if (!display || this.context.selection.displays.includes(display)) this.clear();
    else if (!this.displays.includes(display)) this.show(this.groupOf(display));
  }

  private isWanted({ isInView = true }: PointerInput): boolean {
    const { config, modes, view } = this.context;
    const { enableHover = true } = modes.curSubEditMode?.curPlugin?.globalConf?.() ?? {};
    return (
      isInView &&
      !view.isDragMode &&
      enableHover &&
      config.pointer.hoverEnabled &&
      SELECTING_TOOLS.includes(modes.curMode) &&
      HOVERING_MODES.includes(modes.curSubEditModeName)
    );
  }

  private groupOf(display: Display): Display[] {
    if (!isGroupTag(display.groupTag)) return [display];
    return this.context.selection.targets().filter(({ groupTag }) => groupTag === display.groupTag);
  }

  show(displays: readonly Display[]): void {
    // Has to come before the list is replaced, as it resets the displays of the old one.
    this.unlight();
    this.displays = displays;
    this.highlight();
    const { events } = this.context;
    if (events.listenerCount('DISPLAYS_HOVER_CHANGED') === 0) return;
    events.emit('DISPLAYS_HOVER_CHANGED', mergeGroups(this.context, displays.map(displayItem)));
  }

  highlight(): void {
    for (const display of this.displays as readonly Lit[]) display.highlightBound?.();
  }

  clear(): void {
    // Without this, each move over empty ground would send another empty list.
    if (this.displays.length === 0) return;
    this.unlight();
    this.displays = [];
    this.context.events.emit('DISPLAYS_HOVER_CHANGED', []);
  }

  private unlight(): void {
    // A display may have been destroyed while it was still in the list.
    for (const display of this.displays as readonly Lit[]) if (!display.destroyed) display.reset?.();
  }
}
