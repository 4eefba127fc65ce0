import { jobStages } from '@/ext-framework/contract/job-stages';
import type { LaserInfo } from '@/ext-framework/contract/laser-info';
import { machineFolder } from '@/ext-framework/core/files/machine-folder';
import { ModeDataMap } from '@/ext-framework/core/state/mode-data-map';
import { defaultPageViewConfig } from '@/ext-framework/core/state/ui-state';
import { DeviceExt } from '@/ext-framework/device-ext';
import type { JobDesign } from '@/ext-framework/processing/job/prepared-job';
import type { LaserApis } from '../api/requests';
import { laserCheckCodes } from '../checks/check-keys';
import { type LaserChecker, sabloMaxChecker } from '../checks/checker';
import { sabloMaxPictures } from '../definition/base-definition';
import type { LaserDefinition } from '../definition/laser-definition';
import {
  deviceDataValues,
  elementDataValues,
  processingModes,
  processingTypes,
} from '../definition/parameters';
import type { ResourceFile } from '../definition/resource-path';
import { laserMessages } from '../messages/laser-messages';
import type { LaserPictures } from '../pictures/pictures';
import { convertingLight, convertLightFromeConfig } from '../series/fill-light';
import { getAxisUsed, lightsOf, type Usage, usageOf } from '../series/usage';
import { CloudWifi } from './cloud-wifi';

/** What alarms have told of the machine since it was connected. */
export interface ErrorStatus {
  uAxisAbnormality?: boolean;
  zAxisAbnormality?: boolean;
  boardFan?: boolean;
  redLaserOverheated?: boolean;
  blueLaserAbnormality?: boolean;
  uvLaserAbnormality?: boolean;
  uvLaserTempHigh?: boolean;
  boardFanInstall?: boolean;
}

/** What a laser is and what is known of it and its job. */
export abstract class LaserState extends DeviceExt<LaserInfo> {
  declare config: LaserDefinition;
  declare apis: LaserApis | null;
  override lang = laserMessages;
  checker: LaserChecker = sabloMaxChecker;
  override customData = new ModeDataMap();
  errorStatus: ErrorStatus = {};
  readonly cloudWifi = new CloudWifi();

  override processingModes = processingModes;
  override processingTypes = processingTypes;
  override deviceDataValues = deviceDataValues;
  override elementDataValues = elementDataValues;
  override pageViewConfig = {
    ...defaultPageViewConfig(),
    isProcessBtnEnabledDependsOnWalkBorder: false,
  };

  // The job that the page prepares.
  hasRelief = false;
  noRoute = false;
  /** How often the machine has told what it is at. */
  statusReports = 0;
  /** They hold until another program is made. */
  private givenLights?: { lights: Usage; design?: JobDesign };
  private taskLightInjected = false;
  private reportedTaskId = '';

  /** The light conversions with the model's own mapping. */
  readonly utils = {
    convertingLight: (value: unknown, fromDevice = false) =>
      convertingLight(value, fromDevice, this.config.fillLightPercentMapping),
    convertLightFromeConfig: <T extends LaserInfo>(config: T) =>
      convertLightFromeConfig(config, this.config.fillLightPercentMapping),
  };

  get subType(): '001' | '004' {
    return '004';
  }

  get res(): LaserPictures {
    return sabloMaxPictures;
  }

  override get seriesCheckCodeMap(): Readonly<Record<string, string>> {
    return laserCheckCodes;
  }

  /** The machine's own files, relative to the app data folder. */
  get snResourcePath(): Readonly<Record<ResourceFile, string>> {
    const folder = machineFolder(this);
    const paths = Object.entries(this.config.resourcePath).map(([key, name]) => [key, `${folder}/${name}`]);
    return Object.fromEntries(paths);
  }

  // What the machine is at.

  /** A job is prepared, running or paused. */
  get isInGrave(): boolean {
    return jobStages.includes(this.deviceInfo.currentStatus ?? '');
  }

  get isFrame(): boolean {
    const { currentStatus } = this.deviceInfo;
    return currentStatus === 'FRAME_READY' || currentStatus === 'FRAME_WORKING';
  }

  get isSleep(): boolean {
    return this.deviceInfo.currentStatus === 'SLEEP';
  }

  override get isInProcessing(): boolean {
    return this.isInGrave || this.isFrame;
  }

  /** The job that the machine last reported. */
  get realtimeTaskId(): string {
    return this.reportedTaskId;
  }
  set realtimeTaskId(taskId: unknown) {
    this.reportedTaskId = typeof taskId === 'string' ? taskId.trim() : '';
  }

  // What the job uses that the machine is at, else the one that is sent next.

  get lightUsed(): Usage {
    const { givenLights: given, programs } = this;
    const { design } = programs;
    return given && given.design === design ? given.lights : lightsOf(design);
  }

  get axisUsed(): Usage {
    return getAxisUsed(this.config, this.programs.design, this.processingMode);
  }

  get workingType(): number {
    return this.programs.design?.workingType ?? 0;
  }

  takeLights(lights: readonly string[]): void {
    this.givenLights = { lights: usageOf(lights), design: this.programs.design };
  }

  /** For a job that was made elsewhere. */
  setTaskLightUsage(lights: string[]): void {
    this.logInfo('setTaskLightUsage', lights);
    this.takeLights(lights);
    this.taskLightInjected = true;
    this.logInfo('setTaskLightUsage done', this.lightUsed);
  }

  consumeTaskLightInjection(): boolean {
    const wasInjected = this.taskLightInjected;
    this.taskLightInjected = false;
    return wasInjected;
  }
}
