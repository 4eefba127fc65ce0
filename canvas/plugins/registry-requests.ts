/*
 * Lets plugins register and unregister other plugins by message, one or several at a time in the
 * given order, without a reply to the sender.
 */
import type { CanvasPlugin } from '../core/canvas-plugin';
import { requestTable } from '../core/canvas-request';

interface PluginList {
  plugins: CanvasPlugin | CanvasPlugin[];
}

export const registryRequests = requestTable({
  REGISTER: {
    run({ plugins }, data: PluginList) {
      for (const plugin of [data.plugins].flat()) plugins.register(plugin);
    },
  },
  UNREGISTER: {
    run({ plugins }, data: PluginList) {
      for (const plugin of [data.plugins].flat()) plugins.unregister(plugin);
    },
  },
});
