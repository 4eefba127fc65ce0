import { unheardPauseAlarm } from '../alarms';
import { headOf, isInkjetHead } from '../heads';
import type { Cm420Ext } from './cm420-ext';

const HELD = 'PAUSE_PROCESS';

/** While somebody listens, a job is told to run ahead of its pause, and a frame to wait. */
export const mayPause = ({ delivery }: Cm420Ext, stage?: string) =>
  stage === 'START_PROCESS' || (stage === 'BEFORE_START' && delivery.frames.isAtWork);

/**
 * The machine tells of a flame only once: to an app that was away, the job that it has held would look like any other paused
 * one, and be gone on with.
 */
export function watchUnheardPause(ext: Cm420Ext): void {
  /** Apart from lost links. */
  let last = '';
  let wasAway = false;
  ext.processManager.onStepChange((stage) => {
    if (stage === 'DISCONNECT') {
      wasAway = true;
      return;
    }
    const isUnheard = last !== HELD && (wasAway || !mayPause(ext, last));
    if (stage !== HELD) ext.deviceErrorManager.drop(({ code }) => code === unheardPauseAlarm.code);
    else if (isUnheard) tellUnheardPause(ext);
    last = stage;
    wasAway = false;
  });
}

export function tellUnheardPause(ext: Cm420Ext): void {
  ext.runQuietly('unheardPause', async () => {
    // A new start of the app does not know it yet.
    await ext.head.recall();
    const isLaser = !isInkjetHead(headOf(ext).type);
    if (isLaser && ext.processManager.state.stage === HELD) ext.onReceiveError({ ...unheardPauseAlarm });
  });
}
