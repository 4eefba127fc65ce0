import { EventEmitter } from '@/common/events';
import { copyData, ownValue, pickFields } from '@/common/plain-data';
import { MaterialType } from '@/ext-framework/contract/planning';
import type { ProcessingType, ProcessMode } from '@/ext-framework/contract/processing';
import type { DeviceFormValues, DisplayProcessing } from '@/ext-framework/contract/project-data';
import { processingOf } from '@/gcode/job/component-parts';
import {
  idsWithOwnParts,
  isFilled,
  keepMadeOf,
  PartProcesses,
  withParts,
  withPhotos,
} from './component-parts';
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

/** The records of a project's canvases, and the defaults of new ones. */
export class ProjectRecords extends EventEmitter {
  /** By canvas id. */
  data: Record<string, CanvasRecord> = {};
  private currentId = '';
  private selection: DisplayJSON[] = [];
  /** By the ids of displays and their parts: the canvas on which they were selected last. */
  readonly selectedOn = new Map<string, string>();
  /** The material chosen for each canvas. Use `materialOf`, which checks whether it is still valid. */
  readonly materials: Record<string, MaterialRecord | undefined> = {};
  /** The model of machine that the material's plans are for, by canvas id. */
  private readonly materialModels: Record<string, string> = {};
  /** By `plansOf`. Also contains plans of former materials and machines, as displays may still have values from them. */
  readonly plans = new Map<string, PlansByType>();
  readonly savedSets: Record<string, SavedParamSet | undefined> = {};
  canvasManager = {} as CanvasManager;
  readonly parts = new PartProcesses();
  readonly formerParts = new FormerParts(() => this.currentId);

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
    for (const id of withParts(displays).keys()) this.selectedOn.set(id, this.currentId);
    for (const display of displays) keepMadeOf(display, known);
    const made = new Map(Object.entries(known));
    for (const display of withPhotos(displays)) {
      // Selecting a part must not change how it is made.
      const shared = known[display.id] ? undefined : processingOf(display, made);
      const fresh = shared && { ...copyData(shared), type: display.type };
      const record = known[display.id] ?? fresh ?? this.setDefaultDisplayData(this.currentId, display);
      this.parts.keep(known, display.id, record);
    }
  }

  /** The ids to which the parameter form applies: the selected displays, and their parts that have their own records. */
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

  /** For an unknown canvas, returns an empty record that is not stored. */
  record(canvasId = this.currentId): CanvasRecord {
    return ownValue(this.data, canvasId) ?? ({ data: {}, displays: {} } as unknown as CanvasRecord);
  }

  /** For an unknown display, returns an empty record that is not stored. */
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
   * The material of a canvas, if it is still valid. Another project may have canvases with the same ids, and other values
   * for the material, or values for another machine.
   */
  materialOf(canvasId = this.currentId): MaterialRecord | undefined {
    const material = this.materials[canvasId];
    const { material: id, plansFor } = this.record(canvasId).data;
    const isForMachine = [plansFor, this.ext.id].includes(this.materialModels[canvasId]);
    return material?.id === id && isForMachine ? material : undefined;
  }

  /** The material and the model of machine that the official values on the canvas are for. */
  plansOf(canvasId = this.currentId): string {
    const { material, plansFor = this.ext.id } = this.record(canvasId).data;
    return material ? `${material} ${plansFor}` : '';
  }

  formValues(canvasId = this.currentId): DeviceFormValues & Pick<CanvasRecord, 'mode'> {
    const { mode, data } = this.record(canvasId);
    return { mode, ...data };
  }

  /**
   * If the machine lacks the mode, the values of the default mode are used. A film printer, for example, also prints
   * canvases that were set up for a laser's attachment.
   */
  completeForm(mode: ProcessMode, values: DeviceFormValues): DeviceFormValues {
    const { defaultDeviceValues: defaults } = this.ext;
    const form = overlay(ownValue(defaults, mode) ?? defaults[DEFAULT_MODE], values);
    // Older versions of the app don't store this field. Without it, the values would also be used on a far stronger or
    // weaker machine.
    if (form.material) form.plansFor ??= this.ext.id;
    return form;
  }

  applyModeStyle(canvasId: string, { mode }: Pick<CanvasRecord, 'mode'>): void {
    const types = this.ext.getProcessingTypes({ mode });
    this.canvasById(canvasId)?.updateDisplayConfig(
      modeDisplayConfig(types, processingTypeStyles.VECTOR_ENGRAVING),
    );
  }

  /** Creates a record, but doesn't store it. */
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

  /** Adds default values where another machine, or an older version of the app, has stored none. */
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

  /** Creates a record with the values that the canvas's material recommends, but doesn't store it. */
  setDefaultDisplayData(
    canvasId: string,
    display: Omit<DisplayJSON, 'id'>,
    table = this.typeTable,
  ): DisplayProcessing {
    const { type, rootComponentId = '' } = display;
    // If the user has switched off a component, this also applies to its parts.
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
