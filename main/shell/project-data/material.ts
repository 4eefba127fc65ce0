import { MaterialType } from '@/ext-framework/contract/planning';
import type { ProcessingType } from '@/ext-framework/contract/processing';
import type { DisplayProcessing } from '@/ext-framework/contract/project-data';
import { type FormerPlan, leavePlan, officialValues, returnToPlan } from './former-plan';
import { entriesOf, overlay, setCustomize, setOfficial, valuesInEffect } from './processing-entry';
import type { ProjectRecords } from './project-records';
import { DataSourceEvent, type MaterialRecord, type PlansByType, PlanType } from './project-types';
import { imageTypeOf, planTypesOf, recommendForEntry } from './recommendation';
import { limitSpeed, limitSpeeds, restoreSpeed } from './speed';

export interface MaterialChoice extends MaterialRecord {
  /** The material stays the same, and only its plans have changed. */
  justUpdateProcessingData?: boolean;
}

/**
 * Gives the display the plans that its canvas has now. Returns those on which its values have been based so far. They are
 * foreign if they are for another material or model of machine. Without a material, the user goes on with the last one's.
 */
function replacePlans(records: ProjectRecords, display: DisplayProcessing, canvasId?: string): FormerPlan {
  const { plansOf = '' } = display;
  const present = records.plansOf(canvasId);
  display.plansOf = present;
  const { mode, data } = records.record(canvasId);
  const isForOtherModel = plansOf !== '' && !plansOf.endsWith(` ${data.plansFor ?? records.ext.id}`);
  const isForeign = present ? plansOf !== present : isForOtherModel;
  return { processingData: records.plans.get(plansOf), mode, isForeign };
}

/** Sets the material of the current canvas. Its recommended values replace those in effect. */
export function setMaterial(records: ProjectRecords, choice: MaterialChoice): void {
  const { justUpdateProcessingData: isUpdate, ...material } = choice;
  const { id, thickness = null, diameter = null, processingData = {} } = material;
  const canvas = records.record();
  records.keepMaterial(records.canvasId, id > 0 ? material : undefined);
  canvas.data.plansFor = records.ext.id;
  if (!isUpdate) {
    const perimeter = diameter === null ? null : diameter * Math.PI;
    Object.assign(canvas.data, { material: id, diameter, perimeter, thickness });
  }
  const table = records.typeTable;
  const { mode } = canvas;
  for (const display of Object.values(canvas.displays)) {
    const former = replacePlans(records, display);
    for (const [type, entry] of entriesOf(display)) {
      returnToPlan(table, type, entry);
      const { planType, data } = recommendForEntry(table, type, entry, { processingData, mode });
      // Undoes a speed limit first, as the plan may contain no speed.
      restoreSpeed(entry);
      if (!id || !Object.keys(data).length) {
        leavePlan(table, type, entry, former);
        entry.materialType = MaterialType.CUSTOMIZE;
        setCustomize(entry, overlay(table.defaults[type], valuesInEffect(entry)));
        continue;
      }
      const official = officialValues(table, type, entry, former, data);
      const keepsPlan = isUpdate && planTypesOf(table, type).includes(entry.planType ?? PlanType.OFFICIAL);
      if (!keepsPlan) entry.planType = planType;
      if (!isUpdate) entry.materialType = MaterialType.OFFICIAL;
      setOfficial(entry, official);
    }
  }
  if (canvas.mode === 'KNIFE_COMBINE' && id && !isUpdate) chooseKnife(records, processingData);
  limitSpeeds(records);
}

/** In the order of preference. */
const knives: { processingType: ProcessingType; processHead: string }[] = [
  { processingType: 'KNIFE_CUTTING', processHead: 'PASSIVE_KNIFE' },
  { processingType: 'ACTIVE_KNIFE_CUT', processHead: 'ACTIVE_CUT' },
  { processingType: 'ACTIVE_DISC_PRESS', processHead: 'ACTIVE_DISC' },
];

/** If there are several knives, the material decides which of them is used. */
function chooseKnife(records: ProjectRecords, processingData: PlansByType): void {
  const knife = knives.find(({ processingType }) => processingData[processingType]);
  const moved = Object.values(records.record().displays).filter(
    ({ type, processingType }) =>
      knife && imageTypeOf(type) === 'VECTOR' && processingType !== knife.processingType,
  );
  for (const display of moved) Object.assign(display, knife);
  if (moved.length) records.emit(DataSourceEvent.KNIFE_COMBINE_MATERIAL_TOAST);
}

/**
 * Updates materials that were loaded again from the library. A canvas keeps its values, unless they are for another model of
 * machine, with which a strong laser would burn as long as a weak one. The library of this model may lack the material.
 */
export function batchUpdateOfficialMaterial(records: ProjectRecords, materials: MaterialRecord[]): void {
  const table = records.typeTable;
  for (const [canvasId, { mode, data: canvasData, displays }] of Object.entries(records.data)) {
    const isForeign = (canvasData.plansFor ?? records.ext.id) !== records.ext.id;
    const missing: MaterialRecord | undefined = isForeign ? { id: Number(canvasData.material) } : undefined;
    const material = materials.find(({ id }) => id === canvasData.material) ?? missing;
    if (!material?.id) continue;
    records.keepMaterial(canvasId, material);
    const { processingData } = material;
    canvasData.plansFor = records.ext.id;
    for (const display of Object.values(displays)) {
      const former = replacePlans(records, display, canvasId);
      for (const [type, entry] of entriesOf(display)) {
        if (isForeign) restoreSpeed(entry);
        returnToPlan(table, type, entry);
        const { data } = recommendForEntry(table, type, entry, { processingData, mode });
        if (Object.keys(data).length) {
          const official =
            isForeign || entry.missingPlan
              ? officialValues(table, type, entry, former, data)
              : overlay(table.defaults[type], data, entry.parameter?.official);
          setOfficial(entry, official);
        } else {
          leavePlan(table, type, entry, former);
        }
      }
    }
    limitSpeeds(records, canvasId);
  }
}

/**
 * For a display that an undo has restored from before another material was chosen. Its official values may be far too strong
 * for the new one.
 */
export function renewPlans(records: ProjectRecords, display: DisplayProcessing): void {
  const isSame = display.plansOf === records.plansOf();
  const former = replacePlans(records, display);
  const table = records.typeTable;
  const { processingData } = records.materialOf() ?? {};
  const { mode } = records.record();
  for (const [type, entry] of entriesOf(display)) {
    returnToPlan(table, type, entry);
    if (entry.materialType !== MaterialType.OFFICIAL || (isSame && !entry.missingPlan)) continue;
    restoreSpeed(entry);
    const { planType, data } = recommendForEntry(table, type, entry, { processingData, mode });
    if (Object.keys(data).length) {
      entry.planType = planType;
      setOfficial(entry, officialValues(table, type, entry, former, data));
    } else {
      leavePlan(table, type, entry, former);
    }
  }
}

/**
 * Changes the laser. Official values follow it if the material has a plan for it. If not, the values are reset to the
 * defaults if the user has chosen the laser. If it was only mounted, nothing changes, as the machine refuses jobs for the
 * other laser.
 */
export function setLaser(
  records: ProjectRecords,
  canvasId: string,
  displayId: string,
  laser: unknown,
  { table = records.typeTable, isChosen = true } = {},
): void {
  const { mode, data: canvasData } = records.record(canvasId);
  const processingData = records.materialOf(canvasId)?.processingData;
  const display = records.display(displayId, canvasId);
  for (const [type, entry] of entriesOf(display)) {
    const known = valuesInEffect(entry);
    if (!known.laser || known.laser === laser) continue;
    // Undoes a speed limit first, as the other laser's plan may contain no speed.
    restoreSpeed(entry);
    if (entry.materialType === MaterialType.OFFICIAL && canvasData.material) {
      const options = { processingData, mode, planType: PlanType.OFFICIAL, laser };
      const { planType, data } = recommendForEntry(table, type, entry, options);
      if (Object.keys(data).length && (data.laser ?? laser) === laser) {
        const official = officialValues(table, type, entry, { processingData, mode }, data);
        entry.planType = planType;
        entry.parameter.official = { ...official, laser };
        continue;
      }
      if (!isChosen) continue;
      entry.materialType = MaterialType.CUSTOMIZE;
      setCustomize(entry, overlay(table.defaults[type]));
    }
    setCustomize(entry, { ...entry.parameter.customize, laser });
  }
  limitSpeed(records, records.formValues(canvasId), display);
}

export function batchUpdateLaser(
  records: ProjectRecords,
  laser: unknown,
  { keepCustomizeParameter: isOnlyMounted = false } = {},
): void {
  const options = { table: records.typeTable, isChosen: !isOnlyMounted };
  for (const [canvasId, { displays }] of Object.entries(records.data)) {
    for (const displayId of Object.keys(displays)) setLaser(records, canvasId, displayId, laser, options);
  }
  records.emit(DataSourceEvent.UPDATE_FORM_DATA);
}
