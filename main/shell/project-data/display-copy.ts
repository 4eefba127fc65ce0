import { copyData } from '@/common/plain-data';
import { MaterialType } from '@/ext-framework/contract/planning';
import type { ProcessingType } from '@/ext-framework/contract/processing';
import type { DisplayProcessing } from '@/ext-framework/contract/project-data';
import { fitProcessingType } from './canvas-form';
import { copiedParts, keepMadeOf, withPhotos } from './component-parts';
import { fitFill, isForOthers, setProcessingType } from './display-parameters';
import type { DisplayConfig } from './editor-canvas';
import { leavePlan } from './former-plan';
import { dropOfficial, entriesOf, overlay, setOfficial } from './processing-entry';
import type { ProjectRecords } from './project-records';
import type { DisplayJSON } from './project-types';
import { imageTypeOf, recommendForEntry, type TypeTable } from './recommendation';
import { limitSpeed } from './speed';

export interface DisplayCopyRequest {
  sourceCanvasId: string;
  targetCanvasId: string;
  displayJSONs?: DisplayJSON[];
}

/** Gives new displays the values of the displays that they were copied from, as far as their canvas allows. */
export function setDisplays(records: ProjectRecords, request: DisplayCopyRequest): void {
  const { targetCanvasId, displayJSONs = [] } = request;
  if (!displayJSONs.length) return;
  const sourceCanvasId = request.sourceCanvasId || originOf(records, request);
  const source = records.record(sourceCanvasId);
  const target = records.record(targetCanvasId);
  const table = records.typeTable;
  const formValues = records.formValues(targetCanvasId);
  const typesFor = ({ type }: DisplayJSON) =>
    records.ext.getProcessingTypes({ mode: target.mode, imageType: imageTypeOf(type) });
  // A display that an undo brings back keeps the last settings of its parts.
  const fresh = displayJSONs.filter(({ id }) => !target.displays[id]);
  if (source === target) for (const display of displayJSONs) keepMadeOf(display, target.displays);
  const copiedOwn = fresh.flatMap((display) => copiedParts(display, source.displays));
  for (const display of [...copiedOwn, ...withPhotos(displayJSONs)]) {
    // A photo may have replaced a shape. The shape's type would not suit it.
    const suits = ({ processingType }: DisplayProcessing) => !isForOthers(records, display, processingType);
    const own = target.displays[display.id];
    if (own && suits(own)) continue;
    const { sourceId = '' } = display;
    const former =
      own ??
      source.displays[sourceId] ??
      target.displays[sourceId] ??
      records.parts.processingOf(sourceId, source.displays);
    const original = former && suits(former) ? former : undefined;
    const { processIgnore = former?.processIgnore } = display;
    const copy = original
      ? copyData(original)
      : records.setDefaultDisplayData(
          targetCanvasId,
          { processingType: own?.typeBefore, ...display, processIgnore },
          table,
        );
    // Keeps the old type and values, as the photo may be replaced by a shape again.
    if (own) Object.assign(copy, { typeBefore: own.processingType, data: { ...copy.data, ...own.data } });
    if (original && sourceCanvasId !== targetCanvasId)
      adaptToCanvas(records, { sourceCanvasId, targetCanvasId }, copy, table);
    // The original may have been filled, or set to be cut, after it was copied. The pasted area would then be cut out.
    if (original) fitFill(copy, typesFor(display), display);
    limitSpeed(records, formValues, copy);
    target.displays[display.id] = copy;
  }
}

/**
 * Finds the canvas from which the displays were copied, for callers that don't name it. Several canvases may contain the
 * same ids if a template was used on each. The one is taken that contains most of the originals, and on which they were
 * selected last.
 */
function originOf(
  records: ProjectRecords,
  { targetCanvasId, displayJSONs = [] }: DisplayCopyRequest,
): string {
  const added = new Set(displayJSONs.map(({ id }) => id));
  // If a template contains both copies and their originals, these don't count.
  const sourceIds = displayJSONs.flatMap(({ sourceId }) =>
    sourceId && !added.has(sourceId) ? [sourceId] : [],
  );
  let origin = targetCanvasId;
  let most = 0;
  for (const canvasId of [targetCanvasId, ...Object.keys(records.data)]) {
    const { displays } = records.record(canvasId);
    const signs = sourceIds.flatMap((id) => [displays[id], records.selectedOn.get(id) === canvasId]);
    const count = signs.filter(Boolean).length;
    if (count > most) [origin, most] = [canvasId, count];
  }
  return origin;
}

function adaptToCanvas(
  records: ProjectRecords,
  { sourceCanvasId, targetCanvasId }: DisplayCopyRequest,
  copy: DisplayProcessing,
  table: TypeTable,
): void {
  const { mode, data } = records.record(targetCanvasId);
  const formerPlans = records.plans.get(copy.plansOf ?? '');
  copy.plansOf = records.plansOf(targetCanvasId);
  // The canvas shows the copy like the original, so it must not become a cut again by itself.
  delete copy.replacedType;
  fitProcessingType(records, mode, copy);
  const sourceMaterial = records.record(sourceCanvasId).data.material || 0;
  const targetMaterial = data.material || 0;
  if (sourceMaterial === targetMaterial) return;
  if (!targetMaterial) {
    for (const [, entry] of entriesOf(copy)) {
      dropOfficial(entry);
      entry.materialType = MaterialType.CUSTOMIZE;
    }
    return;
  }
  // The other canvas may have another material, whose values would be wrong here.
  const { processingData = {} } = records.materialOf(targetCanvasId) ?? {};
  for (const [key, entry] of entriesOf(copy)) {
    const { planType, data: plan } = recommendForEntry(table, key, entry, { processingData, mode });
    if (!Object.keys(plan).length) {
      leavePlan(table, key, entry, { processingData: formerPlans, mode, isForeign: true });
      continue;
    }
    Object.assign(entry, { materialType: MaterialType.OFFICIAL, planType });
    setOfficial(entry, overlay(table.defaults[key], plan));
  }
}

/** Creates the records for displays that were added together. Most of them get the given processing type. */
export function setBatchDisplays(
  records: ProjectRecords,
  { targetCanvasId, displayJSONs = [] }: Omit<DisplayCopyRequest, 'sourceCanvasId'>,
  processingType: ProcessingType,
  engravedIds: string[] = [],
): void {
  const { displays } = records.record(targetCanvasId);
  const formValues = records.formValues(targetCanvasId);
  const table = records.typeTable;
  const configs: DisplayConfig[] = [];
  for (const display of displayJSONs) {
    const fresh = records.setDefaultDisplayData(targetCanvasId, display, table);
    displays[display.id] ??= fresh;
    if (engravedIds.includes(display.id)) {
      const isCaption = display.type === 'TEXT';
      setProcessingType(records, display.id, isCaption ? 'FILL_VECTOR_ENGRAVING' : 'VECTOR_ENGRAVING');
      // When the project is opened again, the type depends on how the canvas shows the display. A caption that is shown as
      // an outline would get other values.
      if (isCaption) configs.push({ id: display.id, config: { isFill: true } });
    } else if (fresh.processingType !== processingType) {
      setProcessingType(records, display.id, processingType);
    }
    limitSpeed(records, formValues, records.display(display.id, targetCanvasId));
  }
  if (configs.length) records.canvas?.updateMultiDisplayConfig(configs);
}
