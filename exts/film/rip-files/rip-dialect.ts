/** In what the raster image processors of the printers differ. */
export interface RipDialect {
  /** Of the parameter file. */
  readonly version: string;
  /** The kit's call that works out what a job takes. */
  readonly describeWork: 'generatePrnSync' | 'generatePrnSyncPV230';
  /** It takes a volume for each colour and tone of ink. */
  readonly hasInkVolumes: boolean;
  /** It finds the calibration by a full path; else beside the parameters. */
  readonly wantsFullPath: boolean;
}

export const pv210Rip: RipDialect = {
  version: '1.0.0',
  describeWork: 'generatePrnSync',
  hasInkVolumes: false,
  wantsFullPath: true,
};

export const pv230Rip: RipDialect = {
  version: '1.1.0',
  describeWork: 'generatePrnSyncPV230',
  hasInkVolumes: true,
  wantsFullPath: false,
};
