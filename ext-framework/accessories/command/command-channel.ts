import { toBase64 } from '@/common/byte-text';
import { toHex } from '@/common/bytes';
import { hasPassed } from '@/common/timing';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { isCloudOnlyLink } from '../../core/checks/common-check-rules';
import { accLog, accLogError } from '../accessory-log';
import { CLOUD_READ_REUSE_MS } from '../accessory-timing';
import { type Clock, systemClock } from '../clock';
import { CommandQueue } from './command-queue';
import {
  type AccessoryRoute,
  dongleRoute,
  frameOfCommand,
  readAccessoryFrame,
  withoutEcho,
  withoutWord,
} from './frame';

const TAG = 'cmd';

export type CommandExt = Pick<DeviceExtBase, 'apis' | 'config' | 'connector' | 'logError' | 'logInfo'>;

/** Sends text commands through a machine to its accessories. An empty answer means that no accessory has answered. */
export class CommandChannel {
  private readonly queue = new CommandQueue();
  private readonly inflight = new Map<string, Promise<string>>();
  private readonly cache = new Map<string, { at: number; value: string }>();

  constructor(
    private readonly ext: CommandExt,
    private readonly clock: Clock = systemClock,
  ) {}

  /** For commands that only ask. Equal questions share one answer, and through the cloud it is used again for a while. */
  readAccessoryCommand(command: string, route: AccessoryRoute): Promise<string> {
    const { ext, clock, cache, inflight } = this;
    accLog(ext, TAG, 'read =>', command);
    const key = `${route[0] ?? ''}:${command}`;
    const reuseMs = isCloudOnlyLink(ext) ? CLOUD_READ_REUSE_MS : 0;
    const stored = cache.get(key);
    if (stored && !hasPassed(reuseMs, stored.at, clock.now())) {
      accLog(ext, TAG, `read reuse (cloud ${reuseMs}ms) =>`, command);
      return Promise.resolve(stored.value);
    }
    const running = inflight.get(key);
    if (running) {
      accLog(ext, TAG, 'read dedupe (inflight) =>', command);
      return running;
    }
    const read: Promise<string> = this.queue
      .enqueue(() => this.sendAccessoryCommand(command, route))
      .then((value) => {
        if (value && reuseMs && inflight.get(key) === read) cache.set(key, { at: clock.now(), value });
        return value;
      })
      .finally(() => {
        if (inflight.get(key) === read) inflight.delete(key);
      });
    inflight.set(key, read);
    return read;
  }

  /** For commands that change something. Answers that were read before are outdated then. */
  async writeAccessoryCommand(command: string, route: AccessoryRoute): Promise<string> {
    accLog(this.ext, TAG, 'write =>', command);
    this.clearAccessoryReadCache();
    try {
      return await this.queue.enqueue(() => this.sendAccessoryCommand(command, route), true);
    } finally {
      // Also after a failure: the accessory may have acted, and only the answer got lost.
      this.clearAccessoryReadCache();
    }
  }

  /** To be called when something has changed. The next questions are sent again, and don't share earlier answers. */
  clearAccessoryReadCache(): void {
    this.cache.clear();
    this.inflight.clear();
  }

  private sendAccessoryCommand(command: string, route: AccessoryRoute): Promise<string> {
    const { useAccessoryPlatformApi } = this.ext.config;
    return useAccessoryPlatformApi ? this.sendByPlatform(command, route) : this.sendFrame(command, route);
  }

  private async sendByPlatform(command: string, [id = dongleRoute[0]]: AccessoryRoute): Promise<string> {
    const { ext } = this;
    accLog(ext, TAG, 'platform send', command);
    const control = ext.apis!.controlAccessoryViaPlatform!<{ result?: unknown } | undefined>;
    const reply = await control({ params: { id }, data: { command } });
    const text = typeof reply?.result === 'string' ? withoutWord(reply.result, command) : '';
    accLog(ext, TAG, 'platform recv', text);
    return text;
  }

  private async sendFrame(command: string, route: AccessoryRoute): Promise<string> {
    const { ext } = this;
    const { usePassthrough, passthroughLink = 'linkMotion' } = ext.config;
    const frame = frameOfCommand(command, route);
    accLog(ext, TAG, 'passthrough send', command, toHex(frame));
    const send = usePassthrough ? ext.apis!.setAccessoryInfoByPassthrough : ext.apis!.setAccessoryInfo;
    // Some machines have no way to reach an accessory.
    if (!send) return '';
    const link = usePassthrough ? passthroughLink : 'uart485';
    const reply = await send<{ data_b64?: string } | undefined>({
      data: { link, data_b64: toBase64(frame) },
    });
    if (!reply) return '';
    if (!reply.data_b64) {
      accLogError(ext, TAG, 'passthrough recv without data_b64', JSON.stringify(reply));
      return '';
    }
    const answer = Uint8Array.from(atob(reply.data_b64), (character) => character.charCodeAt(0));
    accLog(ext, TAG, 'passthrough recv raw', toHex(answer));
    const payload = readAccessoryFrame(answer);
    if (payload === undefined) {
      accLog(ext, TAG, 'passthrough recv checksum/header mismatch');
      return '';
    }
    accLog(ext, TAG, 'passthrough recv', payload);
    return withoutEcho(payload, command);
  }
}
