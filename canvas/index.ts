import './displays/all-displays';
import { loadPathGeometryKit } from './kit/path-kit';

/**
 * Boolean operations, offsets and strokes need the path kit. It starts loading with this library, and canvases can be
 * created meanwhile.
 */
export const canvasReady: Promise<void> = loadPathGeometryKit();

export type { CanvasContext } from './core/canvas-context';
export type { CanvasEvents } from './core/canvas-events';
export type { CanvasOptions } from './core/canvas-options';
export type { CanvasPlugin } from './core/canvas-plugin';
export { previewGraphics } from './debug/preview-graphics';
export { CanvasJsonAdapter } from './io/project/json-adapter';
export { toPath } from './io/svg/display-to-path';
export { KCanvas } from './k-canvas';
export { ExamplePlugin } from './plugins/example/example-plugin';
export { PluginMessenger } from './plugins/plugin-messenger';
/** The host sets its fonts there. */
export { TextLayout } from './text/text-layout';
