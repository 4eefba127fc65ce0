import type { ParseRequest } from '@/ext-framework/processing/controller/job-preparation';
import { ProcessController } from '@/ext-framework/processing/controller/process-controller';
import { processingOf } from '@/gcode/job/component-parts';
import type { CanvasDeviceData, CanvasElement } from '@/gcode/job/types';
import { transformDeviceData } from '@/gcode/series/lr/data-preparation';
import type { SabloMaxDevice } from '../device/sablo-max-device';

export class SabloMaxProcessing extends ProcessController<SabloMaxDevice> {
  override async parseData(request: ParseRequest): Promise<void> {
    const { ext } = this;
    const { isWalkBorder } = request;
    ext.noRoute = false;
    ext.hasRelief = false;
    const { elements, settings } = await this.readDesign(request);
    // Also set for a frame, as a job that is still being read is made of the same data.
    ext.hasRelief = settings.mode === 'RELIEF_PROCESS' && hasRelief(elements, settings);
    if (!isWalkBorder) {
      ext.noRoute = ext.hasRelief;
      ext.emit('UPDATE_STEP', '');
    }
    await super.parseData({
      isWalkBorder,
      canvasData: elements,
      deviceData: transformDeviceData(settings),
    });
  }
}

function hasRelief(elements: readonly CanvasElement[], { displays }: CanvasDeviceData): boolean {
  return elements.some((element) => {
    const display = processingOf(element, displays);
    return display?.processIgnore === false && display.processingType === 'RELIEF';
  });
}
