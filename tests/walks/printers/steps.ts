/*
 * Lists what can happen around a printer in a random walk, and how often each step comes. Small
 * helpers turn a tap, a change of switches or an act by hand into a row, and the scene does the
 * work only when the step runs.
 */
import { linkSteps } from '../link-steps';
import type { StepRow, StepTable } from '../random-steps';
import type { PrinterScene } from './scene';
import type { TapName } from './witness';

/**
 * Weights count against each other: print with 10 is drawn five times as often as clean with 2.
 */
const tap = (name: TapName, weight: number): StepRow<PrinterScene> => ({
  weight,
  run: (scene) => scene.tap(name),
});
const turn = (switches: object, weight: number): StepRow<PrinterScene> => ({
  weight,
  run: (scene) => scene.turn(switches),
});
const byHand = (act: Parameters<PrinterScene['byHand']>[0], weight: number): StepRow<PrinterScene> => ({
  weight,
  run: (scene) => scene.byHand(act),
});

/** What can happen around any printer. */
export const printerRows = {
  // On this phone.
  print: tap('print', 10),
  start: tap('start', 8),
  pause: tap('pause', 6),
  'go on': tap('go on', 4),
  cancel: tap('cancel', 8),
  'cancel waiting': tap('cancel waiting', 4),
  'cancel upload': tap('cancel upload', 3),
  clean: tap('clean', 2),
  // At the printer.
  'open lid': turn({ lidOpen: true }, 2),
  'close lid': turn({ lidOpen: false }, 3),
  'power cut': { weight: 1, run: (scene) => scene.cutPower() },
  'print ends': { weight: 4, run: (scene) => scene.finishPrint() },
  // On another phone.
  'others print': {
    weight: 4,
    // The method can be handed over without its object, because it is an arrow function in a field
    // of at.
    run: ({ witness, at }) => witness.printElsewhere(at.createElsewhere),
  },
  'others start': byHand((at) => at.start(), 3),
  'others pause': byHand((at) => at.pause(), 2),
  'others cancel': byHand((at) => at.cancel(at.queue()[0]?.id ?? ''), 3),
  ...linkSteps,
} satisfies StepTable<PrinterScene>['rows'];
