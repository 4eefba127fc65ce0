import { type Ref, ref } from 'vue';
import { failureText } from '@/common/failure-text';
import { singleFlight, startLimit } from '@/common/timing';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { isRefusal, UnansweredError } from '../delivery/job-requests';

/** A machine within reach answers a stop in less. */
const ANSWER_MS = 3000;

type AskedExt = Pick<DeviceExtBase, 'on' | 'connected' | 'connector' | 'initDeviceInfo' | 'logError'>;

/**
 * Whether a command has got no answer: until the machine tells its state again, nobody knows whether the job goes on.
 */
export class MachineSilence {
  private readonly silent = ref(false);

  constructor(
    private readonly ext: AskedExt,
    /** Brings the machine's state up to date. */
    private readonly ask: () => Promise<unknown> = () => ext.initDeviceInfo(),
  ) {
    ext.on('UPDATE_DEVICE_INFO', (_info, news) => {
      if (news?.currentStatus) this.silent.value = false;
    });
  }

  get isSilent(): Readonly<Ref<boolean>> {
    return this.silent;
  }

  /** Settles as the command does. */
  async listen<T>(command: () => Promise<T>): Promise<T> {
    try {
      return await command();
    } catch (error) {
      if (error instanceof UnansweredError) this.silent.value = true;
      else if (isRefusal(error)) this.silent.value = false;
      throw error;
    }
  }

  /**
   * The same for a stop. Who stands beside a running machine must not wait for the end of all attempts, and after a
   * failure he wants to know what the machine is at.
   */
  async listenToStop<T>(stop: () => Promise<T>): Promise<T> {
    const endLimit = startLimit(ANSWER_MS, () => {
      this.silent.value = true;
      void this.askForState();
    });
    try {
      const answer = await this.listen(stop);
      this.silent.value = false;
      return answer;
    } catch (error) {
      void this.askForState();
      throw error;
    } finally {
      endLimit();
    }
  }

  private readonly askForState = singleFlight(async () => {
    const { ext } = this;
    // Without the LAN the cloud would answer, with what it has heard last.
    if (!ext.connected || ext.connector?.isMqttConnected) return;
    await this.ask().catch((error) => ext.logError('no state after a stop', failureText(error)));
  });
}
