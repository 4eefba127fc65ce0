import type { Change } from '../../core/canvas-context';
import type { CanvasPlugin } from '../../core/canvas-plugin';
import type { ChannelMessage } from '../../core/channels';
import type { BitmapDisplay } from '../../displays/bitmap/bitmap-display';
import { getMaskObject, type Outlined } from '../../displays/bitmap/bitmap-mask';
import type { Display } from '../../displays/display';
import { rememberTransform } from '../../displays/transforms';
import { ToolMode } from '../../vocab/tools';
import { EditMode, type ModeOptions } from '../edit-mode';
import { rememberStanding, StageLight } from '../stage-light';
import { MaskPreview } from './mask-preview';
import { canBeMask, canHaveMask, embedMask, isMaskOverlap, sharedGroupTag, takeMaskOut } from './masks';

const LAYER_ALPHA = 0.05;

type Standing = Pick<Display, 'groupTag' | 'zOrder'>;

export interface BitmapMaskOptions extends ModeOptions {
  /** The ids of the picture and of the shape. */
  target?: string;
  maskId?: string;
  /** "create" for a new mask, "update" for an existing one. */
  type?: 'create' | 'update';
  /** The place of both in the order and their groups before the edit. Set by the history. */
  standing?: { bitmap: Standing; mask: Standing };
  /** At the end, the shape becomes a display of its own. */
  isReleased?: boolean;
}

export interface BitmapMaskEditing {
  type: 'create' | 'update';
  bitmap: BitmapDisplay;
  mask: Outlined;
}

const standingOf = ({ groupTag, zOrder }: Display): Standing => ({ groupTag, zOrder });
/** The place in the order and the group for a released mask, which are those of its picture. */
const besides = (bitmap: Display): Standing => ({ ...standingOf(bitmap), groupTag: sharedGroupTag(bitmap) });
/** Messages after which picture and mask may look different, apart from drags. */
const CHANGES: readonly string[] = ['UNDO', 'REDO', 'DISPLAY_ATTR_CHANGED'];

/**
 * The edit of a mask. Meanwhile the picture and its mask are separate displays above the design, and can be moved
 * independently.
 */
export class BitmapMaskMode extends EditMode {
  override readonly takesPointer = false;
  override selectScope: Display[] = [];
  bitmapMaskEditing?: BitmapMaskEditing;
  private readonly light = new StageLight(this.context);
  private standing!: { bitmap: Standing; mask: Standing };
  private preview?: MaskPreview;
  override readonly curPlugin: CanvasPlugin = {
    name: 'bitmapMaskPlugin',
    type: 'build-in',
    onTransformerChange: () => this.preview?.follow(),
    onTransformerCommit: () => this.preview?.follow(),
    onMessage: ({ eventName }: ChannelMessage) => {
      if (CHANGES.includes(eventName)) this.preview?.follow();
    },
  };

  override startMode({
    target,
    maskId,
    type = 'update',
    willRecord = true,
    standing,
  }: BitmapMaskOptions): void {
    const { changes, plugins, scene, selection, view } = this.context;
    const bitmap = target ? scene.find(target) : undefined;
    const found = canHaveMask(bitmap) ? (getMaskObject(bitmap) ?? (maskId && scene.find(maskId))) : undefined;
    if (!canHaveMask(bitmap) || !found || !canBeMask(found)) return;
    this.onUpdateNormalMode(ToolMode.BITMAP_MASK);
    selection.show([], []);
    const own = {
      bitmap: standingOf(bitmap),
      mask: type === 'update' ? besides(bitmap) : standingOf(found),
    };
    this.standing = standing ?? own;
    this.bitmapMaskEditing = { type, bitmap, mask: found };
    const change: Change = { type: 'bitmap_mask_enter', displays: [bitmap, found], needRecord: willRecord };
    const cmd = type === 'create' ? 'BuildAndStartEditMask' : 'StartEditMask';
    const record = { cmd, data: this.describe(type === 'create') };
    changes.run({ ...change, record }, () => {
      const mask = takeMaskOut(bitmap) ?? found;
      this.light.lift(bitmap, this.standing.bitmap.zOrder).dim(LAYER_ALPHA);
      view.tempLayer.addChild(mask);
      // Without groups, as members of the same group would be selected together.
      Object.assign(bitmap, { groupTag: '', zOrder: 0 });
      Object.assign(mask, { groupTag: '', zOrder: 1 });
      mask.parseJSON({ visible: true, visibleState: true, enableTransform: true, lockState: false });
    });
    this.selectScope = [bitmap, found];
    this.preview = new MaskPreview(this.context, bitmap, found);
    plugins.register(this.curPlugin);
  }

  override endMode({ willRecord = true, autoSelected = true, isReleased }: BitmapMaskOptions = {}): void {
    const { bitmapMaskEditing: editing, context } = this;
    if (!editing) return;
    const { changes, events, id: canvasId, modes, plugins, scene, selection } = context;
    // Cancels a drag before the mask is put back into the picture, while its old place is still valid.
    modes.cancelPress();
    const { bitmap, mask } = editing;
    plugins.unregister(this.curPlugin);
    this.preview?.destroy();
    this.preview = undefined;
    this.bitmapMaskEditing = undefined;
    this.selectScope = [];
    selection.show([], []);
    this.onUpdateNormalMode(ToolMode.SELECT);
    // Undo may have removed one of them.
    if (bitmap.destroyed || mask.destroyed) {
      this.light.restore();
      return;
    }
    const own = scene.record(mask);
    let isFree = false;
    const work = () => {
      isFree = this.putTogether(editing, () => this.light.restore(), isReleased);
      if (autoSelected) selection.show([bitmap], []);
    };
    const displays = () => (isFree ? [bitmap, mask] : [bitmap]);
    const record = () => ({
      ...context.history.snapshot(displays()),
      // Includes the mask, so that undoing this restores it.
      curIDs: new Set([bitmap.id, mask.id]),
      allIDs: new Set(context.scene.all().map(({ id }) => id)),
      cmd: isFree ? 'EndEditAndReleaseMask' : 'EndEditMask',
      data: this.describe(isFree, editing),
    });
    changes.run({ displays, attributes: 'all', needRecord: willRecord, record }, work);
    // For the host, a mask isn't a display of the design.
    if (isFree) scene.announceAdded([mask], { formHistory: !willRecord });
    else events.emit('DISPLAYS_REMOVED', [own], { canvasId });
  }

  /**
   * Puts the mask into the picture. If it lies beside the picture, it would hide all of it, so it becomes a display of its
   * own.
   */
  private putTogether(
    { bitmap, mask }: BitmapMaskEditing,
    putBack: () => void,
    isReleased?: boolean,
  ): boolean {
    const { scene, view } = this.context;
    embedMask(bitmap, mask);
    const isFree = isReleased ?? !isMaskOverlap(bitmap);
    if (isFree && takeMaskOut(bitmap)) view.displayLayer.addChild(mask);
    putBack();
    Object.assign(bitmap, this.standing.bitmap);
    if (isFree) Object.assign(mask, this.standing.mask);
    scene.refreshAttributes(isFree ? [bitmap, mask] : [bitmap]);
    scene.renumber();
    // The user may have grouped the two meanwhile.
    scene.dropUnusedGroups();
    return isFree;
  }

  override layDown(): () => void {
    const { bitmapMaskEditing: editing } = this;
    if (!editing || editing.bitmap.destroyed || editing.mask.destroyed) return () => {};
    const { bitmap, mask } = editing;
    const { tempLayer } = this.context.view;
    const restore = [rememberTransform(mask), rememberStanding(mask), rememberStanding(bitmap)];
    const at = tempLayer.getChildIndex(mask);
    let lift = () => {};
    const isFree = this.putTogether(editing, () => {
      lift = this.light.lower();
    });
    return () => {
      if (!isFree) takeMaskOut(bitmap);
      lift();
      tempLayer.addChildAt(mask, at);
      for (const step of restore) step();
    };
  }

  /** The options with which undo and redo enter and leave the mode again. */
  private describe(isReleased: boolean, { type, bitmap, mask } = this.bitmapMaskEditing!) {
    return Object.freeze({
      willRecord: false,
      autoSelected: false,
      isByHistory: true,
      target: bitmap.id,
      maskId: mask.id,
      type,
      isReleased,
      standing: this.standing,
    });
  }

  override setSelected(displays: Display[]): void {
    this.selected = displays.filter((display) => this.selectScope.includes(display));
    this.context.selection.show(this.selected, []);
  }

  /** Only deselects, as the edit needs both displays. */
  override removeSelected(): void {
    this.setSelected([]);
  }

  override afterUndo(): void {
    this.preview?.follow();
  }

  override afterRedo(): void {
    this.preview?.follow();
  }

  override onEsc(): void {
    this.context.modes.updateSubEditMode(null, {});
  }

  override getCurModeEditDisplayId(): string | null {
    return this.bitmapMaskEditing?.bitmap.id ?? null;
  }
}
