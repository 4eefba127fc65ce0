/*
 * Keeps the settings of a running canvas. The display settings and most pointer switches start
 * from shared defaults, and the constructor then lays the host's pointer options over them.
 * Display changes all go through one setter, which merges them and emits the full result, while
 * pointer changes are written in place and emit nothing.
 */
import { EventEmitter } from '@/common/events';
import { defaultDisplayConfig, defaultPointerInteraction } from '../vocab/defaults';
import type { CanvasConfig, CanvasDisplayConfig } from './canvas-context';
import type { CanvasOptions, PointerConfig } from './canvas-options';

export class CanvasConfigManager
  extends EventEmitter<{ DISPLAY_CONFIG_CHANGE: [config: CanvasDisplayConfig] }>
  implements CanvasConfig
{
  imageProcessConfig: Record<string, unknown> | undefined;
  readonly pointer = {
    multiSelectEnabled: defaultPointerInteraction.multiSelect.enabled as boolean,
    groupSelectEnabled: defaultPointerInteraction.groupSelect.enabled as boolean,
    hoverEnabled: defaultPointerInteraction.hoverEnabled as boolean,
    lockSelectEnabled: defaultPointerInteraction.lockSelectEnabled as boolean,
    accuratePointSelectEnabled: false,
  };
  readonly vyxGlobalConf = new Map<string, unknown>();
  private display: CanvasDisplayConfig = { ...defaultDisplayConfig };

  constructor({ imageProcessConfig, pointerInteractionConfig, hitAreaConfig }: CanvasOptions) {
    super();
    this.imageProcessConfig = imageProcessConfig;
    // The last switch comes from the hit area options. Without those it is undefined here, so
    // `setPointer` skips it and it stays false.
    this.setPointer({ ...pointerInteractionConfig, accuratePointSelectEnabled: hitAreaConfig?.enabled });
  }

  get displayConfig(): CanvasDisplayConfig {
    return this.display;
  }

  /** Merged into the present settings, so those that aren't given stay. */
  set displayConfig(patch: CanvasDisplayConfig) {
    // A new object replaces the old one, so whoever kept an earlier `displayConfig` still holds
    // the old values.
    this.display = { ...this.display, ...patch };
    this.emit('DISPLAY_CONFIG_CHANGE', this.display);
  }

  update(patch: CanvasDisplayConfig): void {
    this.displayConfig = patch;
  }

  /** Takes over only the settings that are given. */
  setPointer({ multiSelect, groupSelect, ...flags }: PointerConfig): void {
    const given = {
      multiSelectEnabled: multiSelect?.enabled,
      groupSelectEnabled: groupSelect?.enabled,
      ...flags,
    };
    for (const [name, value] of Object.entries(given)) {
      // Only undefined counts as not given: `{ multiSelect: { enabled: false } }` switches
      // multiple selection off and leaves the other switches alone.
      if (value !== undefined) this.pointer[name as keyof typeof given] = value;
    }
  }
}
