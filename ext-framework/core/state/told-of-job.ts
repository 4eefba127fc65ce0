import type { DeviceExtBase } from '../base/device-ext-base';
import { memoryBeside } from './memory-beside-storage';

type Ext = Pick<DeviceExtBase, 'againProcess' | 'id' | 'instanceId' | 'processing' | 'storage'>;

/**
 * What the native screens have told of the prepared job, one record for each part of it. It outlasts the page, as the job
 * does, and like the program it is one for all machines of the model: the user may turn to another before he sends it.
 */
export class ToldOfJob<T> {
  private ordered?: T[];

  constructor(
    private readonly ext: Ext,
    private readonly name: string,
  ) {}

  /** Of a job that is run again, what was told of that one: another machine may have got the next since. */
  get(): T[] {
    const { againProcess, id, instanceId } = this.ext;
    return this.ordered ?? (againProcess ? this.sent : this.find(id, instanceId));
  }

  /** Of the machine's last job. */
  get sent(): T[] {
    const { id, instanceId } = this.ext;
    return this.find(instanceId, id);
  }

  /** Belongs where a job is ordered: of the next one may be told while the machine is still asked. The result ends it. */
  hold(): () => void {
    this.ordered = undefined;
    const told = [...this.get()];
    this.ordered = told;
    return () => {
      if (this.ordered === told) this.ordered = undefined;
    };
  }

  /** Anything but a list tells nothing. It is told of a new job: whatever a page was to run again does not go in its place. */
  set(told: unknown): void {
    this.ext.processing.setIsRepeatProcess(false);
    this.write(this.ext.id, Array.isArray(told) ? [...told] : []);
  }

  /** The machine gets the prepared job, which can be run again later. */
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
