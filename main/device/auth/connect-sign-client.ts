import { failureRecord } from '@/common/failure-text';
import type { HttpRequest } from '@/common/http-client';
import { withTimeout } from '@/common/timing';
import { createLogger } from '@/main/bridge/logger';
import { callDeviceCloud, type DeviceCloud, findObstacle } from './device-cloud';
import type { SecureStorageSource } from './secure-storage';

const logger = createLogger('[ConnectSignClient]');

const STORAGE_KEY = 'wsSignIn_userKey';
const TIMEOUT = 3000;
/** Who has a stored key doesn't wait longer for the cloud, as he may have to stop the machine. */
const PATIENCE = 1000;

interface CachedKey {
  userId: string;
  userKey: string;
}

/**
 * Fetches the key by which machines know the signed-in user. The last key is stored for times without the cloud, with the
 * user's id, because it is useless to another account.
 */
export class ConnectSignClient {
  private cached: CachedKey | undefined;

  constructor(
    private readonly cloud: DeviceCloud,
    private readonly storage: SecureStorageSource,
  ) {}

  /** Without a login or a host it fails with a plain text, not an error. */
  async httpsRequest<T>(request: HttpRequest): Promise<T> {
    const obstacle = findObstacle(this.cloud);
    if (obstacle) throw obstacle;
    return callDeviceCloud<T>(this.cloud, { ...request, timeout: TIMEOUT });
  }

  async wsSignIn(userId: string): Promise<string | undefined> {
    // A late answer is still stored for the next connection.
    const answer = this.requestKey(userId);
    const kept = await this.findKept(userId);
    return kept ? withTimeout(answer, PATIENCE).catch(() => kept) : answer;
  }

  private async requestKey(userId: string): Promise<string | undefined> {
    try {
      const url = '/kelto-api/v1/device/user/connect-sign';
      const userKey = await this.httpsRequest<string | null>({ url });
      // An empty key must not replace the last one, as no machine lets anybody in without a key.
      if (!userKey) return await this.findKept(userId);
      await this.store({ userId, userKey });
      return userKey;
    } catch (error) {
      logger.error('==========> connect-sign error', failureRecord(error));
      return this.findKept(userId);
    }
  }

  /** The stored key of exactly this user. The cloud would give the key of whoever is signed in there. */
  async findKept(userId: string): Promise<string | undefined> {
    const cached = await this.read();
    return cached?.userId === userId ? cached.userKey : undefined;
  }

  private async store(key: CachedKey): Promise<void> {
    this.cached = key;
    await this.storage()
      ?.setItem(STORAGE_KEY, JSON.stringify(key))
      .catch((error) => logger.warn('wsSignIn_userKey', failureRecord(error)));
  }

  private async read(): Promise<CachedKey | undefined> {
    try {
      this.cached ??= JSON.parse(String(await this.storage()?.getItem(STORAGE_KEY)));
    } catch {
      // Nothing is stored, or a key from an old version that did not store its owner.
    }
    return this.cached;
  }
}
