import { failureRecord } from '@/common/failure-text';
import { isRecord } from '@/common/records';
import { createLogger } from '@/main/bridge/logger';
import { maskToken } from '../wire/log-copy';
import type { SecureStorageSource } from './secure-storage';

const logger = createLogger('[DeviceTokenStore]');

const DAY_MS = 24 * 3600 * 1000;
const TOUCH_INTERVAL = DAY_MS;
/** The token of a machine that was not used for this long is deleted. */
const MAX_IDLE = 180 * DAY_MS;

interface StoredToken {
  /** The token. */
  t?: string;
  /** Its last use, in milliseconds since the epoch. */
  u?: number;
}

/** Last use by record key. */
type TokenIndex = Record<string, unknown>;

const recordKey = (userId: string, deviceId: string) => `deviceToken:${userId}:${deviceId}`;
const indexKey = (userId: string) => `deviceTokenIndex:${userId}`;

/**
 * The permanent tokens that machines gave to users of this phone. A failing storage never makes a call fail: reading then
 * gives no token, and writing only reaches the memory.
 */
export class DeviceTokenStore {
  /** `null` stands for a token that was removed. */
  private readonly cache = new Map<string, string | null>();
  private readonly cleanupTriggered = new Set<string>();

  constructor(private readonly backend: SecureStorageSource) {}

  async getLocal(userId: string, deviceId: string): Promise<string | null> {
    await this.triggerIdleCleanup(userId);
    const key = recordKey(userId, deviceId);
    const cached = this.cache.get(key);
    if (cached !== undefined) return cached;
    const storage = this.backend();
    if (!storage) {
      logger.warn('安全存储桥不可用，按无 Token 处理（回落按键流程）');
      return null;
    }
    try {
      const text = await storage.getItem(key);
      const record: StoredToken = text ? JSON.parse(String(text)) : {};
      // A token that was saved during the read is newer.
      const token = this.cache.get(key) ?? record.t ?? null;
      // "No token" is not cached: a locked phone may give this answer although it has one.
      if (token) this.cache.set(key, token);
      if (record.t) void this.touch(userId, key, record);
      return token;
    } catch (error) {
      logger.warn('读取 Token 失败，按无 Token 处理（不缓存，下次重试）', failureRecord(error));
      return null;
    }
  }

  async save(userId: string, deviceId: string, token: string): Promise<void> {
    if (!token) {
      logger.warn('忽略空 Token 保存请求（设备持久化失败的退化响应）');
      return;
    }
    const key = recordKey(userId, deviceId);
    this.cache.set(key, token);
    const storage = this.backend();
    if (!storage) {
      logger.error(`安全存储桥不可用，Token 仅存内存（重启丢失，届时回落按键流程）token=${maskToken(token)}`);
      return;
    }
    try {
      await this.write(userId, key, token);
      logger.log(`Token 已保存 token=${maskToken(token)}`);
    } catch (error) {
      logger.error('Token 持久化失败（仅存内存，重启后回落按键流程）', failureRecord(error));
    }
  }

  async remove(userId: string, deviceId: string): Promise<void> {
    const key = recordKey(userId, deviceId);
    this.cache.set(key, null);
    try {
      await this.backend()?.removeItem(key);
      const index = await this.readIndex(userId);
      if (!Object.hasOwn(index, key)) return;
      delete index[key];
      await this.writeIndex(userId, index);
    } catch (error) {
      logger.warn('删除 Token 失败', failureRecord(error));
    }
  }

  private async touch(userId: string, key: string, { t = '', u = 0 }: StoredToken): Promise<void> {
    if (Date.now() - u < TOUCH_INTERVAL || this.cache.get(key) !== t) return;
    await this.write(userId, key, t).catch(() => {});
  }

  private async write(userId: string, key: string, token: string): Promise<void> {
    const now = Date.now();
    const record: StoredToken = { t: token, u: now };
    await this.backend()?.setItem(key, JSON.stringify(record));
    await this.updateIndex(userId, key, now);
  }

  private async readIndex(userId: string): Promise<TokenIndex> {
    try {
      const index: unknown = JSON.parse(String(await this.backend()?.getItem(indexKey(userId))));
      return isRecord(index) ? index : {};
    } catch {
      return {};
    }
  }

  private async writeIndex(userId: string, index: TokenIndex): Promise<void> {
    await this.backend()?.setItem(indexKey(userId), JSON.stringify(index));
  }

  private async updateIndex(userId: string, key: string, usedAt: number): Promise<void> {
    const index = await this.readIndex(userId);
    await this.writeIndex(userId, { ...index, [key]: usedAt }).catch(() => {});
  }

  /** Runs once for each user after the start of the app, before the first of the user's tokens is read. */
  private async triggerIdleCleanup(userId: string): Promise<void> {
    if (this.cleanupTriggered.has(userId)) return;
    this.cleanupTriggered.add(userId);
    await this.cleanupIdle(userId).catch((error) =>
      logger.warn('未使用 Token 清理失败（不影响主流程，下次启动重试）', failureRecord(error)),
    );
  }

  private async cleanupIdle(userId: string): Promise<void> {
    const storage = this.backend();
    const index = await this.readIndex(userId);
    const idle = Object.keys(index).filter((key) => {
      const usedAt = index[key];
      return typeof usedAt !== 'number' || Date.now() - usedAt > MAX_IDLE;
    });
    if (!storage || !idle.length) return;
    for (const key of idle) {
      await storage.removeItem(key);
      delete index[key];
      this.cache.delete(key);
    }
    await this.writeIndex(userId, index);
    logger.log(`已清理 ${idle.length} 条超 180 天未使用的本地 Token`);
  }
}
