import { fireboxAlarm, lidOpenAlarm } from '../alarms';
import { InkjetHead } from '../inkjet/inkjet-head';
import { fourColorAlarms, inkCapAlarm } from '../inkjet/inkjet-reports';
import type { PrinterInfo } from '../inkjet/printer-info';
import { raiseAlarms } from './alarm-reports';
import { Cm420Device } from './cm420-device';

/** What the native screens hear of the machine: its alarms, its lid and its inkjet head. */
export abstract class Cm420Speaker extends Cm420Device {
  private readonly inkjet = new InkjetHead(this);

  reportResetState(resetting: boolean): void {
    this.emitExtMsg('ext:cm420:resetState', { instanceId: this.instanceId, resetting });
  }
  reportLidClosed(): void {
    this.deviceErrorManager.withdrawError(lidOpenAlarm.code);
    this.emitExtMsg('ext:cm420:lidClosed', { instanceId: this.instanceId });
  }
  reportDeviceAlarms(alarms: unknown): void {
    raiseAlarms(this, alarms);
  }
  reportLidOpenWarning(): void {
    this.onReceiveError({ ...lidOpenAlarm });
  }
  reportFireboxCleanReminder(): void {
    this.onReceiveError({ ...fireboxAlarm });
  }
  reportFourColorError(info: unknown): void {
    const alarms = fourColorAlarms(info);
    if (alarms.length) this.reportDeviceAlarms(alarms);
  }
  reportFourColorCapError(kind: string): void {
    this.reportDeviceAlarms(inkCapAlarm(kind));
  }

  // The inkjet head.

  get printerInfo(): PrinterInfo {
    return this.inkjet.info;
  }
  updatePrinterInfo(fields: Partial<PrinterInfo>): void {
    this.inkjet.update(fields);
  }
  setAutoCoverSwitch(autoCoverSwitch: boolean): void {
    this.inkjet.update({ autoCoverSwitch });
  }
  refreshPrinterInfo(): Promise<PrinterInfo> {
    return this.inkjet.refresh();
  }
  connectPrinter(): Promise<void> {
    return this.inkjet.connect();
  }
  disconnectPrinter(): void {
    this.inkjet.disconnect();
  }
  handleTonerInserted(): Promise<void> {
    return this.inkjet.takeCartridge();
  }
  handleTonerRemoved(): void {
    this.inkjet.loseCartridge();
  }
  getInkjetHandshake(): Promise<string> {
    return this.inkjet.handshake();
  }
}
