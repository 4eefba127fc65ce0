import { readFile } from 'node:fs/promises';
import type { PublishedPackage } from '../cloud/packages';
import type { Job } from './job';
import type { Machine, Report } from './machine';
import { MachineRefusal } from './request';

export const accessorySwitches = {
  /** The Bluetooth dongle is in the machine's USB port. */
  dongle: true,
  /** The air purifier beside the machine has power. */
  purifier: true,
  purifierDoorOpen: false,
  purifierStalled: false,
  /** Nothing is left of the purifier's pre-filter. */
  oldFilter: false,
  /** The maker has published newer firmware for the accessories. */
  newAccessoryFirmware: false,
};

const PURIFIER_ID = 0x45;
const DONGLE_ID = 0x47;
const FIRMWARE_FILE = 4;
const PACKAGE_BYTES = 512 * 1024;
const PURIFIER_TYPE = '452124528';

/** The firmware versions, by the name of the accessory's packages. Each package begins with this name and its version. */
const initialVersions = { bigPurifier: '40.212.018', dongle: '40.214.006', 'airpump2.0': '40.210.011' };
type AccessoryName = keyof typeof initialVersions;

const versionAfter = (version: string) =>
  version.replace(/\d+$/, (last) => String(Number(last) + 1).padStart(last.length, '0'));

const checksumOf = (body: Buffer) => body.reduce((sum, byte) => sum + byte, 0) & 0x7f;

function packageFor(accessory: AccessoryName, version: string): Uint8Array {
  const content = Buffer.alloc(PACKAGE_BYTES, 0xa5);
  content.write(`${JSON.stringify({ accessory, version })}\n`);
  return content;
}

/** The accessories of a machine: a dongle, through it an air purifier once they are paired, and an air assist. */
export class MachineAccessories {
  readonly versions = { ...initialVersions };
  /** How long an update takes, in ms. */
  times = { burn: 20_000 };
  isPaired = false;
  /** "A0" is off, "A1" to "A4" are fixed; with "C" the purifier follows the job. */
  gear = 'A0';
  private isScanning = false;
  private burning?: { accessory: AccessoryName; startedAt: number; timer: ReturnType<typeof setTimeout> };
  /** How much of the last update is done, also after its end. */
  private burntShare = 1;
  private afterJob?: ReturnType<typeof setTimeout>;
  private begun?: Job;
  private readonly mac: string;

  constructor(private readonly machine: Machine) {
    this.mac = `02:45:00:00:00:${machine.model.sn.slice(-2)}`;
    machine.on('switched', (name) => this.onSwitch(name));
    machine.on('report', (report) => this.followJob(report));
  }

  get isPurifierLinked(): boolean {
    const { dongle, purifier, power } = this.machine.switches;
    return this.isPaired && dongle && purifier && power;
  }

  /** For the machines' page. */
  get summary(): string {
    if (!this.isPurifierLinked) return '';
    const { isBurning, gear, versions } = this;
    return `purifier ${versions.bigPurifier}: ${isBurning ? 'burning firmware' : gear}`;
  }

  /** Passes a frame on. An accessory that is not there does not answer. */
  pass({ data_b64 = '' }: { data_b64?: string }): { data_b64?: string } {
    const frame = Buffer.from(data_b64, 'base64');
    const body = frame.subarray(1, -2);
    const isWhole = frame[0] === 0xf0 && frame.at(-1) === 0xf7 && frame.at(-2) === checksumOf(body);
    if (!isWhole) throw new MachineRefusal(400, 'not a frame');
    const answer = this.ask(body[0], body.toString('utf8', 5));
    if (answer === undefined) return {};
    const reply = Buffer.concat([body.subarray(0, 5), Buffer.from(`${answer}\n`)]);
    return { data_b64: Buffer.from([0xf0, ...reply, checksumOf(reply), 0xf7]).toString('base64') };
  }

  /** Answers a command. The answer begins with the command's first word. */
  ask(id: number | undefined, command: string): string | undefined {
    const [word = '', ...words] = command.trim().split(' ');
    const answer = id === DONGLE_ID ? this.askDongle(word, words) : this.askPurifier(id, word, words);
    return answer === undefined ? undefined : `${word} ${answer}`;
  }

  /** The accessories by the ids of their boards, as machines list them that manage their accessories themselves. */
  get boards() {
    return {
      dongle: { dev_id: DONGLE_ID, status: this.machine.switches.dongle },
      purifier: { dev_id: PURIFIER_ID, status: this.isPurifierLinked },
    };
  }

  private askDongle(word: string, [argument = '']: string[]): string | undefined {
    const { dongle, purifier } = this.machine.switches;
    if (!dongle) return undefined;
    const entry = `1,${this.mac},${PURIFIER_TYPE},${Number(this.isPurifierLinked)};`;
    const isMeant = argument === `A${this.mac}`;
    switch (word) {
      case 'M9091':
        this.isScanning = argument === 'E1';
        return 'OK';
      case 'M9092':
        return this.isScanning && purifier && !this.isPaired ? entry : 'none';
      case 'M9093':
        if (!isMeant || !purifier) return 'ERROR';
        this.pair(true);
        return 'OK';
      case 'M9097':
        if (!isMeant) return 'ERROR';
        this.pair(false);
        return 'OK';
      case 'M9098':
        return this.isPaired ? entry : 'none';
      default:
        return 'ERROR';
    }
  }

  private askPurifier(id: number | undefined, word: string, [gear = '']: string[]): string | undefined {
    if (id !== PURIFIER_ID || !this.isPurifierLinked) return undefined;
    if (word === 'M9033') {
      const serial = `E:"K45${this.machine.model.sn}"`;
      return `V${this.versions.bigPurifier} 4528 ${this.gear} S${this.faults} ${this.filters} ${serial}`;
    }
    if (word !== 'M9039') return 'ERROR';
    this.setGear(gear === 'C-1' ? 'C0' : gear);
    return 'OK';
  }

  private get faults(): number {
    const { purifierDoorOpen, purifierStalled } = this.machine.switches;
    return Number(purifierDoorOpen) + 4 * Number(purifierStalled);
  }

  private get filters(): string {
    return `H${this.machine.switches.oldFilter ? 0 : 80} I70 J60 K50 L40`;
  }

  private pair(isPaired: boolean): void {
    if (this.isPaired === isPaired) return;
    this.isPaired = isPaired;
    this.tellLink('EXT_PURIFIER', isPaired);
  }

  private tellLink(board: string, isThere: boolean): void {
    this.machine.notice('BOARDS', isThere ? 'CONNECT' : 'DISCONNECT', board);
  }

  private setGear(gear: string): void {
    this.gear = gear;
    this.tellState();
  }

  private tellState(): void {
    if (!this.isPurifierLinked) return;
    const faults = this.faults ? `S${this.faults} ` : '';
    this.machine.notice('ACCESSORIES', 'VALUE_CHANGE', `M9039 ${this.gear} ${faults}${this.filters} end`);
  }

  private onSwitch(name: string): void {
    const { dongle, purifier, power } = this.machine.switches;
    if (!power || !this.has(this.burning?.accessory)) this.abort();
    if (!purifier) this.gear = 'A0';
    if (name === 'dongle') this.tellLink('EXT_DONGLE', dongle);
    else if (name === 'purifier' && this.isPaired) this.tellLink('EXT_PURIFIER', purifier);
    else if (['purifierDoorOpen', 'purifierStalled', 'oldFilter'].includes(name)) this.tellState();
  }

  /** The program of a job names the gear. The purifier goes on for a while after it. */
  private followJob({ module, type, info }: Report): void {
    if (module !== 'STATUS_CONTROLLER' || info === 'framing' || !this.isPurifierLinked) return;
    if (type === 'WORK_STARTED') {
      clearTimeout(this.afterJob);
      const { current } = this.machine.job;
      // The gear stands at the beginning of the program, so a job that is resumed doesn't set it again.
      if (this.begun === current) return;
      this.begun = current;
      const gear = this.machine.program?.motion.match(/^M9039 (\S+)/m)?.[1];
      if (gear) this.setGear(gear);
    } else if (type === 'WORK_STOPED' || type === 'WORK_FINISHED') {
      const rest = () => this.gear.startsWith('C') && this.setGear('C0');
      clearTimeout(this.afterJob);
      this.afterJob = setTimeout(rest, Number(this.machine.configs.purifierTimeout) * 1000);
      this.afterJob.unref();
    }
  }

  // Firmware.

  get isBurning(): boolean {
    return this.burning !== undefined;
  }

  get progress() {
    const { burning, times } = this;
    const share = burning ? Math.min((Date.now() - burning.startedAt) / times.burn, 0.99) : this.burntShare;
    return { curr_progress: Math.round(share * 100), total_progress: 100 };
  }

  /** What the maker has published, under the names that its apps use. */
  get offers(): PublishedPackage[] {
    const { newAccessoryFirmware, damagedPackage, stalledDownload } = this.machine.switches;
    if (!newAccessoryFirmware) return [];
    const notes = { en: 'Runs more quietly in the low gears.', zh: '低档位运行更安静。' };
    return Object.entries(this.versions).flatMap(([name, installed]) => {
      const version = versionAfter(installed);
      const content = packageFor(name as AccessoryName, version);
      return ['vyx', 'kws'].map((host) => ({
        contentId: `${host}-${name}-firmware`,
        ...{ version, notes, content, isDamaged: damagedPackage, stalls: stalledDownload },
      }));
    });
  }

  packagePath(filename: unknown, fileType = FIRMWARE_FILE): string {
    return this.machine.files.path(fileType, filename);
  }

  /** Installs a package that has arrived in its accessory. */
  async burn(filename: unknown, fileType?: number): Promise<void> {
    const { machine } = this;
    if (this.isBurning) throw new MachineRefusal(503, 'an accessory is upgrading');
    machine.firmware.prepare();
    const path = this.packagePath(filename, fileType);
    await machine.files.size(path);
    const content = await readFile(path);
    const { accessory, version } = JSON.parse(content.subarray(0, content.indexOf('\n')).toString());
    if (!this.has(accessory)) throw new MachineRefusal(404, `no ${accessory}`);
    const timer = setTimeout(() => this.finish(accessory, version), this.times.burn);
    timer.unref();
    this.burning = { accessory, startedAt: Date.now(), timer };
  }

  private has(accessory?: AccessoryName): boolean {
    if (accessory === 'dongle') return this.machine.switches.dongle;
    return accessory !== 'bigPurifier' || this.isPurifierLinked;
  }

  private finish(accessory: AccessoryName, version: string): void {
    this.burning = undefined;
    this.burntShare = 1;
    this.versions[accessory] = version;
    this.machine.setSwitches({ newAccessoryFirmware: false });
    if (accessory === 'bigPurifier') this.tellLink('EXT_PURIFIER', true);
  }

  /** Breaks an update off: the accessory keeps its old firmware. */
  private abort(): void {
    if (!this.burning) return;
    this.burntShare = this.progress.curr_progress / 100;
    clearTimeout(this.burning.timer);
    this.burning = undefined;
  }
}
