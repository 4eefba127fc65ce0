import type { DeviceExtBase } from '../base/device-ext-base';

/** What the native screens have told of the prepared job, one record for each part of it. It outlasts the page, as the job does. */
export class ToldOfJob<T> {
  private told?: T[];

  constructor(
    private readonly ext: Pick<DeviceExtBase, 'instanceId' | 'processing' | 'storage'>,
    private readonly name: string,
  ) {}

  private get key(): string {
    return `${this.name}:${this.ext.instanceId}`;
  }

  get(): T[] {
    return this.told ?? this.ext.storage.get<T[] | undefined>(this.key) ?? [];
  }

  /** Anything but a list tells nothing. It is told of a new job: whatever a page was to run again does not go in its place. */
  set(told: unknown): void {
    this.ext.processing.setIsRepeatProcess(false);
    this.told = Array.isArray(told) ? [...told] : [];
    this.ext.storage.set(this.key, this.told);
  }
}
