import { afterAll, beforeEach, vi } from 'vitest';
import type { Ext } from '@/ext-framework/contract/ext';
import { Orders } from '@/ext-framework/contract/orders';

/** The model whose screens make the calls with a prefix. */
export const modelOf: Record<string, string> = {
  ew: 'EW550',
  fennowm: 'FennowMax',
  lr310: 'LR310',
  pv: 'PV220',
};

/** An object with every method. Each returns `result`, unless it is one of `members`. */
export function able(members: object = {}, result?: unknown): object {
  return new Proxy(members, {
    get: (target, name) =>
      name in target || name === 'then' ? Reflect.get(target, name) : async () => result,
  });
}

/** Loads the call surface anew, so that each test has its own endpoints and getters. */
export async function startSurface() {
  vi.resetModules();
  const { initBridgeRpc, dispatch } = await import('../core/bridge-rpc');
  const { endpointRegistry } = await import('../core/registry');
  const access = await import('@/main/device-src-bridge/core/device-access');
  vi.spyOn(console, 'log').mockImplementation(() => {});
  initBridgeRpc();

  const log = vi.fn();
  beforeEach(() => {
    log.mockClear();
    for (const level of ['log', 'warn', 'error'] as const) {
      vi.spyOn(console, level).mockImplementation((...line) => log(...line));
    }
    vi.stubGlobal('window', new EventTarget());
  });
  afterAll(() => {
    vi.restoreAllMocks();
    vi.unstubAllGlobals();
    vi.resetModules();
    globalThis.__orvelBridgeDispatch = undefined;
  });

  return {
    ...{ access, endpointRegistry, log },
    call: async (url: string, payload?: unknown) => JSON.parse(await dispatch(url, payload)),
    /** Connects these machines. The first one is the current one. */
    load(current?: object, ...others: object[]): void {
      for (const ext of [current, ...others]) if (ext) Object.assign(ext, { orders: new Orders(), ...ext });
      access.setExtGetter(() => current as Ext | undefined);
      access.setExtsGetter(() => [current, ...others].filter(Boolean) as Ext[]);
    },
  };
}
