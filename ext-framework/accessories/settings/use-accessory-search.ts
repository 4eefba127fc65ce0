import { onScopeDispose, shallowReactive } from 'vue';
import { hasPassed, sleep } from '@/common/timing';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import type { AccessoryEntry } from '../accessory-service';

/** After this time without an accessory, the user is told that there is none. */
const SEARCH_MS = 30_000;
const PAUSE_MS = 1000;

/** Searches for accessories that can be paired with the machine, until some are found or the user leaves the search. */
export function useAccessorySearch(ext: DeviceExtBase) {
  const state = shallowReactive({
    isSearching: false,
    found: [] as AccessoryEntry[],
    /** The address of the accessory that is being paired. */
    pairing: '',
  });

  const stop = () =>
    ext.stopSearchAccessory().catch((error) => ext.logError('stopSearchAccessory failed', error));

  async function search(): Promise<void> {
    if (state.isSearching) return;
    Object.assign(state, { isSearching: true, found: [] });
    const start = Date.now();
    try {
      while (state.isSearching && !state.found.length && !hasPassed(SEARCH_MS, start)) {
        state.found = await ext.searchAccessory();
        if (!state.found.length) await sleep(PAUSE_MS);
      }
      if (state.isSearching && !state.found.length) ext.message.info('device.plugin.noConnectedInfo');
    } catch (error) {
      ext.logError('searchAccessory failed', error);
      ext.message.error('t7k_app.failed_please_try');
    } finally {
      state.isSearching = false;
      void stop();
    }
  }

  async function pair({ id }: AccessoryEntry, name: string): Promise<void> {
    state.pairing = id;
    try {
      await ext.connectAccessory(id);
      await ext.getAccessories();
      state.found = [];
      ext.message.success(ext.appContext.t('device.plugin.connectionSuccess', { deviceName: name }));
    } catch (error) {
      ext.logError('connectAccessory failed', error);
      ext.message.error('device.plugin.connectionFailed');
    } finally {
      state.pairing = '';
    }
  }

  onScopeDispose(() => {
    state.isSearching = false;
  });
  return { state, search, pair };
}
