const twelveZeros = () => new Array<number>(12).fill(0);

/** The calibration for a printer that has none. The code that writes it sets the time and the heads. */
export const defaultPrinterCali = () => ({
  name: 'PV220',
  version: 1,
  updateTime: '2026-06-20 10:00:00.000',
  sku: 2,
  RzOffset: { Head1: 0, Head2: 0 },
  colorXLeft: twelveZeros(),
  colorXRight: twelveZeros(),
  dirX: { 48000: { Head1: 0, Head2: 0 } },
  fixOffset: { headY: 66.2 },
  headOffset: { X: 0, Y: 0 },
  expandXYOffset: { rollMaterial: { X: 0, Y: 0 }, rotateAttachment: { X: 0, Y: 0 } },
  inkInputOrder: {
    DTG: ['W1', 'W2', 'K', 'Y', 'M', 'C'],
    UV1: ['W', 'V', 'K', 'Y', 'M', 'C'],
    UV2: ['HW1', 'HW2', 'SW1', 'SW2', 'V1', 'V2'],
  },
  stepper: { largeBoard: 1, rollMaterial: 1, smallBoard: 1 },
});

const VALUE_KEY = 'printerCaliValue';

const defaultValue = () => ({
  deviceVersion: 'es2',
  sku: 3,
  RzOffset: { Head1: 0, Head2: 0 },
  stepper: { largeBoard: 177.8, smallBoard: 101.6, rollMaterial: 101.6 },
  colorXLeft: twelveZeros(),
  dirX: { 48000: { Head1: 0, Head2: 0 } },
  headOffset: { X: 0, Y: 0 },
  time: '',
  name: 'PV220',
  version: 1,
});

/** Developers can store another one, which is used instead. */
export function loadPrinterCaliValue(): object {
  try {
    const stored = localStorage.getItem(VALUE_KEY);
    if (stored) return JSON.parse(stored);
  } catch (error) {
    console.error('Error loading printer calibration value', error);
  }
  return defaultValue();
}
