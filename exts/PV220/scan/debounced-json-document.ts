import type { FileStorage } from './file-storage';

const QUIET_MS = 100;

interface Waiting {
  resolve(): void;
  reject(error: Error): void;
}

/** A document whose state in memory counts. Its file is written when no more changes come. */
export class DebouncedJsonDocument<T extends object> {
  private initialized = false;
  private saveTimer?: ReturnType<typeof setTimeout>;
  private hasPendingChanges = false;
  /** Callers that wait for a write. If a later write replaces it, they are served by that one. */
  private waiting: Waiting[] = [];
  private lastWrite: Promise<unknown> = Promise.resolve();

  constructor(
    protected readonly fileStorage: FileStorage,
    readonly filePath: string,
    protected data: T,
  ) {}

  /** Overwrites what the file has held. */
  async initialize(): Promise<void> {
    if (this.initialized) return;
    this.initialized = true;
    try {
      await this.saveImmediately();
    } catch (cause) {
      throw new Error(`Failed to initialize storage: ${this.filePath}`, { cause });
    }
  }

  /** Settles when the file holds the change. */
  save(): Promise<void> {
    this.hasPendingChanges = true;
    clearTimeout(this.saveTimer);
    this.saveTimer = setTimeout(() => this.saveImmediately().catch(() => undefined), QUIET_MS);
    const written = new Promise<void>((resolve, reject) => this.waiting.push({ resolve, reject }));
    // Some callers don't wait for the write, so its failure must not stay unhandled.
    written.catch(() => undefined);
    return written;
  }

  async saveImmediately(): Promise<void> {
    clearTimeout(this.saveTimer);
    this.saveTimer = undefined;
    this.hasPendingChanges = false;
    const waiting = this.waiting.splice(0);
    // An older state must not arrive after a newer one.
    const write = this.lastWrite.then(() => this.fileStorage.writeJSON(this.filePath, this.data));
    this.lastWrite = write.catch(() => undefined);
    try {
      await write;
    } catch (cause) {
      this.hasPendingChanges = true;
      const error = new Error(`Failed to save: ${this.filePath}`, { cause });
      for (const { reject } of waiting) reject(error);
      throw error;
    }
    for (const { resolve } of waiting) resolve();
  }

  async flush(): Promise<void> {
    clearTimeout(this.saveTimer);
    this.saveTimer = undefined;
    if (this.hasPendingChanges) await this.saveImmediately();
  }

  getFileData(): Promise<T | null> {
    return this.fileStorage.readJSON<T>(this.filePath);
  }
}
