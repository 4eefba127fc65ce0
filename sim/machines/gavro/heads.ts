export interface GavroHead {
  type: string;
  sn: string;
  /** The name by which a job refers to the head. */
  workhead: string;
  manufacture?: string;
  /** How far it can go, in mm. */
  reach: readonly [x: number, y: number];
}

/** What can be put into the holder, by the number of the switch. */
export const gavroHeads: (GavroHead | undefined)[] = [
  undefined,
  { type: 'LASER_BLUE_10W', sn: 'BLUE10SIM', workhead: 'BLUE_10W', reach: [426, 320] },
  { type: 'LASER_BLUE_20W', sn: 'BLUE20SIM', workhead: 'BLUE_20W', reach: [426, 320] },
  { type: 'LASER_BLUE_40W', sn: 'BLUE40SIM', workhead: 'BLUE_40W', manufacture: 'VAV', reach: [426, 312] },
  { type: 'LASER_RED_3W', sn: 'RED3SIM', workhead: 'RED_3W', reach: [426, 310] },
  { type: 'PRINTER', sn: 'INKSIM', workhead: 'INKJET', reach: [406, 308] },
];
