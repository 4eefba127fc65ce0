import { readFile, rm } from 'node:fs/promises';
import type { PublishedPackage } from '../cloud/packages';
import type { Machine } from './machine';
import { MachineRefusal } from './request';

const FIRMWARE_FILE = 2;
const PACKAGE_BYTES = 3 * 1024 * 1024;

/** "40.52.020.00.ht0" is followed by "40.52.021.00.ht0". */
function versionAfter(version: string): string {
  const [maker, model, release = '', ...rest] = version.split('.');
  return [maker, model, String(Number(release) + 1).padStart(release.length, '0'), ...rest].join('.');
}

/** A package begins with the version that it brings. */
function packageOf(version: string): Uint8Array {
  const content = Buffer.alloc(PACKAGE_BYTES, 0x5a);
  content.write(`${JSON.stringify({ version })}\n`);
  return content;
}

function versionIn(content: Buffer): string {
  try {
    return JSON.parse(content.subarray(0, content.indexOf('\n')).toString()).version;
  } catch {
    throw new MachineRefusal(400, 'not a firmware package');
  }
}

/** What the machine runs, and how it gets something newer. The old firmware works until the new one is whole. */
export class MachineFirmware {
  version: string;
  /** How long it burns, and how long it is away afterwards. */
  times = { burn: 5000, restart: 5000 };
  private burning: ReturnType<typeof setTimeout> | undefined;
  /** It has been told that a package will come. */
  private isReady = false;

  constructor(private readonly machine: Machine) {
    this.version = machine.model.firmware;
  }

  get isBurning(): boolean {
    return this.burning !== undefined;
  }

  get packagePath(): string {
    return this.machine.files.path(FIRMWARE_FILE, 'package.img');
  }

  /** What the maker has published for it. */
  get offers(): PublishedPackage[] {
    const { newFirmware, damagedPackage, stalledDownload } = this.machine.switches;
    if (!newFirmware) return [];
    const version = versionAfter(this.version);
    const notes = {
      en: 'Frames follow the outline more closely.\nThe lid sensor no longer reacts to bright light.',
      zh: '走边框更贴合轮廓。\n强光不再误触发机盖传感器。',
    };
    return [
      { version, notes, content: packageOf(version), isDamaged: damagedPackage, stalls: stalledDownload },
    ];
  }

  /** A package is about to come. */
  prepare(): void {
    if (this.isBurning) throw new MachineRefusal(503, 'device is upgrading');
    if (this.machine.job.isBusy) throw new MachineRefusal(503, 'device is busy');
    this.isReady = true;
  }

  /** Burns the package that has come. The machine answers first, and then restarts. */
  async burn(name?: string): Promise<void> {
    if (!name && !this.isReady) throw new MachineRefusal(409, 'not ready for a package');
    this.prepare();
    const { machine, times } = this;
    const packagePath = name ? machine.files.path(FIRMWARE_FILE, name) : this.packagePath;
    await machine.files.size(packagePath);
    const version = versionIn(await readFile(packagePath));
    await rm(packagePath, { force: true });
    this.prepare();
    this.burning = setTimeout(() => this.restart(version), times.burn);
    machine.notice('STATUS_CONTROLLER', 'MODE_CHANGE', { mode: 'P_UPGRADE' });
    if (machine.switches.lostWhileBurning) {
      setTimeout(() => machine.setSwitches({ lan: false, cloud: false, usb: false }), times.burn / 2);
    }
  }

  /** The plug was pulled: half a package is none. */
  abort(): void {
    clearTimeout(this.burning);
    this.burning = undefined;
    this.isReady = false;
  }

  private restart(version: string): void {
    const { machine, times } = this;
    this.abort();
    machine.setSwitches({ power: false });
    if (!machine.switches.keepsOldFirmware) {
      this.version = version;
      machine.setSwitches({ newFirmware: false });
    }
    setTimeout(() => machine.setSwitches({ power: true }), times.restart).unref();
  }
}
