import { ExtReactiveStore } from '@/ext-framework/core/state/ext-reactive-store';
import type { ProcessLists } from '../job/process-tasks';

/** What pages show, besides the machine's own information. */
export interface FennowUiState {
  /** Codes of the heads in the two slots; 0 for an empty one. */
  driving: number;
  drived: number;
  /** The head is locked in its place. An empty slot counts as locked. */
  drivingLock: boolean;
  drawerStatus: boolean;
  heightenStatus: boolean;
  heightenDoorStatus: boolean;
  calibModalVisible?: boolean;
  calibType?: string;
  laserPower?: number;
  walkBorder: {
    /** A frame is running, and its sheet is open. */
    visible: boolean;
    enable: boolean;
    data: { power: number; speed: number };
    tipModalVisible?: boolean;
  };
  processing: ProcessLists & { visible: boolean; stepId: string; processTaskId: number };
}

export const DEFAULT_FRAME = { power: 0, speed: 100 } as const;

export const emptyProcessLists = (): ProcessLists => ({ processList: [], taskList: [], processListData: {} });

export const fennowMaxDefaultReactiveData = () => ({
  driving: 0,
  drived: 0,
  drivingLock: false,
  drawerStatus: false,
  heightenStatus: false,
  heightenDoorStatus: false,
  walkBorder: { visible: false, enable: true, data: { ...DEFAULT_FRAME } },
  processing: { stepId: 'preview', processTaskId: 0, ...emptyProcessLists() },
});

export class FennowMaxReactiveStore extends ExtReactiveStore {
  get state(): FennowUiState {
    return this.data as unknown as FennowUiState;
  }
}
