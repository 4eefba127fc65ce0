/*
 * Splits a bitmap display into ink channels and puts one tinted bitmap for each channel in its
 * place. The new bitmaps take over the record of the source, apart from its identity and image
 * adjustments. Adding them, grouping them and removing the source happen inside one recorded
 * change, so a single undo reverses everything.
 */
import type { CanvasContext } from '../../core/canvas-context';
import { removeDisplays } from '../../core/remove-displays';
import { isGroupTag } from '../../core/tables';
import { BitmapDisplay } from '../../displays/bitmap/bitmap-display';
import { copiedMask } from '../../displays/bitmap/copied-mask';
import { separateCmykChannels } from '../../displays/bitmap/effects/halftone';
import { loadInkProfile } from '../../displays/bitmap/effects/ink-profile';
import { neutralImageAttributes } from '../../displays/bitmap/image-attributes';
import { imageDataToCanvas } from '../../displays/bitmap/image-conversion';
import { createGroup } from '../../selection/groups';

interface InkLayers {
  /** The colours of the layers for cyan, magenta, yellow and black. */
  colors: readonly string[];
  /**
   * Matched by index with `colors` and with the separated channels, so all three need the same
   * order.
   */
  names: readonly string[];
}

/** Replaces a coloured picture by one picture for each ink. Does nothing to other displays. */
export async function separateInks(
  context: CanvasContext,
  id: string,
  mode: string,
  { colors, names }: InkLayers,
  options?: Parameters<typeof separateCmykChannels>[1],
): Promise<void> {
  const { changes, scene, selection, services } = context;
  const source = scene.find(id);
  if (mode !== 'cmyk' || !(source instanceof BitmapDisplay) || source.isPart) return;
  await Promise.all([source.ready, options?.hasHalftone && loadInkProfile()]);
  // Checked after the wait, since the display may have been destroyed in the meantime.
  if (source.destroyed || source.isPictureMissing) return;
  const channels = separateCmykChannels(source.originTextureData, options);
  // Id, group and picture data are left out, because each ink gets its own.
  const { id: _id, groupTag, base64: _base64, ...record } = source.toJSON(context.view);
  const base = { ...record, ...neutralImageAttributes(), sourceId: id };
  const inks = channels.map((channel, ink) => {
    const layer = { layerColor: colors[ink], layerTag: colors[ink], name: names[ink] };
    // Called once for each ink, so that no two masks share an id.
    const mask = copiedMask(record, services.newId);
    return new BitmapDisplay(imageDataToCanvas(channel), { ...base, ...layer, ...mask });
  });
  const prevSelectedGroupTags = isGroupTag(groupTag) ? [groupTag] : [];
  // A function, so that `selection.groupTags` can be read after `createGroup` has made the new
  // group.
  const steps = () => ({
    prevSelectedIDs: [id],
    nextSelectedIDs: inks.map((ink) => ink.id),
    prevSelectedGroupTags,
    nextSelectedGroupTags: [...selection.groupTags],
  });
  changes.run({ type: 'add', displays: inks, record: steps }, () => {
    scene.add(inks, { autoSelected: false });
    createGroup(context, inks);
    removeDisplays(context, [source], {});
  });
}
