import { randomUUID } from 'node:crypto';
import { type FileHandle, mkdir, open, readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isTaskArchive, type Program, readPackage, readTaskArchive } from './job-package';
import { MachineRefusal } from './request';

/** What the machines hold from the start, by file type. */
const BUILT_IN: Record<string, string> = {
  '3/global_calib.json': '{"rotate":false}',
  '3/global_ir.json': '{"rotate":false}',
  '5/device.log': 'The simulated machine has nothing to complain about.\n',
};

export interface ArrivingFile {
  file: FileHandle;
  /** The file's path until it is complete. */
  part: string;
  path: string;
}

/** The files that lie on a machine's disk, in one folder for each file type. */
export class MachineFiles {
  /** The code with which the firmware says that it has no such file. */
  missingFileCode = 404;
  /** The channels of transfers whose app has gone: a new connection can't use them yet. */
  readonly abandonedChannels = new Set<number>();

  constructor(private readonly folder: string) {}

  async create(own: Record<string, string> = {}): Promise<void> {
    for (const [name, content] of Object.entries({ ...BUILT_IN, ...own })) {
      await mkdir(dirname(join(this.folder, name)), { recursive: true });
      await writeFile(join(this.folder, name), content);
    }
  }

  path(type: unknown, name: unknown): string {
    const isPlain = /^\d+$/.test(String(type)) && /^(\w[\w-]*\/)?\w[\w .-]*$/.test(String(name));
    if (!isPlain) throw new MachineRefusal(400, 'not a file name');
    return join(this.folder, String(type), String(name));
  }

  /** Receives a new file. The former one is deleted at once, so that no job can run an older program. */
  async receive(path: string): Promise<ArrivingFile> {
    const part = `${path}.${randomUUID()}.part`;
    await mkdir(dirname(path), { recursive: true });
    await rm(path, { force: true });
    return { part, path, file: await open(part, 'w') };
  }

  /** Ends a transfer. An incomplete file is deleted, as it must not be taken for a whole one. */
  async settle({ file, part, path }: ArrivingFile, isWhole: boolean): Promise<void> {
    await file.close();
    await (isWhole ? rename(part, path) : rm(part, { force: true }));
  }

  async size(path: string): Promise<number> {
    const found = await stat(path).catch(() => undefined);
    if (!found) throw new MachineRefusal(this.missingFileCode, 'no such file');
    return found.size;
  }

  /** The record that the file holds, if it holds one. */
  async read(type: unknown, name: unknown): Promise<unknown> {
    const path = this.path(type, name);
    await this.size(path);
    const text = await readFile(path, 'utf8');
    return path.endsWith('.json') ? JSON.parse(text) : text;
  }

  /** Reads a job package or a bare program for running it. */
  async load(path: string): Promise<Program> {
    await this.size(path);
    const content = await readFile(path);
    if (isTaskArchive(content)) return readTaskArchive(content);
    return path.endsWith('.xf') ? readPackage(content) : { motion: content.toString('utf8') };
  }
}
