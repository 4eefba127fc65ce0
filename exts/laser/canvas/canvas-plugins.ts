/*
 * Puts the axis or the shade on the canvas for the two modes that need one, and tells where a
 * rotary job begins. A height that the user has dragged travels through the laser's data: the axis
 * plugin writes it there under the id of the canvas, and the next update reads it back.
 */
import type { CanvasPluginEntry } from '@/ext-framework/contract/definition';
import { registerPluginOnce } from '@/ext-framework/core/base/canvas-plugin';
import type { SabloMaxDevice } from '../device/sablo-max-device';
import { ConveyorMaskPlugin } from './conveyor-mask-plugin';
import { LaserCylinderAxisPlugin } from './laser-cylinder-axis-plugin';

const CYLINDER = 'LASER_CYLINDER';
const CONVEYOR = 'CONVEYOR_EXTENSION';

/** Two arrows, up and down, in a box of 24 units. */
const DRAG_ICON = 'M12 2 18 9H6ZM12 22 6 15h12ZM5 11h14v2H5Z';
const ICON_SIZE = 24;

const axisIcon = {
  icon: { dPath: DRAG_ICON, fillColor: 0x3394ff, lineColor: 0xeeeeee },
  width: ICON_SIZE,
  height: ICON_SIZE,
};

const GREY = 0x747a7a;

function showAxis(ext: SabloMaxDevice): void {
  const request = { canvas: ext.canvas!, pluginName: CYLINDER, pluginInstance: LaserCylinderAxisPlugin, ext };
  const { height } = ext.baseProcessingArea;
  const { centerAxisHeight = {} } = ext.data as { centerAxisHeight?: Record<string, unknown> };
  const { [ext.canvasId]: kept } = centerAxisHeight;
  // The test for a number keeps a dragged height of 0, the top edge. With nothing kept, an area
  // 220 high gives 110.
  const startY = typeof kept === 'number' ? kept : height / 2;
  registerPluginOnce(request).updateCentralAxis([axisIcon], { startY, minY: 0, maxY: height });
}

function showMask(ext: SabloMaxDevice): void {
  const request = { canvas: ext.canvas!, pluginName: CONVEYOR, pluginInstance: ConveyorMaskPlugin, ext };
  // Without a startX the strip gets no width, so nothing is shaded.
  const { startX = 0, height } = ext.getCurrentArea(CONVEYOR).current;
  registerPluginOnce(request).updateMask({ fillColor: GREY, fillAlpha: 0.5, width: startX, height });
}

/** What the lasers draw on the canvas, by mode. */
export const laserCanvasPlugins: Record<string, CanvasPluginEntry<SabloMaxDevice>> = {
  [CYLINDER]: {
    createPluginInstance: (ext) => new LaserCylinderAxisPlugin(CYLINDER, ext),
    update: ({ ext }) => showAxis(ext),
  },
  [CONVEYOR]: {
    createPluginInstance: () => new ConveyorMaskPlugin(CONVEYOR),
    update: ({ ext }) => showMask(ext),
  },
};

/** Where the piece in the rotary attachment begins, as the user has dragged the axis. */
export function rotaryStart(ext: SabloMaxDevice): { startX: number; startY: number } | undefined {
  if (ext.processingMode !== CYLINDER) return undefined;
  const plugin = ext.canvas?.getPluginByName(CYLINDER) as LaserCylinderAxisPlugin | undefined;
  // Undefined as long as the axis is not on the canvas, so callers have to be ready for that in
  // cylinder mode too.
  return plugin && { startX: 0, startY: plugin.centralAxisPosition.startY };
}
