import type { ExtDefinition } from '../../contract/definition';
import type { MachineState } from '../../contract/machine-state';
import type { DeviceExtBase } from '../base/device-ext-base';
import type { DeviceReport, ReportMap } from './report-map';

type StateTable = Readonly<Record<string, MachineState | undefined>>;
type ReportTaker<E> = (ext: E, report: DeviceReport) => void;

/** The parts of a model's definition that say what the reports of its machines mean. */
export interface ReportTables<E> {
  /** What each report changes, and the alarm that it raises. */
  readonly socketInfo: ReportMap<E>;
  /** The state after each report about the machine's work. An event of the same name is emitted. */
  readonly workEvents: StateTable;
  /** The state for each mode that the machine reports. */
  readonly workModes: StateTable;
  /** Handlers for all reports of a module, whatever their level. */
  readonly moduleReports?: Readonly<Record<string, ReportTaker<E>>>;
  /** Handlers for messages through the cloud, by their topic. */
  readonly cloudTopics?: Readonly<Record<string, ReportTaker<E>>>;
}

/** An extension whose state follows the reports of its machine. */
export interface ReportingExt extends DeviceExtBase {
  readonly config: ExtDefinition<never> & ReportTables<never>;
  /** Counts the reports about the machine's state. */
  statusReports: number;
  /** The laser has begun to warm up while it had no job. */
  isWarmingAhead: boolean;
  /** The id of the job that the machine last reported. Values that are no text are ignored. */
  get realtimeTaskId(): string;
  set realtimeTaskId(taskId: unknown);
  readonly delivery: {
    readonly isJobAtRest: boolean;
    readonly frames: { readonly isDue: boolean; readonly isHeld: boolean };
    readonly jobs: { isFormer(taskId: string): boolean };
    leaveJob(): void;
  };
}
