/*
 * Keeps a record that callers read through `data` and edit through `change`, which saves before it
 * returns.
 */
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';

/** A native service's database: one record in memory, written to its file after every change. */
export class JsonStore<T> {
  readonly data: T;

  constructor(
    private readonly file: string,
    initial: T,
  ) {
    mkdirSync(dirname(file), { recursive: true });
    this.data = read(file) ?? initial;
  }

  /**
   * `edit` has to alter the record in place, as its return value is only passed on. If it throws,
   * nothing is written.
   */
  change<R>(edit: (data: T) => R): R {
    const result = edit(this.data);
    // Writing beside the file and then renaming keeps the old record whole if the write breaks
    // off.
    writeFileSync(`${this.file}.new`, JSON.stringify(this.data, null, 2));
    renameSync(`${this.file}.new`, this.file);
    return result;
  }
}

function read(file: string) {
  try {
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch (error) {
    // Only a missing file falls back to `initial`; a damaged one stops the start, so the next
    // change can't overwrite it.
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined;
    throw new Error(`${file} is damaged: delete it and start again`, { cause: error });
  }
}
