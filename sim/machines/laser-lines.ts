/*
 * Lists the simulated lasers as plain data. Each entry pairs a name and a serial number with the
 * extension class that drives the machine, and two optional flags tell how its jobs are started
 * and resumed. Nothing is computed here, and an omitted flag is undefined, so it reads as no.
 */
import { Cm420Ext } from '@/exts/CM420/device/cm420-ext';
import { FennowMaxExt } from '@/exts/FennowMax/device/fennow-max-ext';
import { Lr310Ext } from '@/exts/LR310/device/lr310-ext';
import { LR330Ext } from '@/exts/LR330/lr330-ext';
import { Ext as SabloMini } from '@/exts/LR350';
import { LR360Ext } from '@/exts/LR360/lr360-ext';
import { LR380Ext } from '@/exts/LR380/lr380-ext';
import { Lr390Ext } from '@/exts/LR390/lr390-ext';
import { Lr390Class4Ext } from '@/exts/LR390-CLASS-4/lr390-class-4-ext';
import { SabloMaxExt } from '@/exts/laser/device/sablo-max-ext';

/** A simulated laser and the extension that the app has for it. */
export interface LaserLine {
  name: string;
  sn: string;
  /**
   * Being unknown, it takes classes of unlike types; whoever wants to construct one has to cast it
   * first.
   */
  Ext: unknown;
  /** A paused job can be resumed without the machine's button. */
  goesOn?: boolean;
  /** Only the machine's button starts a job. */
  startsByButton?: boolean;
}

/**
 * Two classes stand in two entries each, SabloMaxExt and Lr390Ext, so only the name or the serial
 * number identifies an entry.
 */
export const laserLines: readonly LaserLine[] = [
  { name: 'Sablo', sn: 'LR310SIM0008', Ext: Lr310Ext, goesOn: true },
  { name: 'Sablo Mini', sn: 'LR350SIM0009', Ext: SabloMini, goesOn: true },
  { name: 'Sablo Max', sn: 'LR320SIM0001', Ext: SabloMaxExt },
  { name: 'Sablo Max, old firmware', sn: 'LR320SIM0002', Ext: SabloMaxExt },
  { name: 'LR330', sn: 'LR330SIM0003', Ext: LR330Ext },
  { name: 'LR360', sn: 'LR360SIM0004', Ext: LR360Ext },
  { name: 'LR380', sn: 'LR380SIM0005', Ext: LR380Ext },
  { name: 'LR390', sn: 'LR390SIM0090', Ext: Lr390Ext },
  { name: 'LR390, old firmware', sn: 'LR390SIM0091', Ext: Lr390Ext },
  { name: 'LR390-CLASS-4', sn: 'LR390SIM0094', Ext: Lr390Class4Ext },
  { name: 'Gavro', sn: 'CM420SIM0042', Ext: Cm420Ext, goesOn: true },
  { name: 'Fennow Max', sn: 'HN690SIM0020', Ext: FennowMaxExt, startsByButton: true },
];
