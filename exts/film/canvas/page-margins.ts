import type { CanvasPluginEntry } from '@/ext-framework/contract/definition';
import { registerPluginOnce } from '@/ext-framework/core/base/canvas-plugin';
import type { DeviceExtBase } from '@/ext-framework/core/base/device-ext-base';
import { stripWidths } from '../../printer-core/side-strips';
import { PageMarginPlugin } from './page-margin-plugin';

const STRIP_ALPHA = 0.5;

/** Where the printer puts its colour strips, beside the design. */
export function stripOf(position: unknown, side: 'left' | 'right') {
  const [left, right] = stripWidths(String(position));
  return { width: side === 'left' ? left : right, alpha: STRIP_ALPHA };
}

/** Shows the strips of the current design; called again when its settings change. */
export function showPageMargins(ext: DeviceExtBase): void {
  const { canvas, dataSource, processingMode } = ext;
  if (!canvas || !dataSource || processingMode !== 'LASER_PLANE') return;
  const plugin = registerPluginOnce({
    canvas,
    pluginName: processingMode,
    pluginInstance: PageMarginPlugin,
    ext,
  });
  const { frameWidth, frameHeight, stripPosition } = dataSource.currentModeData;
  plugin.drawPageMargin({
    width: Number(frameWidth) || 0,
    height: Number(frameHeight) || 0,
    leftStrip: stripOf(stripPosition, 'left'),
    rightStrip: stripOf(stripPosition, 'right'),
  });
}

/** For the definition of a film printer. */
export const filmCanvasPlugins: Record<string, CanvasPluginEntry<DeviceExtBase>> = {
  LASER_PLANE: {
    createPluginInstance: () => new PageMarginPlugin('LASER_PLANE'),
    update: ({ ext }) => showPageMargins(ext),
  },
};
