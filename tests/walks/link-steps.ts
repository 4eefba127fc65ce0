import type { StepRow, StepTable } from './random-steps';

interface LinkedScene {
  sleep(seconds: number): unknown;
  closeApp(): unknown;
  openApp(): unknown;
  loseLink(): unknown;
  findLink(): unknown;
  leaveLan(): unknown;
  turn(switches: object): unknown;
  reportDelay: number;
}

const turn = (switches: object, weight: number): StepRow<LinkedScene> => ({
  weight,
  run: (scene) => scene.turn(switches),
});

const { WALK_MACHINE = '' } = process.env;
/** How the machine of `npm run walks -- --machine 'answersFirst, orderDelay=1300'` differs from the usual one. */
const habits = Object.fromEntries(
  WALK_MACHINE.split(',')
    .filter(Boolean)
    .map((part) => {
      const [name = '', value] = part.trim().split('=');
      return [name, value === undefined || Number(value)];
    }),
);
/** The machine gets and answers everything at once, unless it always takes its time. */
export const prompt = {
  silent: false,
  answerDelay: 0,
  answerTravel: 0,
  orderDelay: 0,
  haltDelay: 0,
  ...habits,
};

/** What happens to the phone and between it and any machine. */
export const linkSteps = {
  'sleep 20 s': { weight: 1, run: (scene) => scene.sleep(20) },
  'sleep 100 s': { weight: 1, run: (scene) => scene.sleep(100) },
  'close app': { weight: 1, run: (scene) => scene.closeApp() },
  'open app': { weight: 2, run: (scene) => scene.openApp() },
  'lose link': { weight: 2, run: (scene) => scene.loseLink() },
  'find link': { weight: 3, run: (scene) => scene.findLink() },
  'only cloud': { weight: 2, run: (scene) => scene.leaveLan() },
  'late orders': turn({ orderDelay: 1300 }, 2),
  'late halts': turn({ haltDelay: 1300 }, 2),
  // What these answers say may have changed by the time they arrive.
  'late answers': turn({ answerDelay: 300, answerTravel: 400 }, 2),
  'late reports': {
    weight: 2,
    run: (scene) => {
      scene.reportDelay = 700;
    },
  },
  'reports in time': {
    weight: 3,
    run: (scene) => {
      scene.reportDelay = 0;
    },
  },
  silent: turn({ silent: true }, 2),
  'good link': turn(prompt, 4),
} satisfies StepTable<LinkedScene>['rows'];
