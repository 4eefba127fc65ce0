import './displays/all-displays';
import { loadPathGeometryKit } from './kit/path-kit';

/** Booleans, offsets and strokes need the kit. It starts with the library, and canvases can be made meanwhile. */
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
/** Where the host sets its fonts. */
export { TextLayout } from './text/text-layout';
