import { AsyncQueue } from '@/common/queue';
import { createPauses } from '@/common/slices';
import type { JobPlatform } from './platform';

/**
 * Writes the files of a job. What is queued waits until `finishImgSave`, so that all records are made before the
 * first file is touched, and is then written two at a time.
 */
export class FileProcessor {
  private readonly queue = new AsyncQueue(2);
  private readonly pause = createPauses();
  private failures: unknown[] = [];

  constructor(
    private readonly platform: JobPlatform,
    readonly isStopped: () => boolean,
  ) {
    this.queue.pause();
  }

  addImgProcessTask(task: () => Promise<unknown>): void {
    this.queue
      .pushAsync(() => {
        this.throwIfStopped();
        return task();
      })
      .catch((error) => this.failures.push(error));
  }

  /** Waits for all queued writes, then fails with the first error: no program may come from missing files. */
  async finishImgSave(): Promise<void> {
    this.queue.resume();
    await this.queue.drain();
    const failures = this.failures.splice(0);
    this.throwIfStopped();
    if (failures.length) throw failures[0];
  }

  write(path: string, content: unknown): Promise<unknown> {
    return this.platform.fs.writeData(path, content);
  }

  async writeJson(path: string, value: unknown): Promise<unknown> {
    // The lists of a large design are long, so the page gets a pause before each.
    await this.pause();
    return this.write(path, JSON.stringify(value, null, 2));
  }

  throwIfStopped(): void {
    if (this.isStopped()) throw new Error('interrupt');
  }
}
