/** The differences of a model from most machines. Its definition only names those that apply. */
export interface ModelTraits {
  // Jobs.
  /** The duration of a job is stored with its task: Fennow Max. */
  keepsTaskTimes?: boolean;
  /** The user has to enter the focal length before a laser job: Fennow Max. */
  needsFocalLength?: boolean;
  /** The dialog of the frame stays open when the frame ends: Fennow Max. */
  keepsFrameDialog?: boolean;
  /** Has an ultraviolet laser beside the red and the blue one: LR390. */
  hasUvLaser?: boolean;
  /** The page of a job stays as it is while the connection is lost: PV210. */
  ignoresLostConnection?: boolean;
  /** Failed pings are ignored: LR350. */
  ignoresPings?: boolean;

  // Firmware.
  /** Updates that native screens start are run by the extension, which checks the machine and reports the progress. */
  runsOwnUpdate?: boolean;
}
