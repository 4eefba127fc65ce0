import type { ExtConfig } from './ext-config';

/** Guides to tasks that only some models know; the host draws them. */
export type GuideName =
  | 'ready'
  | 'smartPaperPlaceGuide'
  | 'smartPaperConfirmGuide'
  | 'focusTipsImage'
  | 'calibrationStepResult'
  | 'processHint';

/** What the app knows of a machine model before its extension is loaded: data only. */
export interface MachineModel extends Omit<ExtConfig, 'indexPath'> {
  /** Names besides `alias` under which firmware, cloud and Bluetooth know the model. */
  otherNames?: readonly string[];
  /** The model's code in the cloud and on the native screens, if it isn't the id of the extension. */
  hostCode?: string;
  picture?: {
    machine: 'laser' | 'printer' | 'press' | 'craft';
    tint: string;
    guides: readonly GuideName[];
  };
  firmware?: {
    /** The first two fields of its firmware versions. Machines with the old protocol are told apart by them. */
    family?: string;
    /** The third field of the firmware version from which on the machine speaks the new LAN protocol. */
    newProtocolFrom?: number;
    /** The extension doesn't know the old protocol. With older firmware the machine is only reached through the cloud. */
    hasNewProtocolOnly?: boolean;
    /** The lowest version that works over the cloud. */
    cloudFrom?: string;
  };
  link?: {
    isCloudOnly?: boolean;
    /** Where reports come without a `level`. Most models mark their reports by one. */
    plainReports?: 'everywhere' | 'lan';
    /** Sends records besides its reports, and these through the cloud even while the LAN is connected. */
    sendsRecords?: boolean;
    /** In the cloud's list its entry has the climate, but no info. */
    isListedByClimate?: boolean;
  };
  /** How a new machine is set up over Bluetooth. */
  setUp?: {
    /** The host's identifier of the model. */
    type: string;
    /** Its position in the picker, from 1. */
    place: number;
    name: string;
    /** Part of the name under which the machine is found. */
    bluetoothName: string;
    tip: string;
    /** It may be slow to answer, but never speaks the older dialect. */
    isCurrentDialectOnly?: boolean;
  };
  /** Its machines are managed in the user's device list. */
  isManaged?: boolean;
  /** For models without a process manager: the stages in which the machine has a job. */
  jobStages?: readonly string[];
}
