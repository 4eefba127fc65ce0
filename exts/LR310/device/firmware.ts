import { FirmwareService } from '@/ext-framework/firmware/firmware-service';
import type { UpdateStatus } from '@/ext-framework/firmware/update-run';
import { standardWay } from '@/ext-framework/firmware/update-ways';
import { COMMON_GATE_CODES, deviceGate } from '../wire/device-checks';
import type { Lr310Ext } from './lr310-ext';

/** For minutes after its restart, the machine still reports its old version. */
export class Lr310Firmware extends FirmwareService {
  override way = { ...standardWay, oldAnswers: Number.POSITIVE_INFINITY };
}

/** The update, as the native screens begin it. They follow it in `fmUpdateStatus`. */
export class Lr310FirmwareUpdateRunner {
  constructor(private readonly ext: Lr310Ext) {}

  assertStartable(): Promise<void> {
    return deviceGate(this.ext, {
      tag: 'firmware-update',
      requiresLocal: true,
      checkError: false,
      codes: COMMON_GATE_CODES,
    });
  }

  start(): void {
    void this.run();
  }

  run(): Promise<void> {
    return this.ext.firmware.run.start();
  }

  /** Fails if the machine doesn't report its new version in time. */
  waitForVerify(): Promise<void> {
    return this.ext.firmware.run.verify();
  }

  snapshot(): UpdateStatus {
    return { ...this.ext.firmware.run.status };
  }
}
