import { ProcessController } from '@/ext-framework/processing/controller/process-controller';
import type { Cm420Ext } from '../device/cm420-ext';

/** Also tells of a job that is older than this start of the app. */
const FILE = 'processingTypes.txt';

export class Cm420Processing extends ProcessController<Cm420Ext> {
  /** Belongs behind the new task, and ahead of news of the next one. */
  async noteTypes(repeated?: string): Promise<void> {
    const { taskProcessingTypes, tasks } = this.ext;
    const types = repeated ? await tasks.partsOf(repeated, FILE) : taskProcessingTypes.join(' ');
    if (types) await tasks.noteParts(types, FILE);
  }

  /** By those of the job since, it would get too little of the smoke fan, or be refused for its head. */
  override async copyProcessSource(taskId?: string): Promise<string | undefined> {
    const { nativeTypes, tasks } = this.ext;
    const types = taskId && (await tasks.partsOf(taskId, FILE));
    const copied = await super.copyProcessSource(taskId);
    if (copied && types) nativeTypes.set(types.split(' '));
    return copied;
  }
}
