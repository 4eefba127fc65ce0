/*
 * Connects selecting, deleting, pasting and undoing to the contours that the plugin has split off
 * a path. The plugin gathers `paths` anew from the temporary layer at each read, so `selectScope`
 * is only a snapshot. It must be assigned again after each step that adds or removes contours, and
 * only once the plugin has finished that step.
 */
import { importRecords } from '../../commands/paste';
import type { Display } from '../../displays/display';
import type { DisplayPatch } from '../../vocab/display-json';
import { DisplayType } from '../../vocab/display-types';
import { TargetContainer } from '../../vocab/layout';
import { ToolMode } from '../../vocab/tools';
import { EditMode, type ModeOptions } from '../edit-mode';
import { CompoundPathEditPlugin, type CompoundPathOptions } from './compound-path-edit-plugin';
import { isPath } from './contours';

/** Moves, deletes and pastes the contours of a path. */
export class CompoundPathEditMode extends EditMode {
  override readonly takesPointer = false;
  override readonly curPlugin = new CompoundPathEditPlugin(this.context);

  override startMode(options: CompoundPathOptions): void {
    this.onUpdateNormalMode(ToolMode.SELECT);
    this.selected = [];
    this.selectScope = [];
    this.context.plugins.register(this.curPlugin);
    this.curPlugin.startEditModeAction(options);
    // Empty if the plugin was given no path, since it lists contours only while it has a target.
    this.selectScope = this.curPlugin.paths;
  }

  override endMode(options?: ModeOptions): void {
    this.curPlugin.endEditModeAction(options);
    this.context.plugins.unregister(this.curPlugin);
    this.selectScope = [];
    this.selected = [];
  }

  override layDown(): () => void {
    return this.curPlugin.layDown();
  }

  /**
   * Leaves out the path itself, which undo selects when it leads back into the edit. If a command then replaced the path,
   * the contours would belong to none.
   */
  override setSelected(displays: Display[]): void {
    this.selected = displays.filter((display) => isPath(display) && display !== this.curPlugin.target);
    this.context.selection.show(this.selected, []);
  }

  override removeSelected(): void {
    const { selected } = this;
    if (selected.length === 0) return;
    // Deselected before the contours are removed, so that the selection doesn't keep displays that
    // are gone. `setSelected` replaces the field, which is why the old list was put in a constant
    // first.
    this.setSelected([]);
    this.curPlugin.removePaths(selected);
    this.selectScope = this.curPlugin.paths;
  }

  override onDelete(): void {
    this.removeSelected();
  }

  override selectAll(): void {
    this.setSelected(this.curPlugin.paths);
  }

  override onPaste(data: DisplayPatch | DisplayPatch[]): void {
    // `flat` turns a single record and a list of records into the same form. Anything but a path
    // is dropped, as it couldn't be joined into the target.
    const records = [data].flat().filter(({ type }) => type === DisplayType.PATH);
    // The import neither records nor selects. `addPaths` makes the one record for the paste, and
    // the selection follows once the contours are in scope. New ids let a contour be pasted next
    // to the one it was copied from.
    const ids = importRecords(this.context, records, {
      createNewID: true,
      needRecord: false,
      autoSelected: false,
      container: TargetContainer.tempLayer,
      returnType: 'id',
    }) as string[];
    const pasted = this.context.scene.query({ scope: 'tempLayer', ids });
    this.curPlugin.addPaths(pasted);
    this.selectScope = this.curPlugin.paths;
    this.setSelected(pasted);
  }

  override afterUndo(): void {
    // Undo can bring back, remove or move contours without going through `addPaths` or
    // `removePaths`, so the path and the scope are brought up to date here.
    this.curPlugin.followContours();
    this.selectScope = this.curPlugin.paths;
  }

  override afterRedo(): void {
    this.afterUndo();
  }

  override onEsc(): void {
    this.setSelected([]);
    this.context.modes.updateSubEditMode(null, {});
  }

  override getCurModeEditDisplayId(): string | null {
    return this.curPlugin.actId || null;
  }
}
