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
  /** What it speaks in the LAN. Without one only the cloud reaches it. */
  protocol?: 'new' | 'old';
  /** It has a port of the old protocol for the firmware of its accessories. */
  takesAccessoryFirmwareByHttp?: boolean;
  /** Where several sensors watch the lid, their names; each reports for itself. */
  lidSensors?: string[];
  /** Made for each machine, which can keep its state there. */
  createWays(machine: Machine): MachineWays;
  /** Fresh out of the box it is in nobody's account, and found over Bluetooth. */
  outOfTheBox?: {
    bluetoothName: string;
    rssi: number;
    dialect: 'current' | 'older';
  };
}

/** What a line of machines has and does beside what every machine does, or in its place. */
export interface MachineWays {
  /** What it tells of itself. */
  info?: object;
  /** Configuration of a new machine, in the firmware's own units. */
  configs?: Record<string, unknown>;
  /** What it holds from the start beside the files of every machine, by file type and name. */
  files?: Record<string, string>;
  /** What hangs on it and gets its firmware from it: the version of each, by the name of its packages. */
  parts?: Record<string, string>;
  renewPart?(part: string, version: string): void;
  /** By protocol; the cloud uses the calls of the new one. */
  calls?: { new?: MachineCalls; old?: MachineCalls };
  /** It knows none of the calls that are usual with the new protocol. */
  hasOwnCallsOnly?: boolean;
  /** The side of the bed that its head reaches, in mm. */
  reach?: number;
  /** Where its head stands, in mm from the zero of the axis. */
  height?(): number;
  /** How it stands, in the firmware's words. */
  status?(): object;
  /** What a report of its work names; by default the task, or "framing". */
  workInfo?(job: Job): unknown;
  /** What its camera sees, as a picture file. */
  photograph?(): Promise<Uint8Array>;
  /** What it shines with, for whoever looks at it. */
  shines?(): Record<string, unknown>;
  /** How its lights hit now, for a laser that can be calibrated. */
  beamShift?(): BeamShift;
  /** Under which topic the cloud passes a module's reports on. */
  topics?: Record<string, string>;
  /** Its reports bear their topic in the LAN, too. */
  tellsTopics?: boolean;
  /** Its reports by path, for a machine that sends them so. Nothing for one that it does not tell. */
  frameOf?(report: Report): Record<string, unknown> | undefined;
  /** What the cloud has last heard of it, by path. */
  lastReports?(): Record<string, unknown>;
  /** What it is at, in a word, where it has no job of the usual kind. */
  phase?(): string;
  /** What comes out of a printer: a picture by its address, of which a share is there. */
  film?(): { id: string; picture: string; share: number } | undefined;
  /** What a person can do to it, such as take its paper out. */
  switches?: Record<string, boolean | number>;
  onSwitch?(name: string): void;
}
