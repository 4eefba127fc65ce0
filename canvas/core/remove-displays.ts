/*
 * Takes displays out of the design as one change, together with the layers and groups that nobody
 * uses afterwards. Records and the optional snapshot are taken first, while the displays still
 * exist. Inside `changes.run` the layers are rebuilt, the displays that stay are refreshed, and
 * only then are the given ones destroyed and the removal announced.
 */
import { createTaggedLogger } from '@/common/log';
import type { Display } from '../displays/display';
import type { CanvasContext } from './canvas-context';
import { createLayer, layerTagsOf, rebuildLayers } from './layers';

const log = createTaggedLogger('[canvas]');

/** Other fields than these options are passed on to the host. */
export interface RemoveOptions extends Record<string, unknown> {
  actionTag?: string;
  deepDestroy?: boolean;
  needEmit?: boolean;
  needRecord?: boolean;
}

/** Removes displays from the design. Returns their ids, or null if there are none. */
export function removeDisplays(
  context: CanvasContext,
  given: Display[],
  { actionTag: _actionTag, deepDestroy = true, needEmit = true, needRecord = false, ...extra }: RemoveOptions,
): string[] | null {
  // Parts are skipped, so a call with nothing but parts returns null.
  const displays = given.filter(({ isPart }) => !isPart);
  if (displays.length === 0) {
    log.warn('没有元素可以被销毁');
    return null;
  }
  const { changes, events, history, id: canvasId, plugins, scene } = context;
  const records = displays.map((display) => scene.record(display));
  const ids = records.map(({ id }) => id);
  const snapshot = needRecord ? history.snapshot(displays) : undefined;
  // Reads `scene.all()` when it is called, so `allIDs` reflects the scene at that moment, not at
  // this line.
  const record = () => ({ ...snapshot, selectedIDs: ids, allIDs: new Set(scene.all().map(({ id }) => id)) });

  changes.run({ type: 'delete', displays: [], needRecord, record }, () => {
    const removed = new Set(displays);
    const left = scene.all().filter((display) => !removed.has(display));
    scene.layerMap = rebuildLayers(scene.layerMap, layerTagsOf(left), (tag, order) =>
      createLayer(tag, order, scene.layerNames),
    );
    // Needs the rebuilt `layerMap`, since visibility is worked out from the layer's entry.
    scene.refreshAttributes(left);
    scene.remove(displays, { deepDestroy });
    scene.dropUnusedGroups();
    if (!needEmit) return;
    events.emit('DISPLAYS_REMOVED', records, { canvasId, ...extra });
    plugins.notify({ eventName: 'DISPLAYS_REMOVED', data: { removeEles: records } });
  });
  return ids;
}
