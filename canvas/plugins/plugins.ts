import type { Container } from 'pixi.js';
import type { CanvasContext, CanvasPlugins } from '../core/canvas-context';
import type { CanvasPlugin, PluginHook, PluginHooks } from '../core/canvas-plugin';
import type { ChannelMessage } from '../core/channels';
import { PluginMessage } from '../vocab/messages';
import { createPluginDisplay } from './plugin-display';

const RELAYED = [PluginMessage.MESSAGE_TO_MAIN, PluginMessage.MESSAGE_TO_PLUGIN] as const;

interface Entry {
  /** The containers that the canvas has placed for the plugin. */
  displays: Container[];
  disconnect(): void;
}

/** The plugins of a canvas, in the order of their registration. */
export class Plugins implements CanvasPlugins {
  private readonly entries = new Map<CanvasPlugin, Entry>();
  /** Always replaced by a new list, as plugins may be added or removed while the old one is being called. */
  list: readonly CanvasPlugin[] = [];

  constructor(private readonly context: CanvasContext) {}

  find(name: string): CanvasPlugin | undefined {
    return this.list.find((plugin) => plugin.name === name);
  }

  /** If there already is a plugin with the same name, nothing happens. */
  register(plugin: CanvasPlugin): void {
    if (this.find(plugin.name)) return;
    const { config, selection, surface, view } = this.context;
    const displays: Container[] = [];
    this.entries.set(plugin, { displays, disconnect: this.connect(plugin) });
    this.list = [...this.entries.keys()];

    const own = plugin.getDisplayObject?.();
    if (own) surface.stage.addChild(own);
    void plugin.init?.(view, selection.transformer);
    plugin.updateVYXGlobalConf?.(config.vyxGlobalConf);
    const onStage = plugin.initStageDisplay?.(createPluginDisplay);
    if (onStage) {
      displays.push(onStage);
      surface.stage.addChild(onStage);
    }
    const inView = plugin.initViewportDisplay?.(createPluginDisplay);
    if (!inView) return;
    const { display, targetContainer } =
      'display' in inView ? inView : { display: inView, targetContainer: undefined };
    displays.push(display);
    view.addToContainer(display, targetContainer ?? 'viewport');
  }

  /** Passes the plugin's messages on to the canvas's own channels. Set up again at every registration. */
  private connect(plugin: CanvasPlugin): () => void {
    const { events } = this.context;
    const relays = RELAYED.map((channel) => {
      const relay = (message: ChannelMessage) => void events.emit(channel, message);
      plugin.on?.(channel, relay);
      return () => plugin.off?.(channel, relay);
    });
    return () => {
      for (const off of relays) off();
    };
  }

  unregister(plugin: CanvasPlugin): void {
    const entry = this.entries.get(plugin);
    if (!entry) return;
    plugin.destroy?.();
    this.release(plugin, entry);
  }

  private release(plugin: CanvasPlugin, { displays, disconnect }: Entry): void {
    disconnect();
    for (const display of displays) if (!display.destroyed) display.destroy({ children: true });
    this.entries.delete(plugin);
    this.list = [...this.entries.keys()];
  }

  has(hook: PluginHook): boolean {
    return this.list.some((plugin) => plugin[hook]);
  }

  call<H extends PluginHook>(hook: H, ...args: Parameters<PluginHooks[H]>): void {
    for (const plugin of this.list)
      (plugin[hook] as ((...args: unknown[]) => void) | undefined)?.call(plugin, ...args);
  }

  notify(message: ChannelMessage): void {
    this.context.events.emit(PluginMessage.MESSAGE_TO_PLUGIN, message);
  }

  /** In reverse order. */
  destroy(isShared: boolean): void {
    for (const [plugin, entry] of [...this.entries].reverse()) {
      plugin.destroy?.({ children: true, texture: !isShared, baseTexture: !isShared });
      this.release(plugin, entry);
    }
  }
}
