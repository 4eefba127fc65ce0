/*
 * Holds what is known of a film printer and what its pages may choose: tables of modes and default
 * parameters, flags for work under way, folders for its files, and the pictures and print
 * parameters to show. Records from the printer become `FilmInfo` through `handleDeviceInfo`, with
 * `config` as the guide. Choices from pages go through `updateReactiveData`, which stores them
 * first and then tells the calibration which keys have changed. Several fields are set from
 * `storage`, `appContext` and `id` while the object is being built, so the base class must have
 * these ready before.
 */
import { uuid } from '@/common/ids';
import type { PlainRecord } from '@/common/records';
import type { DeviceFormValues } from '@/ext-framework/contract/project-data';
import type { SettingsForm } from '@/ext-framework/core/base/write-settings';
import type { PathValues } from '@/ext-framework/core/state/path-store';
import { mergeCatalogues } from '@/ext-framework/messages/catalogue';
import { sharedMessages } from '@/ext-framework/messages/shared-messages';
import { PrinterExt } from '../../printer-core/printer-ext';
import type { PrinterRecord } from '../api/answers';
import { readPrinter } from '../api/answers';
import type { FilmApis } from '../api/requests';
import type { FilmCalibrationController } from '../calibration/film-calibration-controller';
import { debugFormValues } from '../debug/form-values';
import type { FilmDefinition } from '../definition/film-definition';
import type { FilmInfo } from '../film-info';
import { filmMessages } from '../messages/film-messages';
import { type FilmPictures, pv210DarkRes, pv210LightRes } from '../pictures/film-pictures';
import type { FilmOperation } from '../tables/operations';
import {
  filmDefaultPrintParams,
  filmElementDataValues,
  filmProcessingModes,
  filmProcessingTypes,
} from '../tables/print-defaults';

const CLIENT_ID_KEY = 'macAddress';

/** What is chosen for a cleaning while nothing was: both heads, and the normal strength. */
const cleaningDefaults = { cleaningHead: 2, cleaningIntensity: 0 };

/** What a film printer is and what is known of it. */
export abstract class PrinterState extends PrinterExt<FilmInfo, FilmOperation> {
  /**
   * `declare` narrows the type and creates no field. A real field here could start as undefined
   * and wipe out what the base class has already set.
   */
  declare config: FilmDefinition;
  declare apis: FilmApis | null;
  override lang = mergeCatalogues(sharedMessages, filmMessages);
  readonly noRoute = true;
  readonly supports_5G_WIFI = true;
  /** The native screens drive the jobs and show the calibration. */
  readonly isKwsService: boolean = true;

  override processingModes = filmProcessingModes.map(({ value }) => value);
  override processingTypes = filmProcessingTypes;
  /**
   * Hands out the shared table itself, so a change made to the result would show up for all
   * printers.
   */
  override elementDataValues = () => filmElementDataValues;
  /**
   * A copy for each printer: changing its values leaves the defaults in the module as they are.
   */
  override deviceDataValues = structuredClone(filmDefaultPrintParams);

  isCuttingFlag = false;
  isMovePapelFlag = false;
  isProcessDebug = false;
  readonly clientId = this.getMacAddress();
  abstract readonly calibration: FilmCalibrationController;

  /** The same for all printers, for as long as the app stays installed. */
  getMacAddress(): string {
    const { storage } = this;
    const known = storage.get<unknown>(CLIENT_ID_KEY, '');
    // An empty or non-text value counts as none, and a new id is made and stored for the next
    // printer to find.
    if (typeof known === 'string' && known) return known;
    const id = uuid();
    storage.set(CLIENT_ID_KEY, id);
    return id;
  }

  // Its places in the app's folder.

  /** For the open project. */
  readonly tempProjectPath = `temp_project/${this.appContext.projectId ?? this.id}`;
  /**
   * `basePath` is read on each access, but the project's part was set when the object was built
   * and does not follow a later change of project.
   */
  get commonPath(): string {
    return `${this.basePath}/${this.tempProjectPath}`;
  }
  get workDesPath(): string {
    return `${this.commonPath}/workDes.json`;
  }
  get preTaskPath(): string {
    return `${this.commonPath}/preTask.zip`;
  }
  get printInfoPath(): string {
    return `${this.commonPath}/printInfoOut.json`;
  }
  /**
   * Sorted by printer, not by project, so all projects on this printer share it.
   */
  get ripPreviewPath(): string {
    return `${this.basePath}/${this.id}/preview`;
  }
  get ripIccPath(): string {
    return `${this.basePath}/${this.id}/icc`;
  }

  getRes(): FilmPictures {
    return this.appContext.isDarkMode?.value ? pv210DarkRes : pv210LightRes;
  }

  // What it tells.

  handleDeviceInfo(record?: PrinterRecord): FilmInfo {
    return readPrinter(record, this.config);
  }

  protected override readSettings(kv: string | readonly string[]): Promise<PlainRecord> {
    return this.apis!.getConfig({ data: { kv } });
  }
  override get settingsForm(): SettingsForm {
    return { operation: 'setConfig', data: (kv) => ({ kv }) };
  }

  // What pages show and choose.

  /** The print parameters in force. */
  getDeviceFormValuesResolved(): DeviceFormValues {
    if (this.isProcessDebug) return { ...debugFormValues(this) };
    return this.dataSource?.currentModeData ?? {};
  }

  override updateReactiveData(path: string, value: unknown): void;
  override updateReactiveData(values: PathValues): void;
  override updateReactiveData(path: string | PathValues, value?: unknown): void {
    const values: PathValues = typeof path === 'string' ? [[path, value]] : path;
    super.updateReactiveData(values);
    // A subclass provides `calibration`, so an update during construction may still find none. It
    // is told after the values are stored, so that it can read the new ones.
    this.calibration?.onReactiveDataChanged(values.map(([key]) => key));
  }

  updateIntenstityAndHead(): void {
    for (const [key, fallback] of Object.entries(cleaningDefaults)) {
      // Stored text such as "1" becomes 1. What is not a number becomes 0, not the fallback.
      this.updateReactiveData(key, Number(this.storage.get(key, fallback)) || 0);
    }
  }

  /** `message` is a key or a text. Of toasts with the same id one is shown. */
  showToast(icon: 'info' | 'success' | 'warning', message: string, uniqueId?: string): void {
    const toast = { icon, message, uniqueId, wordBreak: 'break-word' };
    this.ui.showOvdToast(toast);
  }
}
