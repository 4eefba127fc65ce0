import type { ProjectCanvas } from '../../contract/project-data';

/** The canvas's plugin of that name, made and registered when there is none. */
export function registerPluginOnce<P, E>({
  canvas,
  pluginName,
  pluginInstance: Plugin,
  ext,
}: {
  canvas: Pick<ProjectCanvas, 'getPluginByName' | 'registerPlugin'>;
  pluginName: string;
  pluginInstance: new (name: string, ext: E) => P;
  ext: E;
}): P {
  const known = canvas.getPluginByName(pluginName) as P | undefined;
  if (known) return known;
  const plugin = new Plugin(pluginName, ext);
  canvas.registerPlugin(plugin);
  return plugin;
}
