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

/** What the printer does. */
export type MeasuringPhase = Exclude<InitCaliPhase, 'prepare' | 'done'>;

/** How far the lights are adjusted. */
export interface HdrProgress {
  channel: '' | 'r' | 'g' | 'b';
  /** From 1 on. */
  step: number;
  totalSteps: number;
  power: number;
}

/** What the native screens rebuild themselves from. */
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
