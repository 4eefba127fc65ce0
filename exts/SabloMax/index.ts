import type { Platform } from '@/ext-framework/contract/platform';
import { DeviceExtBase } from '@/ext-framework/core/base/device-ext-base';
import type { ExtContexts } from '@/ext-framework/core/base/ext-context-base';
import { standardParts } from '@/ext-framework/core/standard-parts';
import { definition } from './definition';
import { ui } from './ui';

interface DeviceReport {
  data?: { module?: string };
}

/** Connects the machine and follows its state. */
export class Ext extends DeviceExtBase {
  constructor(contexts: ExtContexts, platform: Platform) {
    super(definition, contexts, platform, { ...standardParts, ui });
  }

  deviceCmdParsing({ data }: DeviceReport): void {
    if (data?.module !== 'STATUS_CONTROLLER' && data?.module !== 'MACHINE_INFO') return;
    this.initDeviceInfo().catch((error) => this.logWarn('the device does not tell its state', error));
  }

  deviceMqttMsgParsing(report: DeviceReport): void {
    this.deviceCmdParsing(report);
  }
}
