/*
 * Gives the host access to the plugins and to the settings they share, by passing calls on to the
 * canvas's plugin list and config.
 */
import type { CanvasContext } from '../core/canvas-context';
import type { CanvasPlugin } from '../core/canvas-plugin';
import { ExamplePlugin } from './example/example-plugin';

export function pluginsApi({ config, plugins }: CanvasContext) {
  return {
    get plugins(): readonly CanvasPlugin[] {
      return plugins.list;
    },
    registerPlugin: (plugin: CanvasPlugin) => plugins.register(plugin),
    unRegisterPlugin: (plugin: CanvasPlugin) => plugins.unregister(plugin),
    unRegisterPluginByName(name: string): void {
      const plugin = plugins.find(name);
      if (plugin) plugins.unregister(plugin);
    },
    unRegisterPluginByType(type: string): void {
      // Unregistering replaces plugins.list and leaves the old array alone, so this loop skips no
      // plugin.
      for (const plugin of plugins.list) if (plugin.type === type) plugins.unregister(plugin);
    },
    addExamplePlugin: () => plugins.register(new ExamplePlugin()),
    getPluginByName: (name: string) => plugins.find(name),

    get vyxGlobalConf(): Map<string, unknown> {
      return config.vyxGlobalConf;
    },
    updateVYXGlobalConf(key: string, value: unknown): void {
      config.vyxGlobalConf.set(key, value);
      // Sent after the change. Plugins get the whole map itself, not a copy or just the changed
      // key.
      plugins.call('updateVYXGlobalConf', config.vyxGlobalConf);
    },
  };
}
