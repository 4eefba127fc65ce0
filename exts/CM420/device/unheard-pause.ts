import { unheardPauseAlarm } from '../alarms';
import { headOf, isInkjetHead } from '../heads';
import type { Cm420Ext } from './cm420-ext';

const HELD = 'PAUSE_PROCESS';

/** The stages in which this app would have noticed the machine's pause: a running job or a waiting frame. */
export const mayPause = ({ delivery }: Cm420Ext, stage?: string) =>
  stage === 'START_PROCESS' || (stage === 'BEFORE_START' && delivery.frames.isAtWork);

/**
 * Warns of a pause whose reason this app may have missed. The machine reports a flame only once, so the job would look like
 * any other paused one, and the user might simply continue it.
 */
export function watchUnheardPause(ext: Cm420Ext): void {
  /** The last stage apart from lost connections. */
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
    // After a new start of the app the head isn't known yet.
    await ext.head.recall();
    const isLaser = !isInkjetHead(headOf(ext).type);
    if (isLaser && ext.processManager.state.stage === HELD) ext.onReceiveError({ ...unheardPauseAlarm });
  });
}
