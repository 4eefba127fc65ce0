/*
 * Turns positions reported for the machine into overlays on the design's canvas: a red cross for
 * the head and an axis for cylinder jobs. An update with usable data registers the plugin if
 * needed and then moves it, while one without removes it. Without a canvas, updates and refreshes
 * do nothing.
 */
import type { CanvasPluginEntry } from '@/ext-framework/contract/definition';
import { registerPluginOnce } from '@/ext-framework/core/base/canvas-plugin';
import { type AxisIcon, CentralAxisPlugin } from '../../laser/canvas/central-axis-plugin';
import type { FennowMaxExt } from '../device/fennow-max-ext';
import { type Point, RedCrossPlugin } from './red-cross-plugin';

export const RED_CROSS = 'RED_CROSS_PLUGIN';
export const CENTRAL_AXIS = 'LASER_CYLINDER';

/** The arrows of the rotation point up and down. */
const rotationIcon: AxisIcon = {
  icon: { dPath: 'M6 0L12 7H8V17H12L6 24L0 17H4V7H0Z', fillColor: 3380479, lineColor: 15658734 },
};

class FennowAxisPlugin extends CentralAxisPlugin {
  constructor(name: string) {
    // Unseen, the cover still catches what is pressed.
    super(name, Number.EPSILON);
  }
  /**
   * Gives only the start, so the axis has no lower end here.
   */
  centralAxisPosition(): { startY: number } {
    return { startY: this.startY };
  }
}

interface Update {
  ext: FennowMaxExt;
  isOpen?: boolean;
}

interface PluginEntry extends CanvasPluginEntry<FennowMaxExt> {
  update(
    options: Update & { data?: Partial<Point> & { startY?: number; minY?: number; maxY?: number } },
  ): void;
  refresh?(options: { ext: FennowMaxExt }): void;
}

function isCoordShown({ customData, canvasId }: FennowMaxExt): boolean {
  // Without a setting the cross is shown. A stored value other than true hides it.
  const { [`${canvasId}.showCoord`]: isShown = true } = (customData ?? {}) as Record<string, unknown>;
  return isShown === true;
}

const redCrossOf = (ext: FennowMaxExt) =>
  registerPluginOnce({ canvas: ext.canvas!, pluginName: RED_CROSS, pluginInstance: RedCrossPlugin, ext });

/** What the machine draws over the design. */
export const canvasPluginMap: Record<string, PluginEntry> = {
  [RED_CROSS]: {
    createPluginInstance: () => new RedCrossPlugin(RED_CROSS),
    // A caller that passes `isOpen` overrides the user's setting.
    update({ ext, data, isOpen = isCoordShown(ext) }) {
      if (!ext.canvas) return;
      // Compared with undefined because 0 is a valid coordinate: a cross at x 0, y 0 must stay.
      if (!isOpen || data?.x === undefined || data.y === undefined) {
        ext.canvas.unRegisterPluginByName(RED_CROSS);
        return;
      }
      const plugin = redCrossOf(ext);
      // The plugin hides its icons when it creates them, so without this call the cross would be
      // placed but not seen.
      plugin.switchIcon();
      plugin.updateIcon({ x: data.x, y: data.y });
    },
    refresh({ ext }) {
      if (ext.canvas) redCrossOf(ext).onViewportMove();
    },
  },
  [CENTRAL_AXIS]: {
    createPluginInstance: () => new FennowAxisPlugin(CENTRAL_AXIS),
    update({ ext, data }) {
      const { canvas } = ext;
      if (!canvas) return;
      // A start of 0 removes the axis just as a missing one does.
      if (!data?.startY) {
        canvas.unRegisterPluginByName(CENTRAL_AXIS);
        return;
      }
      const request = { canvas, pluginName: CENTRAL_AXIS, pluginInstance: FennowAxisPlugin, ext };
      registerPluginOnce(request).updateCentralAxis([rotationIcon], data);
    },
  },
};
