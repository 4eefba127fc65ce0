import { isRecord, ownEntry } from '@/common/records';

/** One request of a device API, or the defaults that an entry gives it. */
export interface DeviceRequest {
  url?: string;
  method?: string;
  params?: Record<string, unknown>;
  data?: unknown;
  headers?: Record<string, string>;
  /** Milliseconds. */
  timeout?: number;
  responseType?: 'json' | 'text' | 'blob' | 'arraybuffer';
  onUploadProgress?: (event: { progress?: number; loaded?: number }) => void;
  onDownloadProgress?: (event: { progress?: number }) => void;
  [field: string]: unknown;
}

/**
 * What machines do when they are told to. `core/runs/turns.ts` says which of these may run at the same time. "move": the
 * head moves, or has to stand still. "make": a job, a frame, or part of a calibration. "care": cleaning, ink and water.
 * "feed": film and powder, which move independently of the head. "reset": to the factory settings. "update": this phone
 * sends new firmware. "install": the machine installs firmware, also for another phone.
 */
export type Activity = 'move' | 'make' | 'care' | 'feed' | 'update' | 'install' | 'reset';
/** Heating may run beside all others. But a user who believes that the machine is cold must not find it hot. */
export type Ordered = Activity | 'heat';

/**
 * One entry of a device API table. The connector turns it into the operation `name` of the extension's `apis`. The `params`
 * and `data` of a call are merged over those given here, and unlisted fields are sent along. `Name` is one of the requests
 * of the line of machines, if its table names them.
 */
export interface ApiEntry<Name extends string = string> extends DeviceRequest {
  name: Name;
  /** The method when `method` is absent; "get" by default. */
  type?: string;
  /**
   * What the machine does because of the request, which may depend on its parameters. Missing for questions, stops and
   * harmless settings: they are sent at any time.
   */
  does?: Ordered | ((request: DeviceRequest) => Ordered | undefined);

  /** Sends the request over HTTP to this port of the device. */
  port?: number | string;

  /** Sends the request over the cloud channel and waits for the reply with its transaction id. */
  mqtt?: boolean;
  isMQTTForGetAllDeviceInfo?: boolean;
  /** Refused while only the cloud channel is up. */
  requiresLocal?: boolean;
  /** Aborts other requests that it would have to wait for, and orders that still wait until the machine answers again. */
  isUrgent?: boolean;

  /**
   * File transfers. `params` names the file by `filename` and its `filetype`: 1 job, 2 firmware,
   * 3 calibration data and pictures, 4 accessory firmware, 5 device log.
   */
  upload?: boolean;
  download?: boolean;

  /** Entries that run as one operation: all at once, or in order with `requireSequentialExecution`. */
  list?: Omit<ApiEntry, 'name'>[];
  requireSequentialExecution?: boolean;
  /** Merges each result into the arguments of the next entry. */
  useLastResult?: boolean;

  /** The pushes that report the end of the operation. */
  awaitEvents?: { successEvents: string[]; failedEvents: string[]; timeoutMs: number };

  transformRequest?(request: DeviceRequest): DeviceRequest;
  // Model tables name the answer's own type here, so the parameter is left open.
  // biome-ignore lint/suspicious/noExplicitAny: see above
  transformResult?(result: any): unknown;
  /** An answer that can't be read as a record counts as a refusal. */
  mustBeRecord?: boolean;
  /** A refusal counts as an empty answer, as not all firmware knows the question. */
  isOptional?: boolean;
  /** Keeps request and reply out of the log. */
  noLog?: boolean;
}

/** What the machine does because of this request. */
export const activityOf = ({ does }: Pick<ApiEntry, 'does'>, request: DeviceRequest): Ordered | undefined =>
  typeof does === 'function' ? does(request) : does;

export type ApiOperation = <T = unknown>(request?: DeviceRequest) => Promise<T>;

/** Connecting needs the first one, and the others are called for every model. So every table has them. */
type EveryRequest = 'deviceInfo' | 'setDeviceName' | 'setConfigs' | 'exportLog' | 'stopWalkBorder';

/** Sent by code that several lines of machines share. Not every table has them. */
type SharedRequest =
  | 'controlAccessoryViaPlatform'
  | 'getAccessoriesListViaPlatform'
  | 'getAllDeviceInfo'
  | 'getConfigs'
  | 'getHeadPosition'
  | 'getHostpotInfo'
  | 'getTaskId'
  | 'log'
  | 'notifyFirmwareUpgrade'
  | 'resetFactory'
  | 'runningStatus'
  | 'setAccessoryInfo'
  | 'setAccessoryInfoByPassthrough'
  | 'startAccessoryFirmwareUpgrade'
  | 'updateAccessoryFirmware'
  | 'updateFirmware'
  | 'updateFirmwareBurn'
  | 'updateFirmwareForV2Platform'
  | 'updateFirmwareHandshake'
  | 'updateFirmWareProgress'
  | 'uploadAccessoryFirmware'
  | 'version';

/** For requests that both start and stop something. Their `action` tells which. */
export const byAction =
  (activities: Partial<Record<string, Activity>>) =>
  ({ params, data }: DeviceRequest): Activity | undefined => {
    const { action } = { ...params, ...(isRecord(data) && data) };
    return ownEntry(activities, String(action));
  };

/** The callable device API of one connection. `Own` names the further requests of a line of machines. */
export type DeviceApis<Own extends string = never> = Record<EveryRequest, ApiOperation> &
  Partial<Record<SharedRequest | Own, ApiOperation>>;

/** For operations whose name comes from data. */
export const operationOf = (apis: DeviceApis | null | undefined, name: string): ApiOperation | undefined =>
  (apis as Partial<Record<string, ApiOperation>> | null | undefined)?.[name];
