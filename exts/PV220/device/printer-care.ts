/*
 * Adds the calls for a printer's care to its motion: pictures of the plate, cleaning, waking and
 * inspecting heads, and watching their temperature. The methods have no logic or state of their
 * own; they pass their arguments to one of the services and hand back its answer. For services
 * with several calls of their own, a getter gives out the whole service instead.
 */
import type { PollRequest } from '../heat/polling';
import type { UvServices } from '../uv-services';
import { PrinterMotion } from './printer-motion';

/**
 * Reads the request type off the service's run method, so the signatures below follow when a
 * service changes. With never as the parameter, a run method fits whatever request it takes.
 */
type RequestOf<Service extends { run(request: never): unknown }> = Parameters<Service['run']>[0];

/** How the native screens look after a UV printer. */
export abstract class PrinterCare extends PrinterMotion {
  /**
   * Left to the subclass. It is read at the time of each call, so it must be set before the first
   * one, but isn't needed while this class is being constructed.
   */
  abstract readonly services: UvServices;

  // Each has calls of its own.

  get inkGuide() {
    return this.services.inkGuide;
  }
  get initCalibration() {
    return this.services.initCalibration;
  }
  get scanAlign() {
    return this.services.scanAlign;
  }
  get printCali() {
    return this.services.printCali;
  }
  get onboarding() {
    return this.services.onboarding;
  }
  get preview3d() {
    return this.services.preview3d;
  }

  // The plate behind the design.

  setBackgroundImg(options?: Parameters<UvServices['capture']['captureBackground']>[0]) {
    return this.services.capture.captureBackground(options);
  }
  cancelCisScan(): Promise<boolean> {
    return this.services.capture.cancelScan();
  }

  // The heads' nozzles.

  cleanPrintHead(order: RequestOf<UvServices['clean']>) {
    return this.services.clean.run(order);
  }
  wakePrintHead(order: RequestOf<UvServices['wake']>) {
    return this.services.wake.run(order);
  }
  /**
   * Takes the same path as wakePrintHead, so a change to the wake service's run affects both.
   */
  switchMoisturizingInk(order: RequestOf<UvServices['wake']>) {
    return this.services.wake.run(order);
  }
  nozzleInspection(order: RequestOf<UvServices['nozzle']>) {
    return this.services.nozzle.run(order);
  }
  cancelNozzleInspection() {
    return this.services.nozzle.cancel();
  }

  // The heads' heat.

  getHeadTempCoolingState() {
    return this.services.headTemp.getState();
  }
  refreshHeadCoolingDoorStatus() {
    return this.services.headTemp.refreshDoorStatus();
  }
  startHeadCooling() {
    return this.services.headTemp.startCooling();
  }
  stopHeadCooling() {
    return this.services.headTemp.stopCooling();
  }
  headTempContinueProcess() {
    return this.services.headTemp.continueProcess();
  }
  simulateHeadOverheat() {
    return this.services.headTemp.simulateOverheatAlarm();
  }
  startHeadTempPolling(request: PollRequest) {
    return this.services.headTemp.startPolling(request);
  }
  stopHeadTempPolling(request: PollRequest) {
    return this.services.headTemp.stopPolling(request);
  }
}
