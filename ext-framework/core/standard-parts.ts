/*
 * Gathers the default building blocks of an extension in one table. Checks, message actions and
 * feature supports are plain values that all extensions share, while the other entries are
 * factories that construct their part when called. The type leaves out `ui`, so a complete
 * `ExtParts` has to get it from elsewhere.
 */
import { ProcessController } from '../processing/controller/process-controller';
import type { ProcessingExt } from '../processing/controller/processing-ext';
import { GcodeBuilder } from '../processing/job/gcode-builder';
import { SegmentedProcess } from '../processing/job/segmented-process';
import { Accessories } from './accessories/accessories';
import { JobTasks } from './accessories/device-tasks';
import { WifiConfig } from './ap-wifi/wifi-config';
import type { ExtParts } from './base/parts';
import { actionChecks } from './checks/action-checks';
import { allFeatureSupports } from './checks/feature-gates';
import { DeviceErrorManager } from './errors/device-error-manager';
import { photoTransferAction } from './errors/photo-transfer';

/** Device messages that every extension serves, by their `module`. */
export const extMqttActions: ExtParts['mqttActions'] = { 'ext:photo_transfer': photoTransferAction };

/** What the extensions of all models are put together from. */
export const standardParts: Omit<ExtParts, 'ui'> = {
  checks: actionChecks,
  mqttActions: extMqttActions,
  allFeatureSupports,
  // Each call makes a new manager bound to the given extension, so errors of two machines need not
  // mix.
  errors: (ext) => new DeviceErrorManager(ext),
  // The model brings the requests to its machine.
  processing: (ext) => new ProcessController(ext as ProcessingExt),
  segmentedProcess: (ext) => new SegmentedProcess(ext),
  // Unlike the other factories, this one hands over no extension.
  wifiConfig: () => new WifiConfig(),
  gcodeBuilder: (ext) => new GcodeBuilder(ext),
  accessoryControl: (ext) => new Accessories(ext),
  tasks: (ext) => new JobTasks(ext),
};
