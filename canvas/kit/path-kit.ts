import init, { type KitPath, type PathKit } from 'pathkit-wasm';
import { createTaggedLogger } from '@/common/log';
import { safeCall } from '@/common/safe-call';

/** The numbers of the kit's commands. Conics only occur in the kit's results. */
export const PathVerb = {
  moveTo: 0,
  lineTo: 1,
  quadraticCurveTo: 2,
  conicTo: 3,
  bezierCurveTo: 4,
  closePath: 5,
} as const;

/** A command's number, followed by its coordinates. */
export type KitCommand = number[];

const KIT_FILE = new URL('../../node_modules/pathkit-wasm/bin/pathkit.wasm', import.meta.url);
const log = createTaggedLogger('[path-kit]');

let kit: PathKit | undefined;
let loading: Promise<void> | undefined;
const waiting = new Set<() => void>();

/**
 * Starts the kit once, in a page, a worker or Node. A failure is logged, and the next call tries again. Until the kit is
 * loaded, all functions that need it throw.
 */
export function loadPathGeometryKit(): Promise<void> {
  loading ??= startKit().then(
    (started) => {
      kit = started;
      const callbacks = [...waiting];
      waiting.clear();
      for (const callback of callbacks) safeCall(callback);
    },
    (error) => {
      loading = undefined;
      log.warn('The path-geometry kit did not load:', error);
    },
  );
  return loading;
}

export function isPathKitReady(): boolean {
  return !!kit;
}

/** Runs the callback when the kit is loaded, to redraw what was drawn without it. Returns a function that cancels this. */
export function whenPathKitStarts(callback: () => void): () => void {
  waiting.add(callback);
  return () => waiting.delete(callback);
}

async function startKit(): Promise<PathKit> {
  const files = globalThis.process?.getBuiltinModule?.('node:fs');
  if (!files) return init({ locateFile: () => KIT_FILE.href });

  // In Node, the kit's loader also ends the process at any unhandled rejection. This is undone here.
  const events = ['uncaughtException', 'unhandledRejection'];
  const before = events.map((event) => process.listeners(event as 'exit'));
  const started = init({ wasmBinary: files.readFileSync(KIT_FILE) });
  events.forEach((event, index) => {
    for (const listener of process.listeners(event as 'exit')) {
      if (!before[index]!.includes(listener)) process.off(event, listener);
    }
  });
  return started;
}

export function pathKit(): PathKit {
  if (!kit) throw new Error('The path-geometry kit is not loaded');
  return kit;
}

/** Marks a path to be freed when the work ends, and returns it. */
export type KeepKitPath = <P extends KitPath | null>(path: P) => P;

/**
 * The garbage collector can't free kit paths. All paths passed to `keep` are freed when the work ends, even if it throws.
 */
export function withKitPaths<T>(work: (keep: KeepKitPath, kit: PathKit) => T): T {
  const kept: KitPath[] = [];
  try {
    return work((path) => {
      if (path) kept.push(path);
      return path;
    }, pathKit());
  } finally {
    for (const path of kept) path.delete();
  }
}

/** The result of a kit operation. The kit returns null for a failure; this throws instead. */
export function computed<T>(answer: T | null, operation: string): T {
  if (answer === null) throw new Error(`The path-geometry kit could not compute: ${operation}`);
  return answer;
}

/** The caller has to free the path. Used instead of the kit's own `FromCmds`, which never frees its buffers. */
export function kitPathFromCommands(commands: KitCommand[]): KitPath {
  const kit = pathKit();
  const length = commands.reduce((sum, command) => sum + command.length, 0);
  const address = kit._malloc(length * Float32Array.BYTES_PER_ELEMENT);
  try {
    const memory = kit.HEAPF32;
    let at = address / Float32Array.BYTES_PER_ELEMENT;
    for (const command of commands) {
      for (const number of command) memory[at++] = number;
    }
    return computed(kit._FromCmds(address, length), 'path from commands');
  } finally {
    kit._free(address);
  }
}
