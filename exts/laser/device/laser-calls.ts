import type { Component } from 'vue';
import type { WalkBorderParams } from '@/ext-framework/contract/ext-events';
import type { LaserInfo } from '@/ext-framework/contract/laser-info';
import type { WalkBorderMode } from '@/ext-framework/contract/planning';
import { ensureResetFactoryAllowed } from '@/ext-framework/core/base/reset-factory';
import { extAppContextHolder } from '@/ext-framework/core/base/ui-app-context';
import type { SettingsForm } from '@/ext-framework/core/base/write-settings';
import {
  doUntilEvents,
  type EventWait,
  waitEvent,
  waitEventReject,
} from '@/ext-framework/core/reports/event-waiter';
import { DeviceExt } from '@/ext-framework/device-ext';
import type { GuardedRequest, PageUpload } from '@/ext-framework/processing/controller/processing-ext';
import type { DeliveredFrame } from '@/ext-framework/processing/delivery/delivered-frame';
import type { JobDelivery } from '@/ext-framework/processing/delivery/job-delivery';
import { mountToBody } from '@/ext-framework/widgets/mount-to-body';
import type { LaserApis } from '../api/requests';
import type { LaserCamera } from '../camera/laser-camera';
import type { DeviceCheckKey } from '../checks/check-keys';
import type { LaserChecker } from '../checks/checker';
import { withCheckKeys, withDataChecks, withDeviceChecks } from '../checks/guard';
import { checkUpload } from '../checks/upload-checks';
import type { LaserDeviceControl } from '../control/laser-device-control';
import type { Flames } from '../flames/flames';
import type { JobUsage } from '../job/job-usage';
import type { SabloMaxProcessManager } from '../job/process-manager';
import type { SabloMaxProcessor } from '../job/processor';
import type { MdModeManager } from '../safety-key/md-mode-manager';
import type { DeviceWorkEvent } from '../series/states';
import type { Usage } from '../series/usage';
import type { LaserSettings } from '../settings/laser-settings';
import type { CalibrationFiles } from './calibration-files';
import type { CloudRecord, DeviceReader } from './device-reader';
import type { SabloMaxDevice } from './sablo-max-device';

const linkChecks = withCheckKeys('connect');
const whenIdle = withCheckKeys('connect', 'isWorking');
const jobChecks = withDataChecks('process');
const restartChecks = withDeviceChecks('restartProcessing');
const processingChecks = withDeviceChecks('checkProcessing');

type OnAllowed = Parameters<GuardedRequest>[0];
/** For callers that only want the request to be sent. */
const sendAtOnce: OnAllowed = async (request) => request?.();

/** What host, native screens and other pages call on a laser itself. Each call leads to the part that does it. */
export abstract class LaserCalls extends DeviceExt<LaserInfo> {
  declare md?: MdModeManager;
  abstract readonly checker: LaserChecker;
  declare apis: LaserApis | null;
  abstract readonly reader: DeviceReader;
  abstract readonly calibrationFiles: CalibrationFiles;
  abstract readonly deviceSettings: LaserSettings;
  abstract readonly control: LaserDeviceControl;
  abstract readonly camera: LaserCamera;
  abstract readonly flames: Flames;
  abstract readonly jobUsage: JobUsage;
  abstract override readonly delivery: JobDelivery;
  abstract readonly processor: SabloMaxProcessor;
  abstract override processManager: SabloMaxProcessManager;

  // What the machine answers when it is asked.

  override updateMqttDeviceInfo(record: CloudRecord): LaserInfo {
    return this.reader.updateMqttDeviceInfo(record);
  }
  getAddonStatus(): Promise<LaserInfo> {
    return this.reader.getAddonStatus();
  }
  ensureSecondOffsetFlag = () => this.reader.ensureSecondOffsetFlag();
  debugSetFirstCalibrationFlag = (isNeeded: boolean) =>
    linkChecks.run(this, () => this.reader.debugSetFirstCalibrationFlag(isNeeded));
  getMachineLock = () => this.apis!.machineLock!<LaserInfo>();
  correctionProcessingTime = () => this.apis!.processing!();
  downLoadConfig = (shouldSkipExisting?: boolean) => this.calibrationFiles.downLoadConfig(shouldSkipExisting);
  downLoadConfigFile = (name: string, target: string, shouldSkipExisting = true) =>
    this.calibrationFiles.downLoadConfigFile(name, target, shouldSkipExisting);
  getCalibJsonPath = () => this.calibrationFiles.getCalibJsonPath();

  // The machine's reports, for callers that wait for them.

  waitEvent = (name: DeviceWorkEvent, options?: Omit<EventWait, 'name' | 'isRejectEvent'>) =>
    waitEvent(this, name, options);
  waitEventReject = (name: DeviceWorkEvent) => waitEventReject(this, name);
  doUntilEvents = (action: () => Promise<unknown>, events: readonly EventWait<DeviceWorkEvent>[]) =>
    doUntilEvents(this, action, events);

  // Settings.

  override get settingsForm(): SettingsForm {
    return this.deviceSettings.form;
  }
  updateDeviceConfigKV = (kv: LaserInfo) => this.deviceSettings.updateDeviceConfigKV(kv);
  setFillLightBrightFront = (percent: number) => this.deviceSettings.setFillLightBrightFront(percent);
  setFillLightBrightBack = (percent: number) => this.deviceSettings.setFillLightBrightBack(percent);
  setGapOpenStop = (isOn: boolean) => this.deviceSettings.setGapOpenStop(isOn);
  setPurifierTimeout = (seconds: number) => this.deviceSettings.setPurifierTimeout(seconds);
  setBeepEnable = (isOn: boolean) => this.deviceSettings.setBeepEnable(isOn);
  setMoveStop = (isOn: boolean) => this.deviceSettings.setMoveStop(isOn);
  setEnablePreheat = (isOn: boolean) => this.deviceSettings.setEnablePreheat(isOn);
  setFlameAlarm = (isOn: boolean) => this.deviceSettings.setFlameAlarm(isOn);
  setFlameSensitivity = (level: number) => this.deviceSettings.setFlameSensitivity(level);
  closeGapCheckFromHint = () => this.deviceSettings.closeGapCheckFromHint();

  // Head and camera.

  get handFocusLoading(): boolean {
    return this.control.handFocusLoading;
  }
  get handFocusLoadingRef() {
    return this.control.handFocusLoadingRef;
  }
  reset = () => this.control.startReset();
  handFocus = (thickness: number, showsMessage?: boolean) => this.control.handFocus(thickness, showsMessage);
  autoFocus = (showsMessage = false) => this.camera.autoFocus(showsMessage);
  zCalibration = () => this.camera.zCalibrationForBridge();
  cancelTakePhoto = () => this.camera.cancelTakePhoto();
  setBackGroundImg = (waitTime?: number, showProgress?: boolean) =>
    this.camera.setBackGroundImg(waitTime, showProgress);
  takePhotoForSmartPaper = (options?: { fillLight?: number; thickness?: number }) =>
    this.camera.takePhotoForSmartPaper(options);
  setFillLight = (...light: Parameters<LaserCamera['setFillLight']>) => this.camera.setFillLight(...light);

  // Flames.

  override openFlameAlarm(): Promise<void> {
    return this.control.openFlameAlarm();
  }
  confirmAfterFlame = () => this.flames.confirmAfterFlame();
  continueProcessingAfterFlame = () => this.flames.continueProcessingAfterFlame();
  cancelProcessingAfterFlame = () => this.flames.cancelProcessingAfterFlame();
  sendFlameClear = () => this.flames.sendFlameClear();
  uploadFlames = () => this.flames.photos.upload();
  uploadImgPublic = (picture: { file?: Blob; imgPath?: string }) => this.flames.photos.storePublicly(picture);

  // The job.

  get lightUsed(): Usage {
    return this.jobUsage.lights;
  }
  get axisUsed(): Usage {
    return this.jobUsage.axes;
  }
  /** The lights and axes follow the job by themselves. Only a page that has made a job elsewhere names its lights. */
  getAccessoriesUsage = async ({ light }: { light?: Usage } = {}) => {
    if (light) this.jobUsage.takeLights(Object.keys(light));
  };
  setTaskLightUsage = (lights: string[]) => this.jobUsage.setTaskLightUsage(lights);
  consumeTaskLightInjection = () => this.jobUsage.consumeTaskLightInjection();
  checkUploadGCodeResult = (ignored?: readonly DeviceCheckKey[]) => checkUpload(this, ignored);
  checkUploadGCode = async (ignored?: readonly DeviceCheckKey[]) =>
    (await checkUpload(this, ignored)).canUpload;
  uploadGCodeWithoutFlameCheck = async (run: () => unknown) => {
    if (await this.checkUploadGCode(['flammability'])) await run();
  };
  checkDeviceIdle = (...args: Parameters<GuardedRequest>): Promise<unknown> =>
    whenIdle.runSoft(this, async () => true, ...args);
  checkProcessing = () => processingChecks.run(this, () => undefined);
  override intoProcessing(): Promise<void> {
    return jobChecks.run(this, () => super.intoProcessing());
  }
  override exportGcode(program: string): Promise<void> {
    return jobChecks.run(this, () => super.exportGcode(program));
  }
  uploadGCode = (...args: Parameters<PageUpload>) => this.processManager.uploadGCode(...args);
  cancelUploadGCode = () => this.processManager.cancelUpload();
  startProcess = (...args: Parameters<SabloMaxProcessor['startProcess']>) =>
    this.processor.startProcess(...args);
  mdStartProcess = async () => this.md?.startProcessForBridge();
  pauseProcessing = (onAllowed = sendAtOnce) => onAllowed(() => this.processManager.pause());
  pauseProcessingCore = () => this.delivery.pause();
  /** Only runs the checks, as a paused job is continued with the machine's own button. */
  restartProcessing = (...args: Parameters<GuardedRequest>): Promise<unknown> =>
    restartChecks.runSoft(this, async () => this.logInfo('点击继续加工'), ...args);
  cancelProcessing = (onAllowed = sendAtOnce) => onAllowed(() => this.processManager.cancel());
  cancelProcessingCore = () => this.delivery.cancel();
  override estimatedTime(): Promise<number> {
    return this.processor.estimatedTime();
  }
  updateWorkFileStatus = (status: LaserInfo['workFileStatus']) =>
    this.updateDeviceInfo({ workFileStatus: { ...this.deviceInfo.workFileStatus, ...status } });
  getEstimatedTime = () => this.estimatedTime();
  writeProjectReportData = (...args: Parameters<SabloMaxProcessor['writeProjectReportData']>) =>
    this.processor.writeProjectReportData(...args);
  uploadProjectPackage = (...args: Parameters<SabloMaxProcessor['uploadProjectPackage']>) =>
    this.processor.uploadProjectPackage(...args);

  // Framing.

  override get frame(): DeliveredFrame<SabloMaxDevice> {
    return this.processor;
  }
  setWalkBorderMode = (mode: WalkBorderMode) => this.processor.setWalkBorderMode(mode);
  updateWalkBorderParams = (params: Partial<WalkBorderParams>) =>
    this.processor.updateWalkBorderParams(params);
  startWalkBorder = (program: string) => this.frame.start(program);
  replaceWalkBorder = (program: string) => this.frame.replace(program);
  updateWalkBorderGcode = (program: string) => this.processor.updateWalkBorderGcode(program);
  canvasSelectedChangedFunc = () => this.processor.walkBorderInRealTime();
  stopWalkBorderInProcess = () => this.processor.stopWalkBorderInProcess();
  override stopWalkBorder(): Promise<void> {
    return this.frame.end();
  }

  // Its pages and its reset.

  ensureResetFactoryAllowed = () => ensureResetFactoryAllowed(this);
  /** Opens a popup for this machine, until it closes itself. */
  showModal({ component, props }: { component: Component; props?: object }): void {
    mountToBody(extAppContextHolder.appContext, component, { ext: this, ...props });
  }
}
