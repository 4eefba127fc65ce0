import type { DeviceExtBase } from '../base/device-ext-base';
import { memoryBeside } from './memory-beside-storage';

type Ext = Pick<DeviceExtBase, 'againProcess' | 'id' | 'instanceId' | 'processing' | 'storage'>;

/**
 * What the native screens have told about the prepared job, one record for each part of it. Stored like the job, so that it
 * outlasts the page. All machines of the model share it, like the program, as the user may switch to another machine before
 * he sends the job.
 */
export class ToldOfJob<T> {
  private ordered?: T[];

  constructor(
    private readonly ext: Ext,
    private readonly name: string,
  ) {}

  /** For a job that is repeated, the records of that job: another machine may have got the next job since. */
  get(): T[] {
    const { againProcess, id, instanceId } = this.ext;
    return this.ordered ?? (againProcess ? this.sent : this.find(id, instanceId));
  }

  /** The records of the machine's last job. */
  get sent(): T[] {
    const { id, instanceId } = this.ext;
    return this.find(instanceId, id);
  }

  /**
   * To be called when a job is ordered. Keeps its records, as the native screens may already send those of the next job
   * while the machine is still being asked. The result ends this.
   */
  hold(): () => void {
    this.ordered = undefined;
    const told = [...this.get()];
    this.ordered = told;
    return () => {
      if (this.ordered === told) this.ordered = undefined;
    };
  }

  /** Any value but a list counts as empty. The records belong to a new job, so the page no longer repeats the last one. */
  set(told: unknown): void {
    this.ext.processing.setIsRepeatProcess(false);
    this.write(this.ext.id, Array.isArray(told) ? [...told] : []);
  }

  /** The machine gets the prepared job. Its records are kept, as the job may be repeated later. */
  noteSent(): void {
    this.write(this.ext.instanceId, this.get());
  }

  private find(meant: string, other: string): T[] {
    return this.read(meant) ?? this.read(other) ?? [];
  }

  private read(owner: string): T[] | undefined {
    const { storage } = this.ext;
    const key = `${this.name}:${owner}`;
    return memoryBeside<T[]>(storage).get(key) ?? storage.get<T[] | undefined>(key);
  }

  private write(owner: string, parts: T[]): void {
    const { storage } = this.ext;
    const key = `${this.name}:${owner}`;
    memoryBeside<T[]>(storage).set(key, parts);
    storage.set(key, parts);
  }
}
