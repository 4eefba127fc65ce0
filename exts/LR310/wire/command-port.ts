import type { DeviceRequest } from '@/ext-framework/contract/device-api';
import { writeSettings } from '@/ext-framework/core/base/write-settings';
import { raiseCommonError } from '@/ext-framework/core/checks/common-error';
import type { OrderedRequest } from '@/ext-framework/processing/delivery/announce-order';
import type { OnWhole } from '@/ext-framework/processing/delivery/job-requests';
import { isLidInTheWay, lidOpened } from '../checks';
import type { Lr310Ext } from '../device/lr310-ext';
import { type MachineStatus, mapRuntimeMode } from '../states';
import {
  assertDeviceOk,
  expectObject,
  invokeWireEndpoint,
  objectOrNull,
  WireCallError,
  type WireEndpoint,
  wireEndpointNames as wire,
} from './wire';

/** The speed at which the head moves to a new focus, in mm/min. */
const FOCUS_SPEED = 300;

export interface JobUpload {
  gcode: string | Blob;
  taskId: string;
  /** The machine begins as soon as it has the job. */
  autoStart?: boolean;
  /** From 0 to 1. */
  onProgress?(fraction: number): void;
  signal?: AbortSignal;
  /** The machine has the program, and now gets the order that may make it begin. */
  onOrder?: OnWhole;
}

export interface FrameProgram {
  gcode: string;
  /** The frame is repeated until it is stopped, by default. */
  loop?: boolean;
  onOrder?: OnWhole;
}

const shareOf = ({ progress, loaded = 0, total }: { progress?: number; loaded?: number; total?: number }) =>
  progress ?? (total ? loaded / total : 0);

/** All requests to the machine, except stops and pauses, which go through the job delivery. */
export function createDeviceCommandPort(ext: Lr310Ext) {
  const ask = (endpoint: WireEndpoint, request?: DeviceRequest) => invokeWireEndpoint(ext, endpoint, request);

  async function command(endpoint: WireEndpoint, request?: DeviceRequest): Promise<void> {
    assertDeviceOk(endpoint, await ask(endpoint, request));
  }

  const askFocus = async (action: string) =>
    expectObject(wire.GET_FOCUS_INFO, await ask(wire.GET_FOCUS_INFO, { data: { action } }));

  const frameRequest = ({ gcode, loop = true, onOrder }: FrameProgram): OrderedRequest => ({
    data: { gcode, loopPrint: loop ? '1' : '0', gcodeType: 'frame' },
    onOrder,
  });

  function configEndpoint(): WireEndpoint {
    const { apis, connector } = ext;
    if (connector?.isMqttConnected && apis?.[wire.GET_CONFIGS_BY_MQTT]) return wire.GET_CONFIGS_BY_MQTT;
    return apis?.[wire.GET_DEVICE_CONFIGS] ? wire.GET_DEVICE_CONFIGS : wire.GET_CONFIGS;
  }

  async function assertClosed(): Promise<void> {
    if (await isLidInTheWay(ext)) raiseCommonError(lidOpened);
  }

  return {
    kind: 'legacy-wire' as const,

    async getMachineStatus(): Promise<MachineStatus> {
      const status = expectObject(wire.GET_STATUS, await ask(wire.GET_STATUS));
      if (typeof status.mode !== 'string' || !status.mode) {
        throw new WireCallError(wire.GET_STATUS, 'runtime-infos response missing "curMode.mode"');
      }
      return mapRuntimeMode(status);
    },

    async getDeviceConfigs(): Promise<Record<string, unknown>> {
      const endpoint = configEndpoint();
      return expectObject(endpoint, await ask(endpoint));
    },
    setDeviceConfigs: (kv: Record<string, unknown>) => writeSettings(ext, kv),

    async hasHomed(): Promise<boolean> {
      const answer = await askFocus('has_homed');
      if (!('state' in answer))
        throw new WireCallError(wire.GET_FOCUS_INFO, 'has_homed response missing "state"');
      return Boolean(Number(answer.state));
    },
    async getFocusCoord(): Promise<number> {
      const { value } = await askFocus('coord');
      const z = value === undefined || value === null || value === '' ? Number.NaN : Number(value);
      if (!Number.isFinite(z))
        throw new WireCallError(wire.GET_FOCUS_INFO, 'coord response missing numeric "value"');
      return z;
    },
    moveFocusTo: ({ z, autoHome = true }: { z: number; autoHome?: boolean }) =>
      command(wire.FOCUS_CONTROL, {
        data: { action: 'goTo', autoHome: autoHome ? 1 : 0, z, stopFirst: 1, F: FOCUS_SPEED },
      }),
    setLightSource: (light: string, power = 0) =>
      command(wire.SET_FOCUS_INFO, { data: { action: 'light_source', switch: light, power } }),

    uploadJob: ({ gcode, taskId, autoStart = false, onProgress, signal, onOrder }: JobUpload) =>
      command(wire.UPLOAD_GCODE, {
        data: { gcode, fileType: 'txt', autoStart: autoStart ? 1 : 0, taskId },
        signal,
        onOrder,
        onUploadProgress: onProgress && ((event) => onProgress(shareOf(event))),
      }),
    /** Starts the job that waits on the machine, or goes on with a paused one. */
    startProcessing(taskId?: string): Promise<void> {
      const start = async () => {
        // After the checks, this may have waited for a slow answer or for a stop.
        ext.processingJob.assertMayStart();
        await command(wire.START_PROCESS);
      };
      return ext.delivery.start(start, { taskId, check: assertClosed });
    },
    pauseProcessing: () => ext.processManager.pause(),
    /** Also ends an upload that is on its way. */
    cancelProcessing: () => ext.processManager.cancel(),
    startWalkBorder: (frame: FrameProgram) => command(wire.UPLOAD_WALK_BORDER, frameRequest(frame)),
    replaceWalkBorder: (frame: FrameProgram) => command(wire.REPLACE_WALK_BORDER, frameRequest(frame)),
    stopWalkBorder: () => ext.frame.end(),
    getProcessingProgress: async () => objectOrNull(await ask(wire.PROCESSING_PROGRESS)),

    getPeripheralStatus: async () => objectOrNull(await ask(wire.ADDON_STATUS)),
    resetFactory: () => command(wire.RESET_FACTORY),
  };
}
