/*
 * Gathers the default parts of an extension in one table, `standardParts`. Some entries are
 * finished values, used as they are; the others are functions that build a part when they are
 * called, mostly for the ext they are given. Importing the table therefore creates none of these
 * services.
 */
import { Accessories } from './accessories/accessories';
import { WifiConfig } from './core/ap-wifi/wifi-config';
import type { ExtParts } from './core/base/parts';
import { actionChecks } from './core/checks/action-checks';
import { allFeatureSupports } from './core/checks/feature-gates';
import { DeviceErrorManager } from './core/errors/device-error-manager';
import { photoTransferAction } from './core/errors/photo-transfer';
import { FirmwareService } from './firmware/firmware-service';
import { ProcessController } from './processing/controller/process-controller';
import type { ProcessingExt } from './processing/controller/processing-ext';
import { BatchTemplates } from './processing/job/batch-templates';
import { GcodeBuilder } from './processing/job/gcode-builder';
import { JobTasks } from './processing/job/job-tasks';
import { PreparedJobs } from './processing/job/prepared-jobs';
import { SegmentedProcess } from './processing/job/segmented-process';
import { extUi } from './widgets/ext-ui';

/** Device messages that every extension handles, by their `module`. */
export const extMqttActions: ExtParts['mqttActions'] = { 'ext:photo_transfer': photoTransferAction };

/** The parts from which the extensions of all models are built. */
export const standardParts: ExtParts = {
  ui: extUi,
  checks: actionChecks,
  mqttActions: extMqttActions,
  allFeatureSupports,
  // From here on, each call makes a new object, so state kept in such an object belongs to one
  // ext. The entries above are the same objects for whoever uses the table.
  errors: (ext) => new DeviceErrorManager(ext),
  // The model has to add the requests to its machine.
  processing: (ext) => new ProcessController(ext as ProcessingExt),
  segmentedProcess: (ext) => new SegmentedProcess(ext),
  firmware: (ext) => new FirmwareService(ext),
  // Gets no ext, unlike the other builders.
  wifiConfig: () => new WifiConfig(),
  gcodeBuilder: (ext) => new GcodeBuilder(ext),
  accessoryControl: (ext) => new Accessories(ext),
  tasks: (ext) => new JobTasks(ext),
  programs: (ext) => new PreparedJobs(ext),
  // The service is read from `appContext` only when this is called, so it must be there by then.
  batchTemplates: (ext) => new BatchTemplates(ext, ext.appContext.batchTemplateService),
};
