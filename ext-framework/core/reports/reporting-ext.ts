import type { ExtDefinition } from '../../contract/definition';
import type { MachineState } from '../../contract/machine-state';
import type { DeviceExtBase } from '../base/device-ext-base';
import type { DeviceReport, ReportMap } from './report-map';

type StateTable = Readonly<Record<string, MachineState | undefined>>;
type ReportTaker<E> = (ext: E, report: DeviceReport) => void;

/** What a model's record says of the reports of its machines. */
export interface ReportTables<E> {
  /** What each report changes, and the alarm that it raises. */
  readonly socketInfo: ReportMap<E>;
  /** The state that follows a report of the machine's work. Each is emitted as an event of its name. */
  readonly workEvents: StateTable;
  /** The state by the mode that the machine is in. */
  readonly workModes: StateTable;
  /** What belongs to a module whatever the level. */
  readonly moduleReports?: Readonly<Record<string, ReportTaker<E>>>;
  /** What comes through the cloud, by its topic. */
  readonly cloudTopics?: Readonly<Record<string, ReportTaker<E>>>;
}

/** An extension whose state follows the reports of its machine. */
export interface ReportingExt extends DeviceExtBase {
  readonly config: ExtDefinition<never> & ReportTables<never>;
  /** How often the machine has told what it is at. */
  statusReports: number;
  /** Its laser began to get warm while it had no job. */
  isWarmingAhead: boolean;
  /** The job that the machine last reported; only a text is an id. */
  get realtimeTaskId(): string;
  set realtimeTaskId(taskId: unknown);
  readonly delivery: {
    readonly isJobAtRest: boolean;
    readonly jobs: { isFormer(taskId: string): boolean };
    leaveJob(): void;
  };
}
