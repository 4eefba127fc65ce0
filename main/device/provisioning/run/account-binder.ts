import { failureRecord } from '@/common/failure-text';
import { isOtherMachine } from '@/common/ids';
import { createLogger } from '@/main/bridge/logger';
import type { AccountDevices } from './account-devices';
import type { BleTokenInitializer } from './ble-token-initializer';
import type { CurrentDialect } from './current-dialect';
import { Deadline } from './deadline';
import { BindErrorCode, bindErrorText } from './error-messages';
import type { LegacyDialect } from './legacy-dialect';
import { timeZoneName } from './phone-locale';
import type { ProvisioningRun } from './provisioning-run';
import { BleConnectStatus, ConfigWifiStep, type ProvisioningEffects } from './run-state';

const logger = createLogger('[蓝牙-wifi-绑定设备]');

const BIND_TIMEOUT = 90_000;
const DEVICE_ID_TIMEOUT = 60_000;
/** How long after the end of the link the cloud may still report that the machine has joined. */
const NOTICE_TIMEOUT = 10_000;
const MAX_BIND_ACCOUNT_RETRY_SEND_TIMES = 5;
const LINKED: readonly unknown[] = [BleConnectStatus.CONNECTING, BleConnectStatus.CONNECTED];

const WITHOUT_TOKEN: Partial<ProvisioningEffects> = { tokenInitSettled: { outcome: 'skipped' } };

export interface BinderParts {
  current: CurrentDialect;
  legacy: LegacyDialect;
  account: AccountDevices;
  token: BleTokenInitializer;
  /** The protocol version of the machine that is being set up. */
  protocolVersion(): number;
}

/** Adds the machine to the signed-in account. */
export class AccountBinder {
  private repeats = 0;
  private binding = new AbortController();
  private isWaiting = false;
  /** The machine has said that it is in the account, but the cloud has not confirmed it yet. */
  private isConfirming = false;
  private isBound = false;
  /** The user whose account the machine joins, even if another one signs in meanwhile. */
  private userId: string | undefined;
  private readonly bindDeviceTimer = new Deadline();

  constructor(
    private readonly run: ProvisioningRun,
    private readonly parts: BinderParts,
  ) {}

  bind(): Promise<void> {
    this.repeats = 0;
    return this.attempt();
  }

  reset(): void {
    this.binding.abort();
    this.isConfirming = false;
    this.endWait();
    this.parts.legacy.reset();
  }

  /**
   * The user has left the set-up. If the machine still joins the account, that must not count for the next machine he sets
   * up.
   */
  giveUp(): void {
    this.reset();
    this.binding = new AbortController();
  }

  private endWait(): void {
    this.bindDeviceTimer.stop();
    this.isWaiting = false;
  }

  /** Without the link the machine can't report any more that it has joined, but the cloud can. */
  async onLinkLost(): Promise<void> {
    if (this.isConfirming) this.succeed(WITHOUT_TOKEN);
    if (!this.isWaiting) return;
    const { run, binding } = this;
    const { notices } = run.services;
    if (!notices.get()) {
      const device = await notices.next(NOTICE_TIMEOUT);
      // The phone may already be connected to the next machine, which has not joined yet.
      const isAtNext = LINKED.includes(run.uiState.connectStatus);
      if (!device || isAtNext || binding !== this.binding) return;
    }
    this.endWait();
    this.succeed(WITHOUT_TOKEN);
  }

  /** The answer of current firmware; 0 is success. */
  onReply(code: number): void {
    const { run, parts } = this;
    this.endWait();
    if (run.currentConfigWifiStep !== ConfigWifiStep.BIND_ACCOUNT) return;
    if (code === 0) {
      this.repeats = MAX_BIND_ACCOUNT_RETRY_SEND_TIMES;
      if (!this.succeed()) return;
      const mqttDeviceId = run.services.notices.onlyId;
      void parts.token.start({ userId: this.userId, mqttDeviceId, protocolVer: parts.protocolVersion() });
    } else if (String(code) === BindErrorCode.B9000 && this.repeats < MAX_BIND_ACCOUNT_RETRY_SEND_TIMES) {
      this.repeats++;
      void this.attempt();
    } else {
      this.fail(String(code));
      const isLoginExpired = String(code) === BindErrorCode.B11004;
      if (run.isKwsService && isLoginExpired) void run.services.notifyLoginExpired();
    }
  }

  /**
   * The machine may have joined although its answer was lost, and would then refuse every new code. So the cloud's notices
   * decide. They are no reason to ask for a token: the cloud may mean a machine that another phone has added.
   */
  private onNoReply(): void {
    const { services, uiState } = this.run;
    const { notices } = services;
    const sn = uiState.isOldDevice ? uiState.connectedDeviceSn : undefined;
    const hasJoined = notices.onlyId && !isOtherMachine(sn, notices.get()?.sn);
    if (!hasJoined) return void this.fail(BindErrorCode.TIMEOUT);
    this.endWait();
    this.succeed(WITHOUT_TOKEN);
  }

  /** A machine with older firmware has joined. The cloud may take a while to know its address. */
  async onLegacyBound(): Promise<void> {
    this.endWait();
    this.isConfirming = true;
    const { signal } = this.binding;
    await this.parts.account.checkBindSuccess(this.run.uiState.connectedDeviceSn);
    if (!signal.aborted) this.succeed(WITHOUT_TOKEN);
  }

  onLegacyFailed(code: string): void {
    this.fail(code);
  }

  private async attempt(): Promise<void> {
    const { run, parts } = this;
    this.reset();
    this.binding = new AbortController();
    this.isWaiting = true;
    this.isBound = false;
    const { signal } = this.binding;
    run.services.notices.forget();
    const isOld = run.uiState.isOldDevice === true;
    if (isOld && !(await this.identifyMachine(signal))) return;
    this.userId = run.services.getUserId();
    const code = await parts.account.createBindCode().catch((error) => {
      logger.error('获取绑定码失败', failureRecord(error));
      return undefined;
    });
    if (signal.aborted) return;
    if (!code) return this.fail(BindErrorCode.C2);
    run.currentConfigWifiStep = ConfigWifiStep.BIND_ACCOUNT;
    (isOld ? parts.legacy : parts.current).sendBindCode(code);
    this.bindDeviceTimer.start(BIND_TIMEOUT, () => this.onNoReply());
  }

  /** Older firmware needs the cloud's address first, and then tells its id. */
  private async identifyMachine(signal: AbortSignal): Promise<boolean> {
    const { run, parts } = this;
    run.currentConfigWifiStep = ConfigWifiStep.BIND_ACCOUNT;
    this.bindDeviceTimer.start(DEVICE_ID_TIMEOUT, () => {
      this.reset();
      this.fail(BindErrorCode.OTHER);
    });
    const id = await parts.legacy.requestDeviceId(run.services.cloud.getHost(), timeZoneName());
    if (signal.aborted) return false;
    this.bindDeviceTimer.stop();
    if (id && id !== '0') return true;
    this.fail(BindErrorCode.C1);
    return false;
  }

  /** Machine and cloud may both report the success. Only the first report counts. */
  private succeed(effects: Partial<ProvisioningEffects> = {}): boolean {
    if (this.isBound) return false;
    this.isBound = true;
    this.run.sendEffect({ bindSuccess: {}, ...effects });
    return true;
  }

  private fail(code: string): void {
    this.endWait();
    // When an impatient user tries again, a machine that has already joined refuses the second code. That is no failure.
    if (this.isBound || this.isConfirming) return;
    this.run.sendEffect({ bindFailed: { code, desc: this.run.describe(bindErrorText(code)) } });
  }
}
