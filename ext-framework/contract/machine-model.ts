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
  /** Other names than `alias` under which firmware, cloud and Bluetooth know the model. */
  otherNames?: readonly string[];
  /** The model's code in the cloud and on the native screens, where it isn't the extension's id. */
  hostCode?: string;
  picture?: {
    machine: 'laser' | 'printer' | 'press' | 'craft';
    tint: string;
    guides: readonly GuideName[];
  };
  firmware?: {
    /** The first two fields of its versions, by which machines of the old protocol are told apart. */
    family?: string;
    /** From which third version field on it speaks the new LAN protocol. */
    newProtocolFrom?: number;
    /** Its extension doesn't know the old one: with older firmware only the cloud reaches it. */
    hasNewProtocolOnly?: boolean;
    /** The lowest version that works over the cloud. */
    cloudFrom?: string;
  };
  link?: {
    isCloudOnly?: boolean;
    /** Reports that bear no `level`: most models mark theirs by one. */
    plainReports?: 'everywhere' | 'lan';
    /** Sends records beside its reports, over the cloud even while the LAN is up. */
    sendsRecords?: boolean;
    /** The cloud lists it with its climate, and without info of its own. */
    isListedByClimate?: boolean;
  };
  /** How a new machine is set up over Bluetooth. */
  setUp?: {
    /** The host's identifier of the model. */
    type: string;
    /** Where it stands in the picker, from 1. */
    place: number;
    name: string;
    /** Part of the name under which the machine is found. */
    bluetoothName: string;
    tip: string;
    /** It may be slow to answer, but never speaks the older dialect. */
    isCurrentDialectOnly?: boolean;
  };
  /** The user's device list manages its machines. */
  isManaged?: boolean;
  /** Without a process manager: the stages in which its machine has a job. */
  jobStages?: readonly string[];
}
