// The calibration of the strip sensor for a printer that has none. Lengths in mm.

/** The version of the scans' layout in the common document. Scans of another version are not understood. */
export const COM_CALIB_VERSION = '1.0.0';

const unmoved = [1, 0, 0, 0, 1, 0, 0, 0, 1];
const plane = { axis: 'x', length: 480, speed: 2400, dpi: 300 };

/** The code that writes it sets the time. */
export const defaultCisCalibration = () => ({
  updateTime: '',
  getImgList: [
    {
      scanPara: { mode: 'largeBoard', ...plane },
      movePos: { firstScanPosition: { y: 100 }, secondScanPosition: { y: 310 } },
    },
    { scanPara: { mode: 'smallBoard', ...plane }, movePos: { scanPosition: { y: 60 } } },
    {
      scanPara: { mode: 'printHeadY', ...plane },
      movePos: { scanPosition: { y: 120 }, yMoveSpeed: 6000 },
    },
  ],
  roi: [
    { mode: 'largeBoard', perspectiveMatrix: unmoved },
    { mode: 'smallBoard', perspectiveMatrix: unmoved },
  ],
  publicPerspectiveMatrix: unmoved,
});
