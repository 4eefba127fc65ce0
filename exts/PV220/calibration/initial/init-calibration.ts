/*
 * Takes a printer through four measuring phases and keeps a reactive state of how far they have
 * come. `ResumableCalibration` runs the phases and calls back into the service, which has the
 * printer store the values of one phase before the next begins. Starting and retrying share one
 * path that resets the state only once the start is accepted. Progress goes out as
 * `ext:initCali:state` messages and the end as `ext:initCali:result`. Separate calls tell what
 * hinders a start and move the head aside beforehand.
 */
import { reactive } from 'vue';
import { askTwice } from '@/common/timing';
import { areDoorsOpen, readPeripherals } from '../../checks/peripherals';
import { getCurrentPallet } from '../../checks/plates';
import { PalletKind } from '../../model/hardware';
import {
  type Check,
  firstRefusal,
  hasPlate,
  isFree,
  isInLan,
  isLidClosed,
  refusalToStart,
  whileFree,
} from '../checks';
import { CANCELLED } from '../failures';
import { moveHeadAside, parkHead } from '../head-moves';
import { type CalibrationEnd, ResumableCalibration, type StartAck } from '../resumable-calibration';
import { InitCaliError, InitCaliErrorCode } from './init-errors';
import {
  type HdrProgress,
  InitCaliPhase,
  type InitCaliState,
  initialState,
  type MeasuringPhase,
} from './init-phases';
import type { InitPrinter } from './init-printer';
import { runHdrPhase } from './light-power';
import { runOpticalPathPhase } from './optical-path';
import { runBasePlateLevelingPhase } from './plate-leveling';
import { runPrintPlaneHeightPhase } from './print-plane';

const TAG = '[pv220][init-calibration][service]';

/**
 * The first refusal wins, so the order decides what the user reads. With an unknown plate, the
 * first plate check answers that none is installed. With the big plate, that check passes, as it
 * names no kinds, and the second asks for the small one. If the printer is busy, `whileFree` turns
 * either answer into `BUSY_KEY`.
 */
const checks: readonly Check[] = [
  isInLan,
  isLidClosed,
  whileFree(hasPlate('device.pv220.plate_not_installed')),
  whileFree(hasPlate('device.pv220.plate_small_not_installed', PalletKind.SMALL)),
];

type Phase = (
  ext: InitPrinter,
  signal: AbortSignal,
  onProgress: (hdr: HdrProgress) => void,
) => Promise<Record<string, unknown>>;

/** The phases in their order. Each answers the settings that the printer is to store. */
const phases: Readonly<Record<MeasuringPhase, Phase>> = {
  opticalPath: runOpticalPathPhase,
  hdr: runHdrPhase,
  basePlateLeveling: runBasePlateLevelingPhase,
  printPlaneHeight: runPrintPlaneHeightPhase,
};

/** Measures once what a printer has to know about its sensor and its plate before it can scan and print. */
export class InitCalibrationService {
  /** The state of this app. The results of the phases are stored by the printer. */
  readonly state: InitCaliState = reactive(initialState());
  private readonly calibration: ResumableCalibration<MeasuringPhase>;

  /**
   * The steps come from the keys of `phases`, which keep their order of insertion, so moving an
   * entry there reorders the calibration.
   */
  constructor(private readonly ext: InitPrinter) {
    this.calibration = new ResumableCalibration<MeasuringPhase>(ext, {
      tag: TAG,
      steps: Object.keys(phases) as MeasuringPhase[],
      run: (phase, signal) => this.runPhase(phase, signal),
      prepare: () => this.ensureCisCalibData(),
      conclude: (signal) => parkHead(ext, signal),
      finish: () => askTwice(() => ext.setDeviceConfig({ initCaliComplete: true })),
      homingCode: InitCaliErrorCode.UNKNOWN,
      codeOf: () => InitCaliErrorCode.UNKNOWN,
      onStep: (name) => this.onPhase(name),
      onEnd: (end) => this.onEnd(end),
    });
  }

  /** Answers whether the user has to do something first. */
  async prepare(): Promise<{ ok: boolean; blockKey?: string }> {
    // This only asks and reserves nothing. `startCalibration` hands over the same checks again, as
    // the lid or the plate may have changed by then.
    const blockKey = await firstRefusal(this.ext, checks);
    return blockKey ? { ok: false, blockKey } : { ok: true };
  }

  /** Moves the head aside, so that the user can look at the plate. */
  async parkPrintHead(): Promise<{ ok: boolean; blockKey?: string }> {
    const areDoorsClear: Check = async () =>
      (await this.isDoorsKnownBlocked()) ? 'device.pv220.please_open_doors_before_calibration' : undefined;
    // `TAG` is the kind of run here and in the move below, so a cancel of that kind during the
    // checks already ends the attempt with `CANCELLED`.
    const blockKey = await refusalToStart(this.ext, TAG, [whileFree(areDoorsClear), isFree, isLidClosed]);
    if (blockKey) return { ok: false, blockKey };
    const end = await moveHeadAside(this.ext, TAG, InitCaliErrorCode.UNKNOWN);
    if (end.success) return { ok: true };
    // `UNKNOWN` is the key given to `moveHeadAside` for a failed move and names nothing the user
    // could mend, so it is thrown. Other codes are answered as a `blockKey`.
    if (end.code === InitCaliErrorCode.UNKNOWN)
      throw new InitCaliError(end.code, `${TAG} the head was not moved`);
    return { ok: false, blockKey: end.code };
  }

  /** The large plate would run into a closed door. */
  async isDoorsKnownBlocked(): Promise<boolean> {
    // True only when the obstacle is certain: unreadable peripherals give false, and so do closed
    // doors with a small plate. The plate is asked for only if the doors aren't open.
    const peripherals = await readPeripherals(this.ext);
    return (
      peripherals !== undefined &&
      !areDoorsOpen(peripherals) &&
      (await getCurrentPallet(this.ext)) === PalletKind.BIG
    );
  }

  startCalibration(): Promise<StartAck> {
    return this.launch(undefined, checks);
  }

  /** Begins with the phase that has failed. */
  retryCalibration(): Promise<StartAck> {
    // Without a failed phase, `from` is undefined and the state begins at the optical path. No
    // checks are handed over here, unlike at a first start.
    return this.launch(this.state.failedPhase ?? undefined);
  }

  private async launch(from?: MeasuringPhase, own?: readonly Check[]): Promise<StartAck> {
    const ack = await this.calibration.launch(from, own);
    // A refused start leaves the state alone, so `failedPhase` is still there for another retry.
    if (ack.accepted) {
      Object.assign(this.state, initialState(), { phase: from ?? InitCaliPhase.OpticalPath, running: true });
    }
    return ack;
  }

  /** The state is no longer needed. A running calibration ends as cancelled. */
  reset(): void {
    this.calibration.cancel();
    Object.assign(this.state, initialState());
  }

  private async runPhase(phase: MeasuringPhase, signal: AbortSignal): Promise<void> {
    const { ext } = this;
    const values = await phases[phase](ext, signal, (hdr) => {
      this.state.hdr = hdr;
      this.emitState({ phase, hdr });
    });
    // A phase may still deliver its values after an abort; this keeps them from being stored.
    signal.throwIfAborted();
    // After a single lost answer, minutes of measuring would have to be repeated.
    await askTwice(() => ext.setDeviceConfig(values));
    ext.logInfo(`${TAG} phase done`, phase, values);
  }

  private async ensureCisCalibData(): Promise<void> {
    const { ext } = this;
    // The file has to be there before `ensureLoaded`, so a falsy answer ends the preparation with
    // a code of its own.
    if (!(await ext.deviceControl.fetchCisCalibFile())) {
      const text = `${TAG} cisCalibData fetch/local/default all failed`;
      throw new InitCaliError(InitCaliErrorCode.CALIB_DATA_UNAVAILABLE, text);
    }
    await ext.calibDataManager.ensureLoaded();
  }

  private onPhase(phase: MeasuringPhase): void {
    // The HDR progress is reset at each phase, so a repeated one doesn't show the figures of the
    // earlier attempt.
    Object.assign(this.state, { phase, hdr: initialState().hdr });
    this.emitState({ phase });
    this.ext.logInfo(`${TAG} phase start`, phase);
  }

  private onEnd(end: CalibrationEnd<MeasuringPhase>): void {
    if (end.success) {
      Object.assign(this.state, initialState(), { phase: InitCaliPhase.Done });
      this.emitResult({ success: true });
    } else if (end.code === CANCELLED) {
      Object.assign(this.state, initialState());
      this.emitResult({ success: false, errorCode: CANCELLED });
    } else {
      const { code: errorCode, failedStep: failedPhase } = end;
      // `failedPhase` stays in the state because `retryCalibration` reads it. The other two ends
      // restore the initial state, so a later retry begins at the first phase.
      Object.assign(this.state, { running: false, failed: true, failedPhase, errorCode });
      this.emitResult({ success: false, failedPhase, errorCode });
    }
  }

  private emitState(payload: object): void {
    this.ext.emitExtMsg('ext:initCali:state', payload);
  }
  private emitResult(payload: object): void {
    this.ext.emitExtMsg('ext:initCali:result', payload);
  }
}
