/*
 * Holds the steps that a walk can take, as a table from step name to weight and action. A walk
 * looks a row up by its name and runs it on the scene, which carries all state, so the rows keep
 * none of their own. Steps from linkSteps join the same table.
 */
import { linkSteps } from './link-steps';
import type { StepRow, StepTable } from './random-steps';
import type { Scene } from './scene';

const tap = (name: Parameters<Scene['tap']>[0], weight: number): StepRow<Scene> => ({
  weight,
  // The promise has to be returned: walk() waits for it, 20 s at most unless the step sets its own
  // time, and notes a rejection as a fault. After that the next step may begin while this tap is
  // still running.
  run: (scene) => scene.tap(name),
});
const turn = (switches: Parameters<Scene['turn']>[0], weight: number): StepRow<Scene> => ({
  weight,
  run: (scene) => scene.turn(switches),
});
const byOthers = (act: (others: Scene['bystanders']) => unknown, weight: number): StepRow<Scene> => ({
  weight,
  run(scene) {
    // The rest has to end first, so that the next step is reported before the others act. If they
    // come 3 s into a rest of 10 s, the machine goes on at once, and the remaining 7 s then do
    // nothing.
    scene.rests.end();
    return act(scene.bystanders);
  },
});

const rows = {
  // On this phone.
  upload: tap('upload', 8),
  'upload and start': tap('upload and start', 4),
  'upload by page': tap('upload by page', 4),
  'upload again': tap('upload again', 4),
  start: tap('start', 6),
  pause: tap('pause', 5),
  cancel: tap('cancel', 8),
  'cancel upload': tap('cancel upload', 4),
  frame: tap('frame', 4),
  'end frame': tap('end frame', 4),
  move: tap('move', 3),
  measure: tap('measure', 3),
  home: tap('home', 2),
  'stop head': tap('stop head', 3),
  photo: tap('photo', 3),
  marks: tap('marks', 3),
  'end marks': tap('end marks', 2),
  'turn to another machine': { weight: 2, run: (scene) => scene.leaveMachine() },
  'job for the twin': { weight: 3, run: (scene) => scene.giveTwinJob() },
  'sign out': { weight: 1, run: (scene) => scene.signOut() },
  // At the machine.
  button: { weight: 8, run: (scene) => scene.byHand(() => scene.machine.pressButton()) },
  'open lid': turn({ lidOpen: true }, 2),
  'close lid': turn({ lidOpen: false }, 2),
  'take key': turn({ keyInserted: false }, 1),
  'put key in': turn({ keyInserted: true }, 2),
  'emergency stop': turn({ emergencyStop: true }, 1),
  'release it': turn({ emergencyStop: false }, 2),
  flame: byOthers((others) => others.setFire(), 1),
  'power off': turn({ power: false }, 1),
  'power on': turn({ power: true }, 2),
  'rests 2 s': { weight: 2, run: (scene) => scene.rests.begin(2000) },
  'rests 10 s': { weight: 2, run: (scene) => scene.rests.begin(10_000) },
  'job ends': byOthers((others) => others.finishJob(), 3),
  // On another phone.
  'others upload': byOthers((others) => others.giveJob(), 3),
  'others start': byOthers((others) => others.startJob(), 3),
  'others update': byOthers((others) => others.giveFirmware(), 1),
  'others stop': { weight: 3, run: (scene) => scene.byHand(() => scene.machine.job.stop()) },
  'lose link at news': {
    weight: 3,
    // This only sets a flag and returns nothing, so the walk goes straight on unless the step sets
    // its own time.
    run: (scene) => {
      scene.losesNews = true;
    },
  },
  ...linkSteps,
} satisfies StepTable<Scene>['rows'];

/**
 * The openings spell row names separated by commas, so whoever renames a key in rows has to change
 * them too.
 */
export const laserSteps: StepTable<Scene> = {
  rows,
  openings: [
    ...['upload, button', 'upload, start', 'upload and start', 'upload', 'frame'],
    ...['upload by page, start, job ends', 'upload by page, button, cancel, upload again'],
    'photo, upload, start',
  ],
};
