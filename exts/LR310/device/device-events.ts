import { failureText } from '@/common/failure-text';
import { askPatiently, askTwice, sleep } from '@/common/timing';
import type { DeviceException } from '@/ext-framework/contract/device-exception';
import type { DeviceAlarm } from '@/ext-framework/contract/ext-messages';
import { LONGEST_REST_MS, STEP_REST_MS, terminalStages } from '@/ext-framework/contract/job-stages';
import { ExtEvents } from '@/ext-framework/core/state/ext-events';
import { toState } from '../states';
import { askStatus } from '../wire/device-checks';
import type { AddonStatus, Lr310Ext } from './lr310-ext';

/** What a Sablo does when it connects, disconnects, changes between LAN and cloud, or raises an alarm. */
export class Lr310DeviceEvents extends ExtEvents<Lr310Ext> {
  protected override nativeAlarmOf(error: DeviceException): DeviceAlarm {
    const alarm = super.nativeAlarmOf(error);
    return error.code === 'FIRE_RECOGNITION' ? { ...alarm, level: 'error' } : alarm;
  }

  override async onConnected(): Promise<void> {
    await Promise.all([
      this.attempt('onConnected: load device settings', () => this.ext.deviceSettings.getSettings()),
      this.attempt('onConnected: query homed', () => this.takeOrigin()),
    ]);
    await super.onConnected();
    await Promise.all([this.readParts('onConnected'), this.syncStatus('onConnected')]);
    // If the last answer got lost, the head was only assumed to be homed.
    void this.checkHome('onConnected');
    void this.renewHeight('onConnected');
  }

  private async takeOrigin(): Promise<void> {
    const { origin, focus } = this.ext;
    const queried = await focus.isHomed();
    const state = queried || origin.isInitiated ? 'homed' : 'notHomed';
    this.log('onConnected initState', { queried, sessionFlag: origin.isInitiated, state });
    if (state === 'homed') origin.update({ isHomed: true });
    origin.publish(state);
  }

  override async onActive(): Promise<void> {
    this.ext.origin.publish();
    await this.attempt('onActive: base onActive', () => super.onActive());
    await this.readParts('onActive');
    await this.syncStatus('onActive');
  }

  /**
   * For a change between LAN and cloud. Meanwhile the machine may have been switched off and on again, which the cloud only
   * notices after a while.
   */
  async onTransportChange(): Promise<void> {
    const phase = 'onTransportChange';
    const { localConnected } = this.ext.deviceInfo;
    // The lid may have been closed, or the key put back, without a report. So what the machine doesn't tell now is unknown.
    this.ext.addonStatus = {};
    // All at once, as a machine without power answers none of these, and waiting for each in turn would take too long.
    await Promise.all([this.syncStatus(phase), this.readParts(phase), this.checkHome(phase)]);
    void this.renewHeight(phase);
    // Another phone may have switched something off unnoticed, and the cloud's copy, which was read before, may be old.
    void this.attempt(`${phase}: load device settings`, () => this.ext.deviceSettings.getSettings());
    // A change during these questions doesn't start them again by itself.
    if (this.ext.deviceInfo.localConnected !== localConnected) await this.onTransportChange();
  }

  private renewHeight(phase: string): Promise<void> {
    return this.attempt(`${phase}: query height`, () => this.ext.origin.renewHeight());
  }

  private async checkHome(phase: string): Promise<void> {
    await this.attempt(`${phase}: query homed`, async () => {
      const { origin, deviceCommandPort } = this.ext;
      // The machine doesn't report that its head has lost its place, so it is asked.
      const isHomed = () => askTwice(() => deviceCommandPort.hasHomed());
      if (origin.state !== 'homed' || (await isHomed()) || origin.state !== 'homed') return;
      origin.update({ isHomed: false });
      origin.publish();
    });
  }

  override onDisconnect(reason?: unknown): void {
    const { ext } = this;
    ext.addonStatus = {};
    ext.origin.forget();
    super.onDisconnect(reason);
  }

  private async readParts(phase: string): Promise<void> {
    const { ext } = this;
    if (!ext.connected) return;
    await this.attempt(`${phase}: load peripheral status`, async () => {
      let known: AddonStatus;
      let told: AddonStatus | null;
      // Asked again if the machine has reported something meanwhile, such as an opened lid, which may be newer.
      do {
        known = ext.addonStatus;
        told = await ext.deviceCommandPort.getPeripheralStatus();
      } while (ext.addonStatus !== known);
      ext.updateAddonStatus(told ?? {});
      this.log(`${phase}: peripheral snapshot`, ext.addonStatus.gapStatus);
    });
  }

  private async syncStatus(phase: string): Promise<void> {
    const { ext } = this;
    if (!ext.connected) return;
    await this.attempt(`${phase}: load processing status`, async () => {
      const { currentStatus: before } = ext.deviceInfo;
      await ext.renewTask();
      const { mode } = await askStatus(ext);
      const { currentStatus: now } = ext.deviceInfo;
      if (now !== before) {
        // What the machine has reported meanwhile is newer than its answer.
        this.log(`${phase}: processing status skipped (status changed while querying)`, { before, now });
        return;
      }
      const isUnseen = [undefined, 'IDLE', 'DISCONNECT'].includes(before);
      // The machine works in an unknown step. Without a state, an app that connects now could neither show nor stop its job.
      const status = toState(mode) || (isUnseen && 'START_PROCESS');
      if (!status) return;
      this.log(`${phase}: processing status`, { mode, status, before });
      ext.updateCurrentStatus(status);
    });
  }

  /** After some alarms the machine burns on. Then its job must be shown again, so that the user can stop it. */
  async checkAlarmedJob(): Promise<void> {
    const { ext } = this;
    const isEnded = () => ext.connected && ext.deviceInfo.currentStatus === 'CANCEL_PROCESS';
    // At the first look, the machine may only rest between two steps.
    for (const ms of [STEP_REST_MS, LONGEST_REST_MS]) {
      await sleep(ms);
      if (!isEnded()) return;
      await this.attempt('alarm: load processing status', async () => {
        const { mode } = await askPatiently(() => ext.deviceCommandPort.getMachineStatus(), isEnded);
        const status = toState(mode);
        if (!isEnded() || terminalStages.includes(status)) return;
        if (status) ext.updateCurrentStatus(status);
        // The machine may only have been slow to report that it has stopped.
        ext.emit('STATE_DOUBTED', STEP_REST_MS);
      });
    }
  }

  /** Logs a failure, so that the other steps of a connection don't depend on this one. */
  private async attempt(step: string, run: () => Promise<unknown>): Promise<void> {
    try {
      await run();
    } catch (error) {
      this.log(`${step} failed`, failureText(error));
    }
  }

  private log(...values: unknown[]): void {
    this.ext.logInfo('[lr310]', ...values);
  }
}
