/*
 * Offers the processing records of a project as one object, through which the rest of the program
 * reads and changes them. The state itself lies in the inherited ProjectRecords, and the work is
 * largely done by functions from the neighbouring modules that take these records as their first
 * argument; `operation` binds them to this instance. Some getters build an export from the
 * records, while others, such as `currentModeData`, hand out the live record. An undo passes
 * through `setDeviceData`, which puts a display back and then adapts it to the present device,
 * mode and material. `deleteDisplays` has to note the parts before that, so that a later undo can
 * find them.
 */
import { copyData } from '@/common/plain-data';
import type { ElementDefaults } from '@/ext-framework/contract/ext';
import { MaterialType } from '@/ext-framework/contract/planning';
import type { ImageType, ProcessingType, ProcessMode } from '@/ext-framework/contract/processing';
import type {
  DeviceFormValues,
  DisplayProcessing,
  ProcessingEntry,
  ProcessingParams,
  ProjectDataSource as ProjectDataSourceContract,
} from '@/ext-framework/contract/project-data';
import { checkProcessingType, fitProcessingType, setDeviceFormValues, setDeviceMode } from './canvas-form';
import { setBatchDisplays, setDisplays } from './display-copy';
import {
  powerMinMaxRangeToPower,
  saveParam,
  setMaterialType,
  setMatrixParam,
  setOtherProcessParamValues,
  setProcessHead,
  setProcessingType,
  setProcessParamValues,
  transformProcessParamValues,
} from './display-parameters';
import { exportCanvas, exportForJob } from './export-canvas';
import { setProcessDataValues, updateSelectedAttributes } from './form-edits';
import { resetData, setProjectData } from './load-project';
import { batchUpdateLaser, batchUpdateOfficialMaterial, renewPlans, setLaser, setMaterial } from './material';
import { setMatrixParamFromOutside, updateParamTest } from './parameter-test';
import { entriesOf } from './processing-entry';
import { ProjectRecords } from './project-records';
import type { CanvasRecord, ExportedCanvas, MaterialRecord, SavedParamSet } from './project-types';
import {
  currentProcessing,
  defaultPlanType,
  defaultProcessingType,
  type ExtensionValues,
  imageTypeOf,
  ownParameters,
  type Recommendation,
  type RecommendationRequest,
  recommend,
} from './recommendation';
import {
  assignProcessDataValues,
  getCurrentElementsProcessing,
  getProcessDataValues,
  getSaveParamValues,
  getSingleElementProcessingTypes,
} from './selection-values';
import { limitSpeed } from './speed';

/**
 * The processing side of the project: how every canvas and every display on it is to be processed. All operations are
 * synchronous, and work on the current canvas unless another one is named.
 */
export class ProjectDataSource extends ProjectRecords implements ProjectDataSourceContract {
  customToolManager: ProjectDataSourceContract['customToolManager'];
  isMaterialGCodeGenerate = false;

  // The options and default values of the current device.

  set defaultDeviceValues(values: ExtensionValues['defaultDeviceValues']) {
    this.ext.defaultDeviceValues = values;
  }

  set defaultElementValue(values: ExtensionValues['defaultElementValue']) {
    this.ext.defaultElementValue = values;
  }

  set getSpeedScope(operation: ExtensionValues['getSpeedScope']) {
    this.ext.getSpeedScope = operation;
  }

  /**
   * Returns the device's function itself, not a list, so a caller goes on to call it, as in
   * `source.getProcessingTypes({ mode })`.
   */
  get getProcessingTypes(): ExtensionValues['getProcessingTypes'] {
    return this.ext.getProcessingTypes;
  }

  set getProcessingTypes(operation: ExtensionValues['getProcessingTypes']) {
    this.ext.getProcessingTypes = operation;
  }

  get getDefaultElementValues(): ElementDefaults {
    return this.typeTable.defaults;
  }

  getImageType(displayType: string): ImageType {
    return imageTypeOf(displayType);
  }

  getDefaultProcessingType(mode: ProcessMode, imageType: ImageType, isFill: boolean): ProcessingType {
    return defaultProcessingType(this.ext, mode, imageType, isFill);
  }

  getDefaultPlanType(type: ProcessingType): string {
    return defaultPlanType(this.typeTable, type);
  }

  getCurrentProcessing(entry: ProcessingEntry, mode: ProcessMode): ProcessingParams {
    return currentProcessing(entry, mode);
  }

  getRecommendParamValues(request: RecommendationRequest): Recommendation {
    return recommend(this.typeTable, request);
  }

  // The canvases.

  get projectData(): Map<string, ExportedCanvas> {
    // The map is built anew at each read. Adding or removing canvases in it doesn't change the
    // project.
    return new Map(Object.entries(this.data).map(([id, record]) => [id, exportCanvas(record)]));
  }

  deviceDataFormatter(canvasId: string): ExportedCanvas {
    return exportCanvas(this.record(canvasId));
  }

  get deviceData(): ExportedCanvas {
    // The defaults are passed as a function, so the type table is read only if the export asks for
    // them.
    return exportForJob(this.record(), () => this.getDefaultElementValues);
  }

  get currentDeviceData(): ExportedCanvas {
    return this.deviceData;
  }

  get currentModeData(): DeviceFormValues {
    return this.record().data;
  }

  get currentDeviceModeData(): DeviceFormValues & { mode: ProcessMode } {
    return this.formValues();
  }

  getDeviceFormValues(canvasId?: string): DeviceFormValues & { mode: ProcessMode | '' } {
    // A form without a mode gives an empty string here, so callers always find the key `mode`.
    const { mode = '', ...values } = this.formValues(canvasId);
    return { mode, ...values };
  }

  getModeById(canvasId: string): CanvasRecord | undefined {
    // This is the live record, not an export, and it is undefined for an id that the project
    // doesn't have.
    return this.data[canvasId];
  }

  removeCanvas(canvasId: string): void {
    delete this.data[canvasId];
  }

  /**
   * An undo may restore a display from before another machine, mode or material was chosen, so its values are renewed. The
   * editor's own record stays as it is, for the next undo.
   */
  setDeviceData(displayId: string, former: DisplayProcessing): void {
    const { displays } = this.record();
    const display = copyData(former);
    const parts = this.formerParts.bringBack(displayId, display, displays);
    this.parts.keep(displays, displayId, display);
    // The display itself comes first, then the parts that came back with it, if there are any.
    // Each goes through the same renewal.
    for (const [id, record] of [[displayId, display] as const, ...(parts ?? [])]) this.renew(id, record);
    // Set again, because a selected part may have lost its record, and gets a new one by this.
    if (parts) this.elements = [...this.elements];
  }

  /**
   * Adapts a restored display in a fixed order: values that are lacking, plans, the type that the
   * mode offers, and last the speed. The limit must come last, because the steps before it can
   * bring in another speed or another type. A restored speed of 200 on a device that allows 50
   * ends at 50.
   */
  private renew(displayId: string, display: DisplayProcessing): void {
    // A restored record may be empty or have no entries, and then there is nothing to renew.
    if (!display?.data) return;
    this.completeValues(display);
    renewPlans(this, display);
    const config = fitProcessingType(this, this.record().mode, display);
    // The canvas is told only if fitting the type gave a new drawing style, and only if there is a
    // canvas.
    if (config) this.canvas?.updateMultiDisplayConfig([{ id: displayId, config }]);
    limitSpeed(this, this.formValues(), display);
  }

  deleteDisplays(displayIds: string[]): void {
    const { displays } = this.record();
    // Noted before the deletion, as an undo creates the parts anew, as copies of others.
    this.formerParts.note(
      displayIds.map((id) => ({ id })),
      displays,
    );
    for (const id of displayIds) delete displays[id];
  }

  /**
   * These fields are set after the constructor of ProjectRecords has run, so that constructor
   * can't call them. A caller passes the arguments of the imported function without its first one,
   * the records.
   */
  readonly resetData = this.operation(resetData);
  readonly setProjectData = this.operation(setProjectData);
  readonly setDeviceMode = this.operation(setDeviceMode);
  readonly setDeviceFormValues = this.operation(setDeviceFormValues);
  readonly checkProcessingType = this.operation(checkProcessingType);
  readonly setDisplays = this.operation(setDisplays);
  readonly setBatchDisplays = this.operation(setBatchDisplays);

  // Materials, lasers and saved parameter sets.

  set officialMaterial({ id, value }: { id: string; value: MaterialRecord | undefined }) {
    this.keepMaterial(id, value);
  }

  getOfficialMaterial(canvasId = this.canvasId): MaterialRecord | undefined {
    return this.materials[canvasId];
  }

  readonly setMaterial = this.operation(setMaterial);
  readonly batchUpdateOfficialMaterial = this.operation(batchUpdateOfficialMaterial);
  readonly setLaser = this.operation(setLaser);
  readonly batchUpdateLaser = this.operation(batchUpdateLaser);

  set customProcessData(set: SavedParamSet) {
    // A set with the same id replaces the earlier one, so in a batch the last one wins.
    this.savedSets[set.id] = set;
  }

  batchUpdateCustomProcessData(sets: SavedParamSet[]): void {
    for (const set of sets) this.customProcessData = set;
  }

  getCustomProcessData(setId: string): ProcessingParams {
    const set = this.savedSets[setId];
    // An unknown id, or a set that names no processing type, gives an empty object, because the
    // parameters can only be chosen for a known type.
    return set?.processingType ? ownParameters(this.typeTable, set.processingType, set) : {};
  }

  /** When a saved set is deleted, displays that use its values keep them. */
  removeProcessingParam(setId: string): void {
    // Goes through the displays of all canvases, not only the current one.
    const displays = Object.values(this.data).flatMap((record) => Object.values(record.displays));
    for (const [, entry] of displays.flatMap(entriesOf)) {
      // Only the reference to the set is replaced. The parameters aren't touched, so a power of 77
      // from the set stays 77.
      if (entry.materialType === setId) entry.materialType = MaterialType.CUSTOMIZE;
    }
  }

  // One display.

  readonly saveParam = this.operation(saveParam);
  readonly setMaterialType = this.operation(setMaterialType);
  readonly setMatrixParam = this.operation(setMatrixParam);
  readonly setOtherProcessParamValues = this.operation(setOtherProcessParamValues);
  readonly setProcessHead = this.operation(setProcessHead);
  readonly setProcessingType = this.operation(setProcessingType);
  readonly setProcessParamValues = this.operation(setProcessParamValues);
  readonly updateSpeed = this.operation(limitSpeed);
  /**
   * Assigned without `operation`, because this function and the next one take no records and work
   * on their arguments alone.
   */
  readonly transformProcessParamValues = transformProcessParamValues;
  readonly powerMinMaxRangeToPower = powerMinMaxRangeToPower;

  // The selected displays, and those of a test matrix.

  readonly setProcessDataValues = this.operation(setProcessDataValues);
  readonly updateSelectedAttributes = this.operation(updateSelectedAttributes);
  readonly getProcessDataValues = this.operation(getProcessDataValues);
  readonly getSaveParamValues = this.operation(getSaveParamValues);
  readonly assignProcessDataValues = assignProcessDataValues;
  readonly getCurrentElementsProcessing = this.operation(getCurrentElementsProcessing);
  readonly getSingleElementProcessingTypes = this.operation(getSingleElementProcessingTypes);
  readonly setMatrixParamFromOutside = this.operation(setMatrixParamFromOutside);
  readonly updateParamTest = this.operation(updateParamTest);

  dispose(): void {
    // Only the listeners go. The records stay readable for whoever still holds this object.
    this.removeAllListeners();
  }

  /**
   * Turns a function on records into one that has them built in, with the types of the other
   * arguments and of the result kept. The arrow function holds on to this instance, so the result
   * can also be passed on by itself, for example as a callback.
   */
  private operation<A extends unknown[], R>(run: (records: ProjectRecords, ...args: A) => R) {
    return (...args: A): R => run(this, ...args);
  }
}
