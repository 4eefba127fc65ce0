const NOZZLE_ROWS = 8;

/** For a printer that has never sent its own calibration. */
export const defaultFilmPrinterCali = {
  colorXLeft: Array<number>(NOZZLE_ROWS).fill(0),
  colorXRight: Array<number>(NOZZLE_ROWS).fill(0.9172222018241882),
  dirY: { P4: 0 },
  name: 'calibrationV2',
  performer: 'dunmarrow',
  phyLeft: [0, 0],
  phyRight: [0, 0],
  stepper: { P4: 1 },
  time: '2024-12-28 20:58:12',
  userConfig: { highSpeedMode: true },
  version: 2,
};
