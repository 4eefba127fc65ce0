import { EventEmitter } from '@/common/events';
import { copyData, ownValue, pickFields } from '@/common/plain-data';
import { MaterialType } from '@/ext-framework/contract/planning';
import type { ProcessingType, ProcessMode } from '@/ext-framework/contract/processing';
import type { DeviceFormValues, DisplayProcessing } from '@/ext-framework/contract/project-data';
import { processingOf } from '@/gcode/job/component-parts';
import { idsWithOwnParts, isFilled, keepMadeOf, PartProcesses, withPhotos } from './component-parts';
import {
  type CanvasManager,
  canvasById,
  currentCanvas,
  type EditorCanvas,
  modeDisplayConfig,
} from './editor-canvas';
import { FormerParts } from './former-parts';
import { overlay } from './processing-entry';
import { processingTypeStyles } from './processing-type-styles';
import {
  type CanvasRecord,
  type DisplayJSON,
  type MaterialRecord,
  type PlansByType,
  projectDeviceKeys,
  type SavedParamSet,
} from './project-types';
import {
  defaultPlanType,
  defaultProcessingType,
  type ExtensionValues,
  imageTypeOf,
  readTypeTable,
  recommendForEntry,
  type TypeTable,
  withOwnLaser,
} from './recommendation';
import { limitSpeed } from './speed';

const DEFAULT_MODE = 'LASER_PLANE';

/** The records of a project's canvases, and how new ones begin. */
export class ProjectRecords extends EventEmitter {
  /** By canvas id. */
  data: Record<string, CanvasRecord> = {};
  private currentId = '';
  private selection: DisplayJSON[] = [];
  /** The material chosen for each canvas; `materialOf` tells whether it still holds. */
  readonly materials: Record<string, MaterialRecord | undefined> = {};
  /** Of the machine that the material's plans are for, by canvas id. */
  private readonly materialModels: Record<string, string> = {};
  /** By `plansOf`, also of former materials and machines: what a display has may still be from them. */
  readonly plans = new Map<string, PlansByType>();
  readonly savedSets: Record<string, SavedParamSet | undefined> = {};
  canvasManager = {} as CanvasManager;
  readonly parts = new PartProcesses();
  readonly formerParts = new FormerParts();

  constructor(public ext: ExtensionValues) {
    super();
  }

  get canvasId(): string {
    return this.currentId;
  }

  set canvasId(canvasId: string) {
    if (!canvasId) return;
    this.currentId = canvasId;
    this.setCanvas(canvasId);
  }

  /** The selected displays. */
  get elements(): DisplayJSON[] {
    return this.selection;
  }

  set elements(displays: DisplayJSON[]) {
    this.selection = displays;
    const known = this.record().displays;
    this.parts.note(displays);
    this.formerParts.noteSelection(displays);
    for (const display of displays) keepMadeOf(display, known);
    const made = new Map(Object.entries(known));
    for (const display of withPhotos(displays)) {
      // Who only looks at a part leaves it as it is made.
      const shared = known[display.id] ? undefined : processingOf(display, made);
      const fresh = shared && { ...copyData(shared), type: display.type };
      const record = known[display.id] ?? fresh ?? this.setDefaultDisplayData(this.currentId, display);
      this.parts.keep(known, display.id, record);
    }
  }

  /** What the parameter form is for: the selected displays, and what has a record of its own in them. */
  get selectedIds(): string[] {
    return idsWithOwnParts(this.selection, this.record().displays);
  }

  setCanvas(canvasId: string): void {
    this.data[canvasId] ??= this.setDefaultCanvasData(canvasId);
  }

  get typeTable(): TypeTable {
    return readTypeTable(this.ext);
  }

  get canvas(): EditorCanvas | undefined {
    return currentCanvas(this.canvasManager);
  }

  canvasById(canvasId: string): EditorCanvas | undefined {
    return canvasById(this.canvasManager, canvasId);
  }

  /** An unknown canvas answers as an empty one, which is stored nowhere. */
  record(canvasId = this.currentId): CanvasRecord {
    return ownValue(this.data, canvasId) ?? ({ data: {}, displays: {} } as unknown as CanvasRecord);
  }

  /** An unknown display, too. */
  display(displayId: string, canvasId = this.currentId): DisplayProcessing {
    return (
      ownValue(this.record(canvasId).displays, displayId) ?? ({ data: {} } as unknown as DisplayProcessing)
    );
  }

  keepMaterial(canvasId: string, material: MaterialRecord | undefined): void {
    this.materials[canvasId] = material;
    this.materialModels[canvasId] = this.ext.id;
    if (material) this.plans.set(`${material.id} ${this.ext.id}`, material.processingData ?? {});
  }

  /**
   * The canvases of another project may have the same ids, and its materials other values, or those for another machine.
   */
  materialOf(canvasId = this.currentId): MaterialRecord | undefined {
    const material = this.materials[canvasId];
    const { material: id, plansFor } = this.record(canvasId).data;
    const isForMachine = [plansFor, this.ext.id].includes(this.materialModels[canvasId]);
    return material?.id === id && isForMachine ? material : undefined;
  }

  /** What the official values on the canvas are for. */
  plansOf(canvasId = this.currentId): string {
    const { material, plansFor = this.ext.id } = this.record(canvasId).data;
    return material ? `${material} ${plansFor}` : '';
  }

  /** Whether a display comes from before the canvas got plans for another model of machine. */
  isForOtherModel(plansOf: string): boolean {
    const { plansFor = this.ext.id } = this.record().data;
    return plansOf !== '' && !plansOf.endsWith(` ${plansFor}`);
  }

  formValues(canvasId = this.currentId): DeviceFormValues & Pick<CanvasRecord, 'mode'> {
    const { mode, data } = this.record(canvasId);
    return { mode, ...data };
  }

  /**
   * A film printer has no mode for canvases that were set up for a laser's attachment. It prints them all the same, by its
   * own values.
   */
  completeForm(mode: ProcessMode, values: DeviceFormValues): DeviceFormValues {
    const { defaultDeviceValues: defaults } = this.ext;
    const form = overlay(ownValue(defaults, mode) ?? defaults[DEFAULT_MODE], values);
    // An older version doesn't write it, and the next machine may be far stronger, or weaker.
    if (form.material) form.plansFor ??= this.ext.id;
    return form;
  }

  applyModeStyle(canvasId: string, { mode }: Pick<CanvasRecord, 'mode'>): void {
    const types = this.ext.getProcessingTypes({ mode });
    this.canvasById(canvasId)?.updateDisplayConfig(
      modeDisplayConfig(types, processingTypeStyles.VECTOR_ENGRAVING),
    );
  }

  /** A fresh record, not stored yet. */
  setDefaultCanvasData(
    canvasId: string,
    init: Partial<Pick<CanvasRecord, 'mode' | 'data'>> = {},
  ): CanvasRecord {
    const mode = init.mode || DEFAULT_MODE;
    const workpiece = pickFields(init.data ?? {}, projectDeviceKeys);
    const data = this.completeForm(mode, workpiece);
    this.applyModeStyle(canvasId, { mode });
    return { mode, data, displays: {} };
  }

  /** What another machine, or an older version, had no values for begins with the defaults. */
  completeValues({ type, data }: Pick<DisplayProcessing, 'type' | 'data'>, table = this.typeTable): void {
    for (const { value } of this.ext.getProcessingTypes({ imageType: imageTypeOf(type) })) {
      if (!table.defaults[value]) continue;
      data[value] ??= {
        materialType: MaterialType.CUSTOMIZE,
        planType: defaultPlanType(table, value),
        parameter: { customize: {} },
      };
    }
    for (const [key, entry] of Object.entries(data)) {
      const { customize, official } = entry.parameter ?? {};
      const defaults = table.defaults[key as ProcessingType];
      if (customize) entry.parameter.customize = withOwnLaser(overlay(defaults, customize), defaults);
      if (official) entry.parameter.official = withOwnLaser(overlay(defaults, official), defaults);
    }
  }

  /** A fresh record, not stored yet, with the values that the canvas's material recommends. */
  setDefaultDisplayData(
    canvasId: string,
    display: Omit<DisplayJSON, 'id'>,
    table = this.typeTable,
  ): DisplayProcessing {
    const { type, rootComponentId = '' } = display;
    // What the user has switched off is so with all its parts.
    const { processIgnore = this.display(rootComponentId, canvasId).processIgnore } = display;
    const isFill = isFilled(display);
    const { mode = DEFAULT_MODE } = this.record(canvasId);
    const imageType = imageTypeOf(type);
    const isOffered = this.ext
      .getProcessingTypes({ mode, imageType })
      .some((entry) => entry.value === display.processingType && entry.isFill === isFill);
    const data: DisplayProcessing['data'] = {};
    this.completeValues({ type, data }, table);
    const material = this.materialOf(canvasId);
    const processingData = (material?.id && material.processingData) || {};
    for (const key of Object.keys(processingData) as ProcessingType[]) {
      const entry = data[key] ?? { materialType: MaterialType.OFFICIAL, parameter: {} };
      const recommended = recommendForEntry(table, key, entry, { processingData, mode });
      const official = overlay(table.defaults[key], recommended.data);
      const { planType } = recommended;
      data[key] = {
        materialType: MaterialType.OFFICIAL,
        planType,
        parameter: { ...entry.parameter, official },
      };
    }
    const fresh: DisplayProcessing = {
      type,
      isFill,
      processIgnore: Boolean(processIgnore),
      processingType: isOffered
        ? display.processingType!
        : defaultProcessingType(this.ext, mode, imageType, isFill),
      plansOf: this.plansOf(canvasId),
      data,
    };
    limitSpeed(this, this.formValues(canvasId), fresh);
    return fresh;
  }
}
