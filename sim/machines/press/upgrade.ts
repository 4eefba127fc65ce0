/*
 * Plays a firmware download and puts the new version into the machine. A start fetches the given
 * address, reports the share of the bytes after each piece, and reads the version from the first
 * line of the text. Success and failure both end with an empty report, after which the next start
 * is accepted; until then a start is refused.
 */
import type { UpgradeProgress } from '@/exts/cloud-reports/cloud-frames';
import type { Machine } from '../machine';
import { MachineRefusal } from '../request';

/** The refusal of a second update. */
const ALREADY_RUNS = 2;
/** After this time without data, the download counts as dead. */
const STALL_MS = 5000;

/** A press downloads its firmware by itself, and reports the progress. */
export function createUpgrade(machine: Machine, tell: (upgrade?: UpgradeProgress) => void) {
  let isRunning = false;
  let link = new AbortController();

  const progress = (status: UpgradeProgress['status'], share: number) =>
    tell({ status, progressPercent: Math.round(share * 100), totalCount: 1, currentCount: 1 });

  async function download(url: string): Promise<string> {
    const { signal } = link;
    const reply = await fetch(url, { signal });
    const total = Number(reply.headers.get('content-length'));
    const decoder = new TextDecoder();
    let text = '';
    let loaded = 0;
    let timer = setTimeout(() => link.abort(), STALL_MS);
    for await (const piece of reply.body!) {
      clearTimeout(timer);
      timer = setTimeout(() => link.abort(), STALL_MS);
      // Just the first piece is decoded, so the first line with its JSON has to fit in it. Later
      // pieces only count towards the progress.
      if (!loaded) text = decoder.decode(piece);
      loaded += piece.length;
      progress('running', loaded / total);
    }
    clearTimeout(timer);
    if (machine.switches.damagedPackage) throw new Error('the package is damaged');
    return JSON.parse(text.slice(0, text.indexOf('\n'))).version;
  }

  async function install(url: string): Promise<void> {
    isRunning = true;
    // An aborted controller stays aborted, so every run needs a new one.
    link = new AbortController();
    progress('running', 0);
    try {
      machine.firmware.version = await download(url);
      machine.setSwitches({ newFirmware: false });
      progress('success', 1);
    } catch {
      progress('fail', 0);
    }
    isRunning = false;
    tell();
  }

  return {
    /** The plug was pulled: an unfinished update is lost. */
    abort: () => link.abort(),
    start(url: unknown): void {
      if (isRunning) throw new MachineRefusal(ALREADY_RUNS, 'Failed to start upgrade');
      void install(String(url));
    },
  };
}
