import type { Accessories } from '../../accessories/accessories';
import type { FirmwareService } from '../../firmware/firmware-service';
import type { ProcessController } from '../../processing/controller/process-controller';
import type { BatchTemplates } from '../../processing/job/batch-templates';
import type { GcodeBuilder } from '../../processing/job/gcode-builder';
import type { JobTasks } from '../../processing/job/job-tasks';
import type { PreparedJobs } from '../../processing/job/prepared-jobs';
import type { SegmentedProcess } from '../../processing/job/segmented-process';
import type { WifiConfig } from '../ap-wifi/wifi-config';
import type { DeviceErrorManager } from '../errors/device-error-manager';
import type { MachineRuns } from '../runs/machine-runs';
import type { DeviceExtBase } from './device-ext-base';
import type { ExtMessageBase } from './ext-message-base';
import type { ExtUi } from './ext-ui';

/** The checks before device actions. */
export interface ActionChecks {
  /** Runs the named checks that all models have. Throws with the first one that refuses. */
  run(ext: DeviceExtBase, checkNames: string[]): Promise<unknown>;
  /** The common code of a check's name. */
  codeOf(checkName: string): string | undefined;
}

/** The parts of an extension. The functions create them, in this order. */
export interface ExtParts {
  readonly ui: ExtUi;
  readonly checks: ActionChecks;
  /** By the `module` of a device message. */
  readonly mqttActions: Readonly<Record<string, (ext: DeviceExtBase, message: object) => unknown>>;
  allFeatureSupports(ext: DeviceExtBase): Record<string, boolean>;

  errors(ext: ExtMessageBase): DeviceErrorManager;
  /** For lines of machines whose runs change settings of the machine for a while. */
  runs?(ext: DeviceExtBase): MachineRuns;
  processing(ext: DeviceExtBase): ProcessController;
  segmentedProcess(ext: DeviceExtBase): SegmentedProcess;
  firmware?(ext: DeviceExtBase): FirmwareService;
  wifiConfig(): WifiConfig;
  gcodeBuilder(ext: DeviceExtBase): GcodeBuilder;
  accessoryControl(ext: DeviceExtBase): Accessories;
  tasks(ext: DeviceExtBase): JobTasks;
  programs(ext: DeviceExtBase): PreparedJobs;
  batchTemplates(ext: DeviceExtBase): BatchTemplates;
}
