import { type Ref, ref } from 'vue';
import { failureText } from '@/common/failure-text';
import { singleFlight, sleep, withTimeout } from '@/common/timing';
import { burningStages, STEP_REST_MS } from '../../contract/job-stages';
import type { DeviceExtBase } from '../../core/base/device-ext-base';
import { isRefusal, UnansweredError } from '../../core/errors/order-failures';
import { currentProcessingState } from '../../core/job/processing-state';
import { watchForAnswer } from '../delivery/answer-watch';
import { type AskState, answerLimit } from '../delivery/ask-state';
import { type ReportingExt, watchForLostReports } from './lost-reports';
import { watchForOddReports } from './odd-reports';

/** The pause between two questions to a silent machine. */
const RETRY_MS = 3000;

/**
 * Notes when a command gets no answer. Until the machine reports its state again, it isn't known whether the job goes on.
 */
export class MachineSilence {
  private readonly silent = ref(false);

  constructor(
    private readonly ext: ReportingExt & Pick<DeviceExtBase, 'emit' | 'logError'>,
    /** Asks the machine for its state and stores it. */
    private readonly ask: AskState,
  ) {
    ext.on('UPDATE_DEVICE_INFO', (_info, news) => {
      if (news?.currentStatus) this.silent.value = false;
    });
    // The machine may work on the job of another phone, which it doesn't report by itself.
    ext.on('connected', () => void this.askUntilHeard());
    watchForLostReports(ext, () => this.askOnce());
    watchForOddReports(ext, () => this.askOnce());
  }

  get isSilent(): Readonly<Ref<boolean>> {
    return this.silent;
  }

  /** Settles as the command does. */
  async listen<T>(command: () => Promise<T>): Promise<T> {
    const { ext } = this;
    const stage = () => currentProcessingState(ext) ?? '';
    const before = stage();
    try {
      const answer = await command();
      // If the machine's report gets lost, one that goes on would stay shown as paused. One at work isn't asked: between two
      // steps it would say that it is idle.
      if (stage() === before && !burningStages.includes(before)) ext.emit('STATE_DOUBTED', STEP_REST_MS);
      return answer;
    } catch (error) {
      if (error instanceof UnansweredError) this.fallSilent();
      else if (isRefusal(error)) this.silent.value = false;
      throw error;
    }
  }

  /**
   * The same for a stop or a pause. A user beside a running machine must be told before all attempts have failed, and after
   * a failure he needs to know what the machine is doing.
   */
  async listenToHalt<T>(halt: () => Promise<T>): Promise<T> {
    const endWatch = watchForAnswer(this.ext, () => this.fallSilent());
    try {
      const answer = await this.listen(halt);
      this.silent.value = false;
      return answer;
    } catch (error) {
      void this.askOnce();
      throw error;
    } finally {
      endWatch();
    }
  }

  private fallSilent(): void {
    this.silent.value = true;
    void this.askUntilHeard();
  }

  private readonly askUntilHeard = singleFlight(async () => {
    while (this.silent.value && this.ext.connected) {
      await this.askOnce();
      if (this.silent.value) await sleep(RETRY_MS);
    }
  });

  /** Answers false if it is worth asking again. */
  private readonly askOnce = singleFlight(async () => {
    const { ext } = this;
    if (!ext.connected) return false;
    try {
      await withTimeout(this.ask, answerLimit(ext));
      // Set here, too, as an unchanged state causes no event.
      this.silent.value = false;
      return true;
    } catch (error) {
      ext.logError('the machine tells no state', failureText(error));
      return isRefusal(error);
    }
  });
}
