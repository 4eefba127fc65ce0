/** A job in a printer's queue or history, as the printer tells it. */
export interface ReportedTask {
  id: string;
  clientId?: string;
  type?: string;
  status: string;
  index?: number;
  /** The task's place among the waiting ones. */
  waitIndex?: number;
  /** Seconds. */
  processingTime?: number;
  /** Seconds since 1970. */
  updateAt?: number;
  heatProgress?: number;
  [field: string]: unknown;
}

/** The same task, with its status and times as the app uses them. */
export interface DeviceTask extends ReportedTask {
  /** Absent for a status that the app doesn't know. */
  currentStatus?: string;
  /** Milliseconds. */
  timeUse: number;
  finishTime: string;
  /** How many tasks wait. */
  total?: number;
}

export function toEndedTask(task: ReportedTask, statusMap: Readonly<Record<string, string>>): DeviceTask {
  const { status, processingTime = 0, updateAt = 0 } = task;
  return {
    ...task,
    currentStatus: Object.hasOwn(statusMap, status) ? statusMap[status] : undefined,
    timeUse: processingTime * 1000,
    finishTime: new Date(updateAt * 1000).toLocaleString(),
  };
}
