import type { Job } from './job';
import type { Machine, Report } from './machine';
import type { MachineCalls } from './request';
import type { BeamShift } from './workpiece';

/** What tells one machine from another. A model's machines are the `simulated` of its `exts/<id>/simulated.ts`. */
export interface SimulatedModel {
  name: string;
  deviceCode: string;
  sn: string;
  /** The machine's id in the cloud. */
  cloudId: string;
  firmware: string;
  /** The machine's protocol in the LAN. Without one, only the cloud reaches it. */
  protocol?: 'new' | 'old';
  /** It has a port of the old protocol for the firmware of its accessories. */
  takesAccessoryFirmwareByHttp?: boolean;
  /** Where several sensors watch the lid, their names; each reports for itself. */
  lidSensors?: string[];
  /** Called once for each machine, which can keep its state there. */
  createWays(machine: Machine): MachineWays;
  /** Set for a new machine: it is in nobody's account, and found over Bluetooth. */
  outOfTheBox?: {
    bluetoothName: string;
    rssi: number;
    dialect: 'current' | 'older';
  };
}

/** What a line of machines has and does in addition to what every machine does, or instead of it. */
export interface MachineWays {
  /** The machine's data about itself. */
  info?: object;
  /** Configuration of a new machine, in the firmware's own units. */
  configs?: Record<string, unknown>;
  /** The files that the machine has from the start, besides those of every machine, by file type and name. */
  files?: Record<string, string>;
  /** The attached parts that get their firmware from the machine: the version of each, by the name of its packages. */
  parts?: Record<string, string>;
  renewPart?(part: string, version: string): void;
  /** The calls of each protocol. The cloud uses those of the new one. */
  calls?: { new?: MachineCalls; old?: MachineCalls };
  /** The machine knows none of the usual calls of the new protocol. */
  hasOwnCallsOnly?: boolean;
  /** The side of the bed that its head reaches, in mm. */
  reach?: number;
  /** Where its head stands, in mm from the zero of the axis. */
  height?(): number;
  /** The machine's state, in the firmware's words. */
  status?(): object;
  /** What a report of its work names; by default the task, or "framing". */
  workInfo?(job: Job): unknown;
  /** The modes that it reports before its work events, by event. */
  workModes?: Readonly<Record<string, string>>;
  /** What its camera sees, as a picture file. */
  photograph?(): Promise<Uint8Array>;
  /** The lights that are on, for the control page and the tests. */
  shines?(): Record<string, unknown>;
  /** How far its lights miss their places now, for a laser that can be calibrated. */
  beamShift?(): BeamShift;
  /** Under which topic the cloud passes a module's reports on. */
  topics?: Record<string, string>;
  /** The machine's reports name their topic in the LAN, too. */
  tellsTopics?: boolean;
  /** A report by path, for machines that send them in this form. Undefined for one that the machine doesn't send. */
  frameOf?(report: Report): Record<string, unknown> | undefined;
  /** The last reports that the cloud has, by path. */
  lastReports?(): Record<string, unknown>;
  /** What the machine is doing, in one word, if it has no jobs of the usual kind. */
  phase?(): string;
  /** What comes out of a printer: the address of its picture, and the share that is printed so far. */
  film?(): { id: string; picture: string; share: number } | undefined;
  /** What a person can do to the machine, such as taking its paper out. */
  switches?: Record<string, boolean | number>;
  onSwitch?(name: string): void;
}
