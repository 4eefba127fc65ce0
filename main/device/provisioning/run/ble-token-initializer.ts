import type { Logger } from '@/common/log';
import { sleep, startLimit } from '@/common/timing';
import type { TokenOutcome } from './run-state';

const REPLY_TIMEOUT = 6000;
const DEVICE_ID_TIMEOUT = 4000;
const DEVICE_ID_POLL = 200;

export interface BleTokenCollaborators {
  logger: Logger;
  getUserId(): string | undefined;
  saveToken(userId: string, deviceId: string, token: string): Promise<void>;
  uploadCloudToken(token: { sn: string; deviceId: string; permanentToken: string }): Promise<boolean>;
  getDeviceSn(deviceId: string): string;
  sendTokenRequest(): Promise<void>;
  onSettled(outcome: TokenOutcome): void;
  /** The id with which the cloud has announced the new machine; undefined before that. */
  getMqttDeviceId(): string | undefined;
  timeoutMs?: number;
}

interface TokenRequest {
  userId?: string;
  mqttDeviceId?: string;
  protocolVer?: number;
}

interface PendingRequest {
  userId: string;
  deviceId: string;
  stopLimit(): void;
}

/**
 * Asks a machine that was just bound for the token with which it admits this user over the LAN. Without a token the first
 * connection asks for the button.
 */
export class BleTokenInitializer {
  private pending: PendingRequest | undefined;
  /** Counts starts and resets. A run whose number is no longer the latest has ended. */
  private runs = 0;
  private isStarting = false;

  constructor(private readonly parts: BleTokenCollaborators) {}

  get hasPending(): boolean {
    return this.pending !== undefined || this.isStarting;
  }

  /** By default the token is for the user who is signed in now. */
  async start({
    userId = this.parts.getUserId(),
    mqttDeviceId = '',
    protocolVer = 0,
  }: TokenRequest = {}): Promise<void> {
    const { logger, sendTokenRequest, timeoutMs = REPLY_TIMEOUT } = this.parts;
    if (this.hasPending) {
      logger.log('a token request is running already');
      return;
    }
    if (protocolVer < 1) return this.settle('skipped');
    const run = ++this.runs;
    this.isStarting = true;
    try {
      const deviceId = userId && (mqttDeviceId.trim() || (await this.waitForDeviceId(run)));
      if (run !== this.runs) return;
      this.isStarting = false;
      if (!userId || !deviceId) return this.settle('skipped');
      const stopLimit = startLimit(timeoutMs, () => this.end('timeout'));
      this.pending = { userId, deviceId, stopLimit };
      await sendTokenRequest();
    } catch (error) {
      if (run !== this.runs) return;
      logger.error('the token request failed', (error as Error).message);
      this.end('failed');
    }
  }

  async handleResponse(responseCode: number, text: string): Promise<void> {
    const { pending } = this;
    const { logger, getUserId, saveToken, uploadCloudToken, getDeviceSn } = this.parts;
    if (!pending) {
      logger.log('nobody waits for the token reply');
      return;
    }
    this.reset();
    const { userId, deviceId } = pending;
    const permanentToken = text.trim();
    if (responseCode !== 0 || !permanentToken) return this.settle('failed');
    try {
      await saveToken(userId, deviceId, permanentToken);
    } catch (error) {
      logger.error('the token was not saved', (error as Error).message);
      return this.settle('failed');
    }
    // The upload is made in the name of the user who is signed in now, so it must be the same one.
    if (getUserId() === userId) {
      void uploadCloudToken({ sn: getDeviceSn(deviceId), deviceId, permanentToken });
    }
    this.settle('saved');
  }

  /** Ends a running request without reporting an outcome. */
  reset(): void {
    this.runs++;
    this.isStarting = false;
    this.pending?.stopLimit();
    this.pending = undefined;
  }

  private async waitForDeviceId(run: number): Promise<string> {
    const { getMqttDeviceId } = this.parts;
    const ask = () => (getMqttDeviceId() ?? '').trim();
    let deviceId = ask();
    for (let waited = 0; !deviceId && waited < DEVICE_ID_TIMEOUT; waited += DEVICE_ID_POLL) {
      await sleep(DEVICE_ID_POLL);
      if (run !== this.runs) break;
      deviceId = ask();
    }
    return deviceId;
  }

  private end(outcome: TokenOutcome): void {
    this.reset();
    this.settle(outcome);
  }

  private settle(outcome: TokenOutcome): void {
    try {
      this.parts.onSettled(outcome);
    } catch (error) {
      this.parts.logger.error('nobody took the outcome of the token request', (error as Error).message);
    }
  }
}
