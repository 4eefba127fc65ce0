/*
 * Tests the stops of the UV printer's calibrations and plate scans. Runs whose start is answered
 * at once go through toItsEnd: otherwise they would count as over before their later requests, and
 * no stop would be tried at those.
 */
import { head, testUvStops, toItsEnd, until } from './test-uv';

await testUvStops('uv-calibrations', ({ turn }) => ({
  'a way aside': {
    begin: ({ initCalibration }) => initCalibration.parkPrintHead(),
    stops: { ...head, cancel: ({ initCalibration }) => initCalibration.reset() },
  },
  'a scan of the plate': {
    every: 2,
    // Only a browser shows its picture.
    begin: (ext) => ext.setBackgroundImg().catch(() => undefined),
    stops: { ...head, cancel: (ext) => ext.cancelCisScan() },
  },
  'a scan that fails': {
    prepare: async () => turn({ sensorDirty: true }),
    // A rejection is not swallowed here, so in a try without a stop it would be reported as a
    // failing work.
    begin: (ext) => ext.setBackgroundImg(),
    stops: { ...head, cancel: (ext) => ext.cancelCisScan() },
  },
  'charts of two heads': {
    begin: toItsEnd(({ printCali }) => printCali.start()),
    stops: { ...head, cancel: ({ printCali }) => printCali.cancel() },
  },
  'an alignment of the sensor': {
    every: 10,
    begin: toItsEnd(({ scanAlign }) => scanAlign.startCalibration()),
    stops: { ...head, cancel: ({ scanAlign }) => scanAlign.cancel() },
  },
  'the first calibration': {
    every: 25,
    // Each connection begins with plate 1, so the app must have noticed the change before the
    // calibration starts.
    async prepare({ deviceInfo }) {
      turn({ plate: 2 });
      await until(() => deviceInfo.pallet === 2);
    },
    begin: toItsEnd(({ initCalibration }) => initCalibration.startCalibration()),
    stops: { ...head, cancel: ({ initCalibration }) => initCalibration.reset() },
  },
}));
