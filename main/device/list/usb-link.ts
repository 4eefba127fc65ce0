/*
 * Looks for a machine on the USB port and keeps its address, connector and info. Passes of the
 * loop call `check`, which finds an address, gets a connection for it and adopts that. Adopting
 * stops the loop; the loss of the adopted connection clears the state and starts the loop again
 * while a scan is still wanted.
 */
import { computed, shallowRef, watch } from 'vue';
import { singleFlight } from '@/common/timing';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import { createLogger } from '@/main/bridge/logger';
import { ConnectorEvent, type ProtocolConnector } from '../channel/protocol-connector';
import { PassLoop } from './pass-loop';
import { findUsbAddress, type UsbChecks } from './usb-addresses';

const AOA_PORT = 28900;

const logger = createLogger('[UsbLink]');

export interface UsbServices extends UsbChecks {
  /** The accessory link of Android, as the native side reports it; observable. */
  aoaConn: { readonly connected: boolean; readonly ip: string; readonly port: number };
  getOrCreateConnection(address: string): Promise<ProtocolConnector>;
}

/** The machine on the phone's USB port. */
export class UsbLink {
  private readonly address = shallowRef('');
  private readonly info = shallowRef<DeviceInfo>();
  private connector: ProtocolConnector | undefined;
  /**
   * Stays true while the loop rests after a find, so that a later loss starts the search again.
   */
  private isScanning = false;
  private readonly loop = new PassLoop(() => this.check());
  private readonly aoaAddress = computed(() => {
    const { connected, ip } = this.services.aoaConn;
    return connected ? ip : '';
  });

  constructor(private readonly services: UsbServices) {
    watch(this.aoaAddress, (ip) => logger.log('[AOA] 连接状态变化', { ip, port: this.aoaPort }));
  }

  get usbIp(): string {
    return this.address.value;
  }

  set usbIp(address: string) {
    this.address.value = address;
  }

  get deviceInfo(): DeviceInfo | undefined {
    return this.info.value;
  }

  /** The address of the accessory link; the empty text without one. */
  get aoaIp(): string {
    return this.aoaAddress.value;
  }

  get aoaPort(): number {
    // A port of 0 counts as not reported, and 28900 is used then.
    return this.services.aoaConn.port || AOA_PORT;
  }

  /** Looks for a machine until one is found, and again once it is gone. */
  startScan(): void {
    this.isScanning = true;
    if (this.connector && this.usbIp && this.deviceInfo) logger.log('[USB] 已有USB连接，跳过检查USB设备');
    else this.loop.start();
  }

  stopScan(): void {
    this.isScanning = false;
    this.stopLoop();
  }

  clear(): void {
    this.usbIp = '';
    this.connector = undefined;
    this.info.value = undefined;
  }

  /** Whether a machine is on the USB port. Never fails. */
  readonly check = singleFlight(async (): Promise<boolean> => {
    // One lost ping must not remove a machine that is connected.
    if (this.connector?.isConnected) return true;
    let usbIp = '';
    try {
      // The accessory address is read a second time because that link may have come up while the
      // fixed addresses were tried.
      usbIp = this.aoaIp || (await findUsbAddress(this.services)) || this.aoaIp;
      if (!usbIp) throw new Error('未检测到USB设备');
      // Set before the connection exists, so that the comparison after the wait notices if the
      // address was changed or cleared meanwhile.
      this.usbIp = usbIp;
      logger.log('[USB] 检测到USB设备', usbIp);
      const connector = await this.services.getOrCreateConnection(usbIp);
      // Returns without `clear`, which would wipe the address that has replaced this one.
      if (this.usbIp !== usbIp) {
        logger.log('[USB] 探测结果已过期，丢弃', { usbIp, current: this.usbIp });
        return false;
      }
      this.adopt(connector);
      return true;
    } catch (error) {
      if (usbIp) {
        const { name, message } = error as Error;
        logger.warn(`[USB] 桥已连接但设备识别失败 usbIp=${usbIp} error=${name} ${message}`);
      }
      this.clear();
      return false;
    }
  });

  private adopt(connector: ProtocolConnector): void {
    // If the connection dropped before this point, its event is already past and the listener
    // below would not see it. The error ends in the catch of `check`, which clears the state.
    if (!connector.isConnected) throw new Error('the connection is gone again');
    this.connector = connector;
    this.info.value = connector.deviceInfo;
    connector.once(ConnectorEvent.DISCONNECTED, () => {
      // A connector that was replaced or cleared before must not wipe the present state.
      if (this.connector !== connector) return;
      this.clear();
      if (this.isScanning) this.loop.start();
    });
    this.stopLoop();
  }

  private stopLoop(): void {
    this.loop.stop();
    logger.log('[USB] 停止检查USB设备');
  }
}
