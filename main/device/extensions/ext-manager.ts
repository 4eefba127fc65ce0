import { shallowReactive } from 'vue';
import { buildInstanceId, canonicalExtId, matchInstanceId, splitInstanceId } from '@/common/instance-id';
import type { Ext, ExtConstructor, ExtModule } from '@/ext-framework/contract/ext';
import type { ExtConfig } from '@/ext-framework/contract/ext-config';
import { createLogger } from '@/main/bridge/logger';

const logger = createLogger('[扩展管理]');

type ExtContexts = ConstructorParameters<ExtConstructor>[0];

export interface ExtensionServices {
  readExtConfigs(): ExtConfig[];
  importExtension(indexPath: string): Promise<ExtModule>;
  createContexts(): Promise<ExtContexts>;
  /** Merges an extension's messages into the host's. */
  addMessages(messages: Record<string, object>): void;
  /** Lets the host follow the extension's events. */
  subscribe(ext: Ext): void;
}

const serialOf = (ext: Ext) => splitInstanceId(ext.instanceId).snCode;

/** Loads extensions and keeps them for the rest of the run: one for each model and serial number. */
export class ExtensionManager {
  /** In load order. */
  readonly exts: Ext[] = shallowReactive([]);
  /** Observable, as a page that shows machines may be open before the list is loaded. */
  readonly extConfigList: ExtConfig[] = shallowReactive([]);
  private readonly loading = new Map<string, Promise<Ext>>();

  constructor(private readonly services: ExtensionServices) {}

  async init(): Promise<void> {
    if (!this.extConfigList.length) this.extConfigList.push(...this.services.readExtConfigs());
  }

  /** A loaded extension. If the key has no serial number, it is the likeliest one of the model. */
  ext(instanceId: string): Ext | undefined {
    const { extId, snCode } = splitInstanceId(instanceId);
    if (!extId) return undefined;
    const model = this.modelOf(extId);
    const candidates = this.exts.filter(
      (ext) => this.modelOf(splitInstanceId(ext.instanceId).extId) === model,
    );
    if (!snCode)
      return candidates.find(({ connected }) => connected) ?? candidates.find(serialOf) ?? candidates[0];
    const own = candidates.filter((ext) => serialOf(ext) === snCode);
    // A connected extension belongs to its machine, even while that has not told its serial number.
    const isFree = (ext: Ext) => !serialOf(ext) && !ext.connected;
    return own.find(({ connected }) => connected) ?? own[0] ?? candidates.find(isFree);
  }

  /** Whether two keys name one device instance, under whatever of its ids the model appears. */
  isSameInstance(a: string, b: string): boolean {
    return matchInstanceId(this.normalize(a), this.normalize(b));
  }

  /** Rejects with a text, not with an `Error`. */
  async load(id: string, snCode = ''): Promise<Ext> {
    logger.log('[加载] 开始加载', id);
    await this.init().catch((error) => failLoad(id, error));
    const config = this.findConfig(id);
    if (!config) {
      logger.error('[加载] 未找到扩展配置', id);
      throw `can't found '${id}'.`;
    }
    const key = buildInstanceId(config.extId, snCode);
    const known = this.ext(key);
    if (known) {
      logger.log('[加载] 复用已加载扩展（按规范 extId 命中）', {
        入参: id,
        规范: config.extId,
        实例: known.instanceId,
      });
      return claimFor(known, snCode);
    }
    const loading =
      this.loading.get(key) ?? this.create(config, snCode).finally(() => this.loading.delete(key));
    this.loading.set(key, loading);
    try {
      const ext = await loading;
      logger.log('[加载] 加载完成', { extId: id, 版本: ext.version });
      return ext;
    } catch (error) {
      return failLoad(id, error);
    }
  }

  async loadExt(instanceId: string): Promise<Ext> {
    const { extId, snCode } = splitInstanceId(instanceId);
    const known = this.ext(instanceId);
    if (!known) return this.load(extId, snCode);
    logger.log('[加载] 复用已加载扩展', instanceId);
    return claimFor(known, snCode);
  }

  getTagNameById(id: string): string | undefined {
    return this.findConfig(id)?.tagName;
  }

  private async create({ indexPath }: ExtConfig, snCode: string): Promise<Ext> {
    const { services } = this;
    const [{ Ext }, contexts] = await Promise.all([
      services.importExtension(indexPath!),
      services.createContexts(),
    ]);
    const ext = new Ext(contexts, 'Mobile');
    ext.createTime = new Date().toLocaleTimeString();
    ext.setUiAppContext(contexts.appContext.appVueContext);
    if (ext.lang) services.addMessages(ext.lang);
    services.subscribe(ext);
    this.exts.push(ext);
    return claimFor(ext, snCode);
  }

  /** Models have older and alternative ids; all of them lead to one entry. */
  private findConfig(id: string): ExtConfig | undefined {
    const canonicalId = canonicalExtId(id);
    return this.extConfigList.find(
      ({ extId, alias }) => extId === canonicalId || alias?.includes(canonicalId),
    );
  }

  private modelOf(extId: string): string {
    return this.findConfig(extId)?.extId ?? canonicalExtId(extId);
  }

  private normalize(instanceId: string): string {
    const { extId, snCode } = splitInstanceId(instanceId);
    return buildInstanceId(this.modelOf(extId), snCode);
  }
}

function failLoad(extId: string, error: unknown): never {
  logger.error('[加载] 加载失败', { extId, error });
  throw `load ext '${extId}' error. ${error}`;
}

/** Gives the extension to one machine as soon as it is loaded: a second machine of the model must get another one. */
function claimFor(ext: Ext, snCode: string): Ext {
  if (snCode && !serialOf(ext)) ext.deviceInfo = { snCode };
  return ext;
}
