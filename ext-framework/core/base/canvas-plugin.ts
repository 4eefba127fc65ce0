import type { ProjectCanvas } from '../../contract/project-data';

type PluginHost = Pick<ProjectCanvas, 'getPluginByName' | 'registerPlugin'>;

/** The canvas's plugin of that name. It is created and registered if there is none. */
export function pluginOf<P>(canvas: PluginHost, name: string, create: () => P): P {
  const known = canvas.getPluginByName(name) as P | undefined;
  if (known) return known;
  const plugin = create();
  canvas.registerPlugin(plugin);
  return plugin;
}

/** The same for plugins that are created with their name and the extension. */
export function registerPluginOnce<P, E>({
  canvas,
  pluginName,
  pluginInstance: Plugin,
  ext,
}: {
  canvas: PluginHost;
  pluginName: string;
  pluginInstance: new (name: string, ext: E) => P;
  ext: E;
}): P {
  return pluginOf(canvas, pluginName, () => new Plugin(pluginName, ext));
}
