import { ProcessController } from '@/ext-framework/processing/controller/process-controller';
import { TaskNote } from '@/ext-framework/processing/job/job-tasks';
import type { Cm420Ext } from '../device/cm420-ext';

export class Cm420Processing extends ProcessController<Cm420Ext> {
  /** To be called after the new task was created, and before the native side tells the types of the next job. */
  async noteTypes(): Promise<void> {
    const { nativeTypes, tasks } = this.ext;
    const types = nativeTypes.get().join(' ');
    if (types) await tasks.note(TaskNote.processingTypes, types);
    nativeTypes.noteSent();
  }

  /**
   * Restores the types of the repeated job. With those of a later one, the smoke fan might run too slowly, or the job be
   * refused for its head.
   */
  override async copyProcessSource(taskId?: string): Promise<string | undefined> {
    const { nativeTypes, tasks } = this.ext;
    const types = taskId && (await tasks.readNote(TaskNote.processingTypes, taskId));
    const copied = await super.copyProcessSource(taskId);
    if (copied && types) nativeTypes.set(types.split(' '));
    return copied;
  }
}
