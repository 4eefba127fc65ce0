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
 * What machines do at somebody's order. `core/runs/turns.ts` says what of it goes together.
 * "move": the head moves, or has to stand still. "make": a job, a frame, or what a calibration needs.
 * "care": cleaning, ink and water. "feed": film and powder, which run on beside the head. "reset": to the factory settings.
 * "update": this phone brings new firmware. "install": the machine writes some, whoever has brought it.
 */
export type Activity = 'move' | 'make' | 'care' | 'feed' | 'update' | 'install' | 'reset';
/** Heat goes beside all of that, but whoever believes a machine to be cold must not find it hot either. */
export type Ordered = Activity | 'heat';

/**
 * One entry of a device API table; the connector turns it into the operation `name` of the extension's
 * `apis`. A call's own `params` and `data` are merged over those given here; fields that are not listed
 * travel with the request. `Name` is one of the line's requests, where its table names them.
 */
export interface ApiEntry<Name extends string = string> extends DeviceRequest {
  name: Name;
  /** The method when `method` is absent; "get" by default. */
  type?: string;
  /**
   * What the request has the machine do, maybe by its parameters. Questions, stops, and settings that harm nothing
   * leave it out: they pass at any time.
   */
  does?: Ordered | ((request: DeviceRequest) => Ordered | undefined);

  /** Sends the request over HTTP to this port of the device. */
  port?: number | string;

  /** Sends the request over the cloud channel and waits for the reply with its transaction id. */
  mqtt?: boolean;
  isMQTTForGetAllDeviceInfo?: boolean;
  /** Refused while only the cloud channel is up. */
  requiresLocal?: boolean;
  /** Ends other requests when it would have to wait for them, and orders that still wait for a sign of the machine. */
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
  /** A refusal counts as an empty answer: not all firmware knows the question. */
  isOptional?: boolean;
  /** Keeps request and reply out of the log. */
  noLog?: boolean;
}

/** What this very request has the machine do. */
export const activityOf = ({ does }: Pick<ApiEntry, 'does'>, request: DeviceRequest): Ordered | undefined =>
  typeof does === 'function' ? does(request) : does;

export type ApiOperation = <T = unknown>(request?: DeviceRequest) => Promise<T>;

/** Connecting needs the first one; the others are called on every model, so a whole table has them. */
type EveryRequest = 'deviceInfo' | 'setDeviceName' | 'setConfigs' | 'exportLog' | 'stopWalkBorder';

/** Made by what several lines of machines share. Not every table has them. */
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

/** For requests that begin something and end it: their action tells which. */
export const byAction =
  (activities: Partial<Record<string, Activity>>) =>
  ({ params, data }: DeviceRequest): Activity | undefined => {
    const { action } = { ...params, ...(isRecord(data) && data) };
    return ownEntry(activities, String(action));
  };

/** The callable device API of one connection. `Own` names the further requests of a line of machines. */
export type DeviceApis<Own extends string = never> = Record<EveryRequest, ApiOperation> &
  Partial<Record<SharedRequest | Own, ApiOperation>>;

/** The operation of a name that is data. */
export const operationOf = (apis: DeviceApis | null | undefined, name: string): ApiOperation | undefined =>
  (apis as Partial<Record<string, ApiOperation>> | null | undefined)?.[name];
