import type { ValueOf } from '@/common/value-set';

export const InitCaliPhase = {
  Prepare: 'prepare',
  OpticalPath: 'opticalPath',
  Hdr: 'hdr',
  BasePlateLeveling: 'basePlateLeveling',
  PrintPlaneHeight: 'printPlaneHeight',
  Done: 'done',
} as const;
export type InitCaliPhase = ValueOf<typeof InitCaliPhase>;

/** The phases in which the printer measures. */
export type MeasuringPhase = Exclude<InitCaliPhase, 'prepare' | 'done'>;

/** How far the adjustment of the lights has come. */
export interface HdrProgress {
  channel: '' | 'r' | 'g' | 'b';
  /** Counts from 1. */
  step: number;
  totalSteps: number;
  power: number;
}

/** The state from which the native screens restore their view. */
export interface InitCaliState {
  phase: InitCaliPhase;
  running: boolean;
  failed: boolean;
  failedPhase: MeasuringPhase | null;
  errorCode: string;
  hdr: HdrProgress;
}

export const initialState = (): InitCaliState => ({
  phase: InitCaliPhase.Prepare,
  running: false,
  failed: false,
  failedPhase: null,
  errorCode: '',
  hdr: { channel: '', step: 0, totalSteps: 0, power: 0 },
});
