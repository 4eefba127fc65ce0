import { expect, test, vi } from 'vitest';
import { computed } from 'vue';
import { buildInstanceId } from '@/common/instance-id';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import type { ExtConstructor } from '@/ext-framework/contract/ext';
import { ExtensionManager } from './ext-manager';
import { readExtConfigs } from './ext-modules';

class FakeExt {
  connected = false;
  deviceInfo: DeviceInfo = {};
  lang = { en: {} };

  constructor(readonly id: string) {}

  get instanceId(): string {
    return buildInstanceId(this.id, this.deviceInfo.snCode);
  }
  setUiAppContext(): void {}
}

function createManager() {
  const addMessages = vi.fn();
  const manager = new ExtensionManager({
    readExtConfigs: () => readExtConfigs().map((config) => ({ ...config, indexPath: config.extId })),
    async importExtension(extId) {
      if (extId === 'PV210') throw new Error('no such file');
      const Ext = function Ext() {
        return new FakeExt(extId);
      };
      return { Ext: Ext as unknown as ExtConstructor };
    },
    createContexts: async () => ({ appContext: {}, deviceContext: {} }) as never,
    addMessages,
    subscribe: vi.fn(),
  });
  return { manager, addMessages };
}

test.each([
  ['LR320', 'SabloMax'],
  ['HN690', 'FennowMax'],
  ['FennowMax', 'FennowMax'],
  ['LR390', 'LR390'],
  // The firmware uses this name, but there is no extension folder with it.
  ['LR390-CLASS-1', 'LR390'],
  ['LR390-CLASS-4', 'LR390-CLASS-4'],
  ['QB7', 'LR310'],
])('%s is driven by the extension %s', async (id, extId) => {
  const { manager, addMessages } = createManager();
  expect((await manager.load(id)).id).toBe(extId);
  expect(addMessages).toHaveBeenCalledOnce();
});

test('a list that was shown before the registry was read gets the names', async () => {
  const { manager } = createManager();
  const name = computed(() => manager.getTagNameById('LR360'));
  expect(name.value).toBeUndefined();
  await manager.init();
  expect(name.value).toBe('Tarvo');
});

test('fails with a text', async () => {
  const { manager } = createManager();
  await expect(manager.load('X1')).rejects.toBe("can't found 'X1'.");
  await expect(manager.load('PV210')).rejects.toBe("load ext 'PV210' error. Error: no such file");
});

test('gives each machine an extension of its own, and takes one without a machine over', async () => {
  const { manager } = createManager();
  const spare = await manager.load('LR330');
  const [first, again] = await Promise.all([manager.load('LR330', '1'), manager.load('LR330', '1')]);
  const second = await manager.loadExt('LR330:2');
  expect([first, again]).toEqual([spare, spare]);
  expect(second).not.toBe(first);
  expect(manager.exts).toHaveLength(2);

  expect(manager.ext('LR330:3')).toBeUndefined();
  expect(manager.ext('LR330')).toBe(first);
  second.connected = true;
  expect(manager.ext('LR330')).toBe(second);
});

test('leaves a connected machine its extension, whatever it tells of itself', async () => {
  const { manager } = createManager();
  const first = await manager.load('PV230', '1');
  Object.assign(first, { connected: true, deviceInfo: {} });
  expect(await manager.load('PV230', '2')).not.toBe(first);
});
