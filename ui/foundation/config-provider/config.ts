import type { InjectionKey } from 'vue';

/** What a config provider tells the components beneath it. */
export const CONFIG_PROVIDER: InjectionKey<{ readonly theme?: string; readonly iconPrefix?: string }> =
  Symbol('ovd-config-provider');
