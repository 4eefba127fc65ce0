import type { DeviceExtBase } from '../base/device-ext-base';

/** What the native screens have told of the prepared job, one record for each part of it. It outlasts the page, as the job does. */
export class ToldOfJob<T> {
  private told?: T[];

  constructor(
    private readonly ext: Pick<DeviceExtBase, 'instanceId' | 'storage'>,
    private readonly name: string,
  ) {}

  private get key(): string {
    return `${this.name}:${this.ext.instanceId}`;
  }

  get(): T[] {
    return this.told ?? this.ext.storage.get<T[] | undefined>(this.key) ?? [];
  }

  /** Anything but a list tells nothing. */
  set(told: unknown): void {
    this.told = Array.isArray(told) ? [...told] : [];
    this.ext.storage.set(this.key, this.told);
  }
}
