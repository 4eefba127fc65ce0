/** The differences between the raster image processors of the printers. */
export interface RipDialect {
  /** The version of the parameter file. */
  readonly version: string;
  /** The kit's call that works out time and ink of a job. */
  readonly describeWork: 'generatePrnSync' | 'generatePrnSyncPV230';
  /** It takes a volume for each colour and tone of ink. */
  readonly hasInkVolumes: boolean;
  /** The calibration is given by its full path. Otherwise it lies beside the parameters. */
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
