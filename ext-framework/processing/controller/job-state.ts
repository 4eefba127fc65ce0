import { type EffectScope, isRef, type Ref, ref } from 'vue';
import { pageStages } from '../../contract/job-stages';
import type { ProcessMode, ProcessStep } from '../../contract/processing';
import type { ProcessTimer } from './process-timer';

/** The job of one machine as its processing page shows it. The references are what pages follow. */
export class JobState {
  /** The folder of the job's task, once it is uploaded; a repeated job is taken from it. */
  taskId = '';
  /** The seconds that the countdown starts from, -1 without. */
  hasGenerateTotalTime = -1;
  timer?: ProcessTimer;
  /** Holds the watch that shows the timer's value on the page. */
  lastEffectScope?: EffectScope;
  /** The seconds that a paused job had run when it was found again. */
  pauseTimeUse?: number;
  /** When the connection to the running job was lost. */
  lostAt?: number;
  /** The job itself. */
  protected lostTask = '';
  /** The reports of the machine drive the page. */
  triggerMonitoring = false;
  /** What the machine still reports of its previous job does not count. */
  isIgnoreFinishProcessState = false;
  isIgnoreCancelProcessState = false;
  hasCalculateGCode = false;
  /** A data address. */
  canvasSnapshotImg?: string;
  /** The user has left the page. */
  isRouterBack = false;
  isCancelUpload = false;
  /** A fraction. */
  uploadPercent = 0;
  /** Turned back on when the processing page closes. */
  enableDataSource?: boolean;

  readonly processingMode = ref<ProcessMode>('LASER_PLANE');
  readonly isReliefProcess = ref(false);
  /** Seconds, -1 without an estimate; the second one is for the whole task list. */
  readonly totalTime = ref(-1);
  readonly totalTaskTime = ref(-1);
  /** Milliseconds: elapsed, or remaining when the page counts down. */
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

  /** All fields as they are before any job. */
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
