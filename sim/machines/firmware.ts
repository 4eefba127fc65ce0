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

/** The head of a package says what it contains. */
interface PackageHead {
  version: string;
  /** The part that the firmware is for, unless it is for the machine itself. */
  part?: string;
}

function packageOf(head: PackageHead): Uint8Array {
  const content = Buffer.alloc(PACKAGE_BYTES, 0x5a);
  content.write(`${JSON.stringify(head)}\n`);
  return content;
}

function headOf(content: Buffer): PackageHead {
  try {
    return JSON.parse(content.subarray(0, content.indexOf('\n')).toString());
  } catch {
    throw new MachineRefusal(400, 'not a firmware package');
  }
}

/** The machine's firmware and its updates. The old firmware works until the new one is complete. */
export class MachineFirmware {
  version: string;
  /** How long an update takes, and the restart after it, in ms. */
  times = { burn: 5000, restart: 5000 };
  private burning: ReturnType<typeof setTimeout> | undefined;
  /** The app has announced a package. */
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

  /** The packages that the maker has published for the machine. */
  get offers(): PublishedPackage[] {
    const { switches, ways } = this.machine;
    const { newFirmware, newAccessoryFirmware, damagedPackage, stalledDownload } = switches;
    const notes = {
      en: 'Frames follow the outline more closely.\nThe lid sensor no longer reacts to bright light.',
      zh: '走边框更贴合轮廓。\n强光不再误触发机盖传感器。',
    };
    const publish = (installed: string, part?: string): PublishedPackage => {
      const version = versionAfter(installed);
      const content = packageOf({ version, part });
      return { contentId: part, version, notes, content, isDamaged: damagedPackage, stalls: stalledDownload };
    };
    return [
      ...(newFirmware ? [publish(this.version)] : []),
      ...(newAccessoryFirmware ? Object.entries(ways.parts ?? {}) : []).map(([part, installed]) =>
        publish(installed, part),
      ),
    ];
  }

  /** A package is about to come. */
  prepare(): void {
    if (this.isBurning) throw new MachineRefusal(503, 'device is upgrading');
    if (this.machine.job.isBusy) throw new MachineRefusal(503, 'device is busy');
    this.isReady = true;
  }

  /** Installs the package that has arrived. The machine answers first, and then restarts. */
  async burn(name?: string): Promise<void> {
    if (!name && !this.isReady) throw new MachineRefusal(409, 'not ready for a package');
    this.prepare();
    const { machine, times } = this;
    const packagePath = name ? machine.files.path(FIRMWARE_FILE, name) : this.packagePath;
    await machine.files.size(packagePath);
    const { version, part } = headOf(await readFile(packagePath));
    await rm(packagePath, { force: true });
    this.prepare();
    if (part && !machine.ways.parts?.[part]) throw new MachineRefusal(404, `no ${part}`);
    this.burning = setTimeout(() => (part ? this.renew(part, version) : this.restart(version)), times.burn);
    machine.notice('STATUS_CONTROLLER', 'MODE_CHANGE', { mode: 'P_UPGRADE' });
    if (machine.switches.lostWhileBurning) {
      setTimeout(() => machine.setSwitches({ lan: false, cloud: false, usb: false }), times.burn / 2);
    }
  }

  /** The plug was pulled: an unfinished update is lost. */
  abort(): void {
    clearTimeout(this.burning);
    this.burning = undefined;
    this.isReady = false;
  }

  /** Updates an attached part, if that is still there. The machine itself doesn't restart. */
  private renew(part: string, version: string): void {
    const { machine } = this;
    this.abort();
    if (machine.ways.parts?.[part] && !machine.switches.keepsOldFirmware) {
      machine.ways.renewPart?.(part, version);
      machine.setSwitches({ newAccessoryFirmware: false });
    }
    machine.notice('STATUS_CONTROLLER', 'MODE_CHANGE', { mode: machine.mode });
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
