/*
 * Sends the messages of one run at a time: it opens with the first start and closes with the first
 * finish or a disconnect. Further starts, and reports outside a run, are dropped.
 */
import type { LaserWith } from '../device/laser-with';

/** Tells the native screens the progress of a photo. All photos of one operation share one progress. */
export class PhotoProgress {
  private isOpen = false;
  private lastPercent = -1;

  constructor(private readonly ext: LaserWith) {
    ext.on('disconnect', () => this.finish());
  }

  get isRunning(): boolean {
    return this.isOpen;
  }

  start(): void {
    if (this.isOpen) return;
    this.isOpen = true;
    this.tell('start', 0);
  }

  report(percent: number): void {
    if (!this.isOpen || percent === this.lastPercent) return;
    this.lastPercent = percent;
    this.send('progress', percent);
  }

  finish(): void {
    if (!this.isOpen) return;
    this.isOpen = false;
    this.tell('end', 100);
  }

  private tell(phase: 'start' | 'end', percent: number): void {
    // Without this, a run whose first report equals the last one of the run before, say 40, would
    // lose it.
    this.lastPercent = -1;
    this.send(phase, percent);
  }

  private send(phase: string, percent: number): void {
    this.ext.emitExtMsg('ext:takePhoto:progress', { instanceId: this.ext.instanceId, phase, percent });
  }
}
