import init, { type KitPath, type PathKit } from 'pathkit-wasm';
import { createTaggedLogger } from '@/common/log';
import { safeCall } from '@/common/safe-call';

/** The numbers of the kit's command lists. Nobody writes conics here, but the kit answers with them. */
export const PathVerb = {
  moveTo: 0,
  lineTo: 1,
  quadraticCurveTo: 2,
  conicTo: 3,
  bezierCurveTo: 4,
  closePath: 5,
} as const;

/** A verb, then its coordinates. */
export type KitCommand = number[];

const KIT_FILE = new URL('../../node_modules/pathkit-wasm/bin/pathkit.wasm', import.meta.url);
const log = createTaggedLogger('[path-kit]');

let kit: PathKit | undefined;
let loading: Promise<void> | undefined;
const waiting = new Set<() => void>();

/**
 * Starts the kit once, in a page, a worker or Node. A failure is logged, and the next call tries again; whatever needs
 * the kit throws until then.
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

/** Calls back as soon as the kit is there, for what was drawn without it; the result takes the call back. */
export function whenPathKitStarts(callback: () => void): () => void {
  waiting.add(callback);
  return () => waiting.delete(callback);
}

async function startKit(): Promise<PathKit> {
  const files = globalThis.process?.getBuiltinModule?.('node:fs');
  if (!files) return init({ locateFile: () => KIT_FILE.href });

  // In Node the kit's loader also makes every unhandled rejection of the process fatal: undone here.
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

/** Has the path freed when the work ends. */
export type KeepKitPath = <P extends KitPath | null>(path: P) => P;

/** Kit paths lie outside the reach of garbage collection: whatever the work keeps is freed, also when it throws. */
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

/** The answer of a kit operation, or an error in place of the kit's silent null. */
export function computed<T>(answer: T | null, operation: string): T {
  if (answer === null) throw new Error(`The path-geometry kit could not compute: ${operation}`);
  return answer;
}

/** The caller frees the path. The kit's own `FromCmds` keeps a buffer for every length it ever met. */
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
