/*
 * Runs the app's algorithm client against the phone's xwasm service in one process: a request goes
 * through the hub's delegate straight to the service method, and its result or error returns to
 * the hub under the same id. The client's service, the file functions and the tests share one
 * PhoneFiles over a fresh temporary folder. Starting also sets the global `appDataPath`, so each
 * platform has to be closed to put the former value back and delete its folder.
 */
import { createHash } from 'node:crypto';
import { access, cp, mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { succeeds } from '@/common/timing';
import type { GeneratorPlatform } from '@/gcode/job/generator-data-parser';
import { MiddleCenter } from '@/main/bridge/hub';
import { AlgorithmKitClient } from '@/main/services/native/algorithm-kit';
import { APP_FOLDER, PhoneFiles } from '../files';
import type { NativeMethod, PhoneContext } from '../service';
import { xwasm } from '../services/xwasm';

export interface TestPlatform extends GeneratorPlatform {
  readonly zqm: AlgorithmKitClient;
  readonly files: PhoneFiles;
  readText(path: string): Promise<string>;
  close(): Promise<void>;
}

/** The app's client, the kit and a phone's files in one process, without the relay between them. */
export async function startTestPlatform(): Promise<TestPlatform> {
  const root = await mkdtemp(join(tmpdir(), 'kit-'));
  const files = new PhoneFiles(root);
  // Only `files` is filled in: a service method that reads anything else of the context finds
  // undefined.
  const service = xwasm({ files } as PhoneContext);
  const hub = new MiddleCenter();
  hub.delegate = {
    request({ id, method, params }) {
      // The async wrapper turns a synchronous throw, as for an unknown method, into a rejection,
      // so that it too is answered with code -1.
      const run = async () => (service[method] as NativeMethod)(params as never, { push() {} });
      run().then(
        (data) => hub.onResponse({ id, code: 0, data }),
        (error) => hub.onResponse({ id, code: -1, message: error.message }),
      );
    },
  };
  // Platforms that overlap have to close in reverse order, as each puts back the value it found.
  const formerPath = globalThis.appDataPath;
  globalThis.appDataPath = APP_FOLDER;

  const readText = (path: string) => readFile(files.onDisk(path), 'utf8');
  /** Reads a file by its full address, as the phone adds no folder to it. */
  const readAddress = async (path: string) => {
    if (!path.startsWith('/')) throw new Error(`no such address: ${path}`);
    return readFile(files.onDisk(path));
  };
  const copy = async (source: string, target: string) =>
    cp(files.onDisk(source), await files.target(target), { recursive: true });
  return {
    appDataPath: APP_FOLDER,
    files,
    zqm: new AlgorithmKitClient(hub),
    fs: {
      // In copy mode `data` is the path of the source, not the content.
      writeData: (path, data, mode) =>
        mode === 'copy' ? copy(String(data), path) : files.write(path, data as string | Uint8Array),
      copy,
      emptyAppDirSync: (path) => files.remove(path),
      exists: (path) => succeeds(access(files.onDisk(path))),
      calculateMd5: async (path) =>
        createHash('md5')
          .update(await readFile(files.onDisk(path)))
          .digest('hex'),
      read2Str: async (path) => String(await readAddress(path)),
      read2Buffer: async (path) => (await readAddress(path)).buffer as ArrayBuffer,
      read2JSON: async (path) => JSON.parse(await readText(path)),
    },
    storage: { getItem: () => null },
    logger: { info() {}, error: console.error, debug() {} },
    // Programs name the second in which they are made: this way equal ones stay comparable.
    now: () => new Date(2024, 2, 5, 14, 7, 9),
    random: Math.random,
    readText,
    async close() {
      globalThis.appDataPath = formerPath;
      await rm(root, { recursive: true, force: true });
    },
  };
}
