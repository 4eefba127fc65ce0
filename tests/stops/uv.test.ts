/*
 * Tests the stops of the UV printer's upkeep and movements: cleaning, homing, steps, heating,
 * cooling, nozzle inspection and the ink guide. Each work names the stops that suit it, and
 * testUvStops tries them on one simulated printer. Works with a `prepare` first bring the printer
 * into a certain state, which happens after connecting and before requests are counted.
 */
import { UvSku } from '@/exts/PV220/model/hardware';
import { assertDone, head, leave, testUvStops, toItsEnd, type UvStops, until } from './test-uv';

const guide: UvStops = { ...head, cancel: ({ inkGuide }) => inkGuide.invalidate() };

await testUvStops('uv', ({ turn }) => ({
  'a cleaning': { begin: (ext) => ext.cleanPrintHead({ action: 'standard', head: 0 }), stops: head },
  'a cleaning of a sleeping printer': {
    async prepare({ deviceInfo }) {
      turn({ asleep: true });
      // The cleaning must start from an app that already knows that the printer sleeps, not from
      // the idle state in which it connected.
      await until(() => deviceInfo.currentDeviceMode === 'Sleep');
    },
    begin: (ext) => ext.cleanPrintHead({ action: 'standard', head: 0 }),
    stops: head,
  },
  'a waking of heads': { begin: (ext) => ext.wakePrintHead({ head: 0 }), stops: head },
  'a way home': { begin: (ext) => ext.deviceCtrlHomeAll(), stops: head },
  'a way home of one axis': {
    // Moves the axis away first, so that homing has a way to go.
    prepare: (ext) => ext.deviceCtrlStepMove({ axis: 'z', dir: 1, distance: 50 }),
    begin: (ext) => ext.deviceCtrlHomeAxis({ axis: 'z' }),
    stops: head,
  },
  'a way along an axis': { begin: (ext) => ext.deviceCtrlStartMove({ axis: 'y', dir: 1 }), stops: head },
  'a step': { begin: (ext) => ext.deviceCtrlStepMove({ axis: 'z', dir: 1, distance: 5 }), stops: head },
  'a warming of heads': {
    // Nothing moves here, so there is no stop for the head. Whether the heads still warm is told
    // by the last heating or cooling order the printer got, not by its phase.
    begin: (ext) => ext.startHeating(0),
    stops: { cancel: (ext) => ext.stopHeating(), leave },
  },
  'a cooling of heads': {
    prepare: async () => turn({ lidOpen: true }),
    // The stop may be answered with a refusal instead of an error. assertDone turns that into a
    // failure, which tryStop can report.
    begin: (ext) => ext.startHeadCooling(),
    stops: { cancel: (ext) => assertDone(ext.stopHeadCooling()) },
  },
  'an inspection of nozzles': {
    begin: (ext) => ext.nozzleInspection({ head: 0, plate: 'big' }),
    stops: { ...head, cancel: (ext) => ext.cancelNozzleInspection() },
  },
  'a cycle of white ink': {
    begin: toItsEnd(({ inkGuide }) => inkGuide.startWhiteInkCycle(false)),
    stops: guide,
  },
  'the same in a garment printer': {
    prepare: async () => turn({ sku: UvSku.DOUBLE_UV_DTG }),
    begin: toItsEnd(({ inkGuide }) => inkGuide.startWhiteInkCycle(false)),
    stops: guide,
  },
  'the first pattern': {
    begin: toItsEnd(({ inkGuide }) => inkGuide.startNeedleBreak()),
    stops: guide,
    // Without this, the heads would dry up.
    tidying: ['inkStackHeadCover'],
  },
  'a way aside': { begin: ({ inkGuide }) => inkGuide.parkPrintHead(), stops: guide },
}));
