import { ProcessController } from '@/ext-framework/processing/controller/process-controller';
import { TaskNote } from '@/ext-framework/processing/job/job-tasks';
import type { Cm420Ext } from '../device/cm420-ext';

export class Cm420Processing extends ProcessController<Cm420Ext> {
  /** Belongs behind the new task, and ahead of news of the next one. */
  async noteTypes(): Promise<void> {
    const { nativeTypes, tasks } = this.ext;
    const types = nativeTypes.get().join(' ');
    if (types) await tasks.note(TaskNote.processingTypes, types);
    nativeTypes.noteSent();
  }

  /** By those of the job since, it would get too little of the smoke fan, or be refused for its head. */
  override async copyProcessSource(taskId?: string): Promise<string | undefined> {
    const { nativeTypes, tasks } = this.ext;
    const types = taskId && (await tasks.readNote(TaskNote.processingTypes, taskId));
    const copied = await super.copyProcessSource(taskId);
    if (copied && types) nativeTypes.set(types.split(' '));
    return copied;
  }
}
