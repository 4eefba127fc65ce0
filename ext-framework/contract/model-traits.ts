/** Where a model differs from most machines. Its definition names what holds; everything else is absent. */
export interface ModelTraits {
  // Jobs.
  /** The task keeps how long its job takes: Fennow Max. */
  keepsTaskTimes?: boolean;
  /** The user has to enter the focal length ahead of a laser job: Fennow Max. */
  needsFocalLength?: boolean;
  /** The frame's dialog stays when the frame ends: Fennow Max. */
  keepsFrameDialog?: boolean;
  /** Has an ultraviolet laser beside the red and the blue one: LR390. */
  hasUvLaser?: boolean;
  /** The page of a job stays as it is while the connection is lost: PV210. */
  ignoresLostConnection?: boolean;
  /** Pings that fail never count: LR350. */
  ignoresPings?: boolean;

  // Firmware.
  /** An update that native screens begin is run by the extension, which checks the machine and reports its progress. */
  runsOwnUpdate?: boolean;
}
