import { createLogger } from '@/main/bridge/logger';
import type { ConfigWifiClient } from '@/main/services/native/config-wifi';
import type { BleKeys } from '../frames/ble-keys';
import { buildBleLegacyFrame } from '../frames/ble-legacy-frame';
import { buildPacket } from '../frames/ble-packet';

const logger = createLogger('[BleLink]');

export type BleSender = Pick<ConfigWifiClient, 'sendBlueToothData'>;

/** Logs neither the content of a frame nor the text of an error, which could quote it. */
async function send(link: BleSender, name: string, build: () => ArrayLike<number>, timeout?: number) {
  try {
    const frame = Array.from(build());
    logger.log('==> 发送蓝牙数据', name, frame.length);
    await link.sendBlueToothData(frame, timeout);
  } catch {
    logger.error('==> 发送蓝牙数据失败', name);
  }
}

/** Never fails: the answer to an unsent command doesn't come, and the wait for it is limited anyway. */
export function sendBleFrame(
  link: BleSender,
  command: number,
  { aes, hmac }: BleKeys,
  plainText = '',
  timeout?: number,
): Promise<void> {
  return send(link, `0x${command.toString(16)}`, () => buildPacket(command, aes, hmac, plainText), timeout);
}

/** As `sendBleFrame`, for older firmware. */
export function sendBleLegacyCommand(link: BleSender, command: string): Promise<void> {
  return send(link, command.split(' ')[0]!, () => buildBleLegacyFrame(command));
}
