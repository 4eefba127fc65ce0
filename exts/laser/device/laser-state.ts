import { isSafePathPart } from '@/common/ids';
import type { DeviceInfo } from '@/ext-framework/contract/device-info';
import { defaultPageViewConfig } from '@/ext-framework/core/state/ui-state';
import { DeviceExt } from '@/ext-framework/device-ext';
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
import { getAxisUsed } from '../series/usage';
import { CloudWifi } from './cloud-wifi';

/** What alarms have told of the machine since it was connected. */
export interface ErrorStatus {
  uAxisAbnormality?: boolean;
  zAxisAbnormality?: boolean;
  boardFan?: boolean;
  redLaserOverheated?: boolean;
  blueLaserAbnormality?: boolean;
}

/** Which lasers and axes a job uses. */
export interface JobUsage {
  hasRelief?: boolean;
  light?: Record<string, true>;
}

const IN_JOB: readonly unknown[] = ['PAUSE_PROCESS', 'BEFORE_START', 'START_PROCESS'];

/** What a laser is and what is known of it and its job. */
export abstract class LaserState extends DeviceExt {
  declare config: LaserDefinition;
  override lang = laserMessages;
  checker: LaserChecker = sabloMaxChecker;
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

  // The current job: its lights and axes by name.
  lightUsed: Record<string, true> = {};
  axisUsed: Record<string, true> = {};
  workingType: number | undefined = 0;
  hasRelief = false;
  noRoute = false;
  /** How often the machine has told what it is at. */
  statusReports = 0;
  private taskLightInjected = false;
  private reportedTaskId = '';

  /** The light conversions with the model's own mapping. */
  readonly utils = {
    convertingLight: (value: unknown, fromDevice = false) =>
      convertingLight(value, fromDevice, this.config.fillLightPercentMapping),
    convertLightFromeConfig: <T extends DeviceInfo>(config: T) =>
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
    // The machine tells its serial number, and it must not lead out of the folder.
    const sn = String(this.deviceInfo.snCode || 'snCode');
    const folder = `${this.id}/${isSafePathPart(sn) ? sn : 'snCode'}`;
    const paths = Object.entries(this.config.resourcePath).map(([key, name]) => [key, `${folder}/${name}`]);
    return Object.fromEntries(paths);
  }

  // What the machine is at.

  /** A job is prepared, running or paused. */
  get isInGrave(): boolean {
    return IN_JOB.includes(this.deviceInfo.currentStatus);
  }

  get isFrame(): boolean {
    const { currentStatus } = this.deviceInfo;
    return currentStatus === 'FRAME_READY' || currentStatus === 'FRAME_WORKING';
  }

  override get isInProcessing(): boolean {
    return this.isInGrave || this.isFrame;
  }

  /** Tells the short form, in which state and job agree. */
  emitDeviceInfoUpdate(): void {
    const { instanceId, isInProcessing } = this;
    const { currentStatus } = this.deviceInfo;
    this.emit('UPDATE_DEVICE_INFO', { instanceId, currentStatus, isInProcessing });
  }

  /** The job that the machine last reported. */
  get realtimeTaskId(): string {
    return this.reportedTaskId;
  }
  set realtimeTaskId(taskId: unknown) {
    this.reportedTaskId = typeof taskId === 'string' ? taskId.trim() : '';
  }

  // What the job uses.

  /** Lights are taken from the job unless they are given; those of a job that is not parsed here stay. */
  getAccessoriesUsage({ hasRelief, light }: JobUsage = {}): void {
    this.axisUsed = getAxisUsed(this.config, this.processingMode, hasRelief ?? this.hasRelief);
    const elements = this.dataParser?.elementsData ?? [];
    if (light) this.lightUsed = light;
    else if (elements.length > 0) {
      const lights = elements.map(({ processingParams }) => String(processingParams.processingLightSource));
      this.lightUsed = toUsage(lights);
    }
  }

  /** For a job that was made elsewhere. */
  setTaskLightUsage(lights: string[]): void {
    this.logInfo('setTaskLightUsage', lights);
    this.getAccessoriesUsage({ light: toUsage(lights) });
    this.taskLightInjected = true;
  }

  consumeTaskLightInjection(): boolean {
    const wasInjected = this.taskLightInjected;
    this.taskLightInjected = false;
    return wasInjected;
  }
}

const toUsage = (names: string[]) => Object.fromEntries(names.map((name) => [name, true as const]));
