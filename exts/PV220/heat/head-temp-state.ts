import type { DoorStatus } from '../checks/peripherals';
import type { HeadTempReading } from './head-readings';

export type HeadTempPhase = 'cooling' | 'highTempPaused' | 'none';
export type HeadTempScreen = 'cooling' | 'highTemp' | 'highTempIdle';

/** What the native screens show of the heat of the heads. Temperatures in degrees Celsius. */
export interface HeadTempState {
  snCode: string;
  deviceId: string;
  /** Grows with each state that is sent. */
  generation: number;
  /** Counts the alarms that came while there was a job. */
  alarmSeq: number;
  supported: boolean;
  phase: HeadTempPhase;
  screen: HeadTempScreen;
  source: 'alarm';
  hasRunningTask: boolean;
  continueAllowed: boolean;
  alarmCode?: number;
  heads: HeadTempReading[];
  thresholdC: number | null;
  targetTempC: number | null;
  doorStatus: DoorStatus;
}

/** States with the same signature look the same, except for temperatures and doors. */
export const signatureOf = (state: HeadTempState): string =>
  [
    state.phase,
    state.screen,
    state.hasRunningTask,
    state.continueAllowed,
    state.alarmCode ?? '-',
    state.supported,
  ].join('|');
