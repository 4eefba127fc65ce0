import type { ParseRequest } from '@/ext-framework/processing/controller/job-preparation';
import { ProcessController } from '@/ext-framework/processing/controller/process-controller';

export class Lr310Processing extends ProcessController {
  override async parseData(request: ParseRequest): Promise<void> {
    if (!request.isWalkBorder) this.ext.emit('UPDATE_STEP', '');
    await super.parseData(request);
  }
}
