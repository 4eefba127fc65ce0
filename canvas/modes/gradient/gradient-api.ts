import type { CanvasContext } from '../../core/canvas-context';
import { type ColorStop, GradientEditor } from './gradient-editor';
import { GradientPlugin, paintable } from './gradient-plugin';

export function gradientApi(context: CanvasContext) {
  const { changes, plugins, scene, selection, view } = context;
  let open: GradientPlugin | undefined;

  function endGradientEdit(): void {
    const plugin = open;
    open = undefined;
    if (plugin) plugins.unregister(plugin);
  }

  return {
    /**
     * Shows a gradient's line over the selection, for hosts that paint the gradient themselves. `editGradient` also paints
     * it.
     */
    initScaleLine(stops: ColorStop[], isStroke = false): GradientEditor | null {
      const displays = paintable(selection.displays);
      if (displays.length === 0) return null;
      const editor = new GradientEditor(displays, stops, isStroke, view);
      changes.announce({ paintType: 'gradient' }, () => displays.map((display) => scene.record(display)));
      return editor;
    },

    /** Lets the user drag the gradient of the selection. A display without a gradient gets one. */
    editGradient({ isStroke = false } = {}): GradientPlugin | null {
      endGradientEdit();
      const displays = paintable(selection.displays);
      if (displays.length === 0) return null;
      const plugin: GradientPlugin = new GradientPlugin(context, displays, isStroke, () => {
        if (open === plugin) endGradientEdit();
      });
      open = plugin;
      plugins.register(plugin);
      return plugin;
    },
    endGradientEdit,
  };
}
