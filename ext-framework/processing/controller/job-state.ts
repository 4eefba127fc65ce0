import { type EffectScope, isRef, type Ref, ref } from 'vue';
import { pageStages } from '../../contract/job-stages';
import type { ProcessMode, ProcessStep } from '../../contract/processing';
import type { ProcessTimer } from './process-timer';

/** The job of one machine as its processing page shows it. The pages follow the refs. */
export class JobState {
  /** The folder of the job's task after the upload. A repeated job is taken from there. */
  taskId = '';
  /** The seconds from which the countdown starts, or -1. */
  hasGenerateTotalTime = -1;
  timer?: ProcessTimer;
  /** The scope of the watcher that shows the timer's value on the page. */
  lastEffectScope?: EffectScope;
  /** For how many seconds a paused job had run when it was found again. */
  pauseTimeUse?: number;
  /** The time when the connection was lost during a job. */
  lostAt?: number;
  /** The task of that job. */
  protected lostTask = '';
  /** Whether reports of the machine update the page. */
  triggerMonitoring = false;
  /** Ignores what the machine still reports about its previous job. */
  isIgnoreFinishProcessState = false;
  isIgnoreCancelProcessState = false;
  hasCalculateGCode = false;
  /** A data URL. */
  canvasSnapshotImg?: string;
  /** The user has left the page. */
  isRouterBack = false;
  isCancelUpload = false;
  /** From 0 to 1. */
  uploadPercent = 0;
  /** Turned back on when the processing page closes. */
  enableDataSource?: boolean;

  readonly processingMode = ref<ProcessMode>('LASER_PLANE');
  readonly isReliefProcess = ref(false);
  /** In seconds, or -1 without an estimate. The second one is for the whole task list. */
  readonly totalTime = ref(-1);
  readonly totalTaskTime = ref(-1);
  /** In milliseconds: the elapsed time, or the remaining time when the page counts down. */
  readonly timeUse = ref(0);
  /** Elapsed seconds. */
  readonly realTimeUse = ref(0);
  readonly stepName = ref<ProcessStep>('PREVIEW');
  readonly pauseProcessingLoading = ref(false);
  readonly cancelProcessingLoading = ref(false);
  /** The machine is ready and waits for its start. */
  readonly showReadyPop = ref(false);
  readonly pressHeatingVisible = ref(false);
  readonly isDeviceInProcessing = ref(false);
  readonly isProcessingPaused = ref(false);
  readonly isProcessingFinished = ref(false);
  readonly isProcessingCanceled = ref(false);
  /** A machine state, "Sending" while the transfer is prepared, or empty. */
  readonly currentProcessStatus: Ref<string | undefined> = ref();
  readonly preciseProcessState: Ref<string | undefined> = ref();
  readonly isShowEstimateTime = ref(true);
  readonly isShowCountTime = ref(true);
  readonly isConnected = ref(true);
  readonly canUpdatePage = ref(false);
  readonly isRepeatProcess = ref(false);
  readonly uploadChecking = ref(false);

  /** The values of all fields before any job. */
  readonly defaultState: Readonly<Record<string, unknown>> = Object.freeze(
    Object.fromEntries(
      Object.entries(this).map(([name, value]) => [name, isRef(value) ? ref(value.value) : value]),
    ),
  );

  resetState(): void {
    for (const [name, value] of Object.entries(this.defaultState)) {
      const current = this[name as keyof JobState];
      if (isRef(current)) (current as Ref).value = (value as Ref).value;
      else Object.assign(this, { [name]: value });
    }
  }

  resetProcessStatus(): void {
    this.lostTask = '';
    this.currentProcessStatus.value = '';
    this.timeUse.value = 0;
    this.realTimeUse.value = 0;
    this.showReadyPop.value = false;
    this.cancelProcessingLoading.value = false;
  }

  updateStepName(step: ProcessStep): void {
    if (step === 'PREVIEW') this.resetProcessStatus();
    this.stepName.value = step;
  }

  updateReadyPopState(isShown: boolean): void {
    this.showReadyPop.value = isShown;
  }

  setCanUpdatePage(canUpdate: boolean): void {
    this.canUpdatePage.value = canUpdate;
  }

  setRouterBack(isBack: boolean): void {
    this.isRouterBack = isBack;
  }

  handleSpecialProcessStatus(): void {
    this.isIgnoreFinishProcessState = true;
    this.isIgnoreCancelProcessState = true;
  }

  getTotalTime(): number {
    return this.totalTime.value;
  }

  shouldReserveProcess(): boolean {
    const status = this.currentProcessStatus.value ?? '';
    return pageStages.includes(status);
  }
}
