/*
 * Gathers file, job and device helpers behind one object that is bound to a single extension. The
 * methods take what they need from that extension when they are called, such as its parsed job,
 * mode, configuration or file service, and pass it to plain functions of other modules. The object
 * holds no state besides that reference, so its answers follow the current job. The private
 * getters at the end feed the public methods.
 */
import { readFileContent } from '@/gcode/job/read-file-content';
import { accessoryDocRegion } from '../../accessories/doc-links';
import { supportSites } from '../../accessories/installation';
import type { AlarmType } from '../../contract/device-exception';
import { hostPage } from '../../contract/host-page';
import { exportCheckKeys, processCheckKeys, walkBorderCheckKeys } from '../checks/job-check-keys';
import { type DownloadOptions, generatorUrlToFile } from '../files/download-file';
import { blobToImage, fileOrBlobToDataURL } from '../files/pictures';
import { hasLaserWork, isFlammable } from '../job/job-elements';
import { takePreviewShot } from '../job/preview-shot';
import { findSpeedRange, type SpeedElement, type SpeedQuery, speedScope } from '../job/speed-table';
import { type AlarmModal, buildAlarmModal } from '../messages/alarm-modal';
import type { DeviceExtBase } from './device-ext-base';

/** Small services that an extension, its events and its jobs share. */
export class ExtUtil {
  constructor(private readonly ext: DeviceExtBase) {}

  // Files. A text is a path for the phone's file service.

  /** Answers text, or bytes for any other kind. */
  readFile(source: string | Blob, kind?: 'text'): Promise<string>;
  readFile(source: string | Blob, kind: string): Promise<ArrayBuffer>;
  /**
   * Doesn't branch on the kind itself: the overloads only tell callers that 'text', also the
   * default, gives a string.
   */
  readFile(source: string | Blob, kind = 'text'): Promise<string | ArrayBuffer> {
    return readFileContent(source, kind, this.files);
  }

  readFileToText(source: string | Blob): Promise<string> {
    return this.readFile(source);
  }

  readFileToBuffer(source: string | Blob): Promise<ArrayBuffer> {
    return this.readFile(source, 'arraybuffer');
  }

  async readFileToImage(source: string | Blob): Promise<HTMLImageElement> {
    // A path is read as bytes and wrapped in a Blob without a MIME type. A Blob goes on directly,
    // without a read.
    return blobToImage(typeof source === 'string' ? new Blob([await this.readFileToBuffer(source)]) : source);
  }

  fileOrBlobToDataURL(blob: Blob): Promise<string> {
    return fileOrBlobToDataURL(blob);
  }

  generatorUrlToFile(options: DownloadOptions): Promise<File> {
    return generatorUrlToFile(options);
  }

  writeData(data: unknown, folder: string, name: string): Promise<unknown> {
    return this.files.writeData(`${folder}/${name}`, data);
  }

  saveFile(path: string, content: BlobPart, saveAs = false, options: object = {}): Promise<unknown> {
    // A raw ArrayBuffer gets a byte view over the same memory; other content passes unchanged. An
    // entry `defaultPath` in the options replaces the path in the save settings.
    return this.files.save(path, content instanceof ArrayBuffer ? new Uint8Array(content) : content, {
      write: 'utf8',
      save: { defaultPath: path, ...options },
      saveAs,
    });
  }

  async copyFileIfExists(source: string, target: string): Promise<void> {
    // A missing source is skipped silently, and the target then keeps what it had.
    if (await this.files.exists(source)) await this.files.copy(source, target);
  }

  clearDirectory(folder: string): Promise<unknown> {
    return this.ext.fs.emptyDirSync(folder);
  }

  // The job.

  getSpeed(query: SpeedQuery, element: SpeedElement) {
    const { config, deviceInfo } = this.ext;
    // An undefined power becomes NaN, not 0, and reaches findSpeedRange like that.
    return findSpeedRange(config.deviceMetaData?.speed, query, element, Number(deviceInfo.power));
  }

  getSpeedScope(query: SpeedQuery, element: SpeedElement) {
    return speedScope(this.getSpeed(query, element), query, element);
  }

  checkIsFlammability(): boolean {
    // The prepared design wins over the parsed job. Its list counts even when it is empty, because
    // ?? falls back on null or undefined only.
    return isFlammable(this.ext.programs.design?.elementsData ?? this.elements);
  }

  hasLaserElement(): boolean {
    return hasLaserWork(this.elements);
  }

  /** Never throws, as a job can run without its picture. */
  async getProcessPreviewShot(scale?: number, fileName?: string) {
    try {
      // The await matters: a bare return would hand a rejected promise to the caller and bypass
      // the catch below.
      return await takePreviewShot(this.ext, { scale, fileName });
    } catch (error) {
      console.log('getProcessPreviewShot =>', error);
      return undefined;
    }
  }

  addCommonToProcessCheckKeys(keys: string[], excluded?: string[]): string[] {
    return processCheckKeys(keys, { ...this.jobKind, excluded });
  }

  addCommonToExportCheckKeys(keys: string[], excluded?: string[]): string[] {
    return exportCheckKeys(keys, { ...this.jobKind, excluded });
  }

  addCommonToWalkBorderCheckKeys(keys: string[], excluded?: string[]): string[] {
    const isPadBuild = Boolean(hostPage.__PAD_CUSTOM_BUILD__);
    return walkBorderCheckKeys(keys, { ...this.jobKind, excluded, isPadBuild });
  }

  // The device.

  async getModalContentByType(
    type: AlarmType,
    alarm: Parameters<typeof buildAlarmModal>[2],
  ): Promise<AlarmModal> {
    return buildAlarmModal(this.ext, type, alarm);
  }

  /** Tells the user that the machine has not recognised its laser head. */
  showUndetectedPower(): void {
    const { connected, config, extInfo } = this.ext;
    // Only an explicit false in the config switches the hint off, so a model that doesn't set it
    // shows the hint.
    if (!connected || config.showUndetectedPower === false || !extInfo.laserHeadNotDetected) return;
    this.ext.ui.showToast({
      type: 'html',
      msg: 'device.list.unrecognized_power',
      linkTips: 'device.process.how_to_resolve',
      duration: 5000,
      bckWhiteColor: true,
      openCb: () => this.openHelp('/doc/device/connect-fail'),
    });
  }

  private openHelp(path: string): void {
    const link = supportSites[accessoryDocRegion()] + path;
    // Without QoApi the whole chain is skipped, the catch included, and nothing opens. A failure
    // to open is only logged.
    hostPage.QoApi?.openNative.openWebInApp(link).catch((error) => this.ext.logError('openHelp', error));
  }

  private get files() {
    return this.ext.fileHelper;
  }

  /**
   * Empty while there is no parsed job, so hasLaserElement passes on an empty list instead of
   * failing.
   */
  private get elements() {
    return this.ext.dataParser?.elementsData ?? [];
  }

  /**
   * Built anew for each call, so the check keys fit the mode and rotary type of that moment.
   */
  private get jobKind() {
    return { mode: this.ext.processingMode, isRoller: this.ext.isRoller };
  }
}
