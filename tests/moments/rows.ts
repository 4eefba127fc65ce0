import type { JobPhase } from '@/sim/machines/job';
import type { MachineSwitches } from '@/sim/machines/machine';

/** Where the link is when the user cancels; the link was good until then. Times are those of the page, see `SPEED`. */
export const links = {
  up: {},
  slow: { answerDelay: 400 },
  late: { orderDelay: 500 },
  'very late': { orderDelay: 1300 },
  refusing: { refuses: true },
  silent: { silent: true },
  down: { lan: false, cloud: false },
  'only in the cloud': { lan: false },
  'changing roads': { lan: false },
  'silent at first': { silent: true },
  'refusing at first': { refuses: true },
  restarting: {},
} as const satisfies Record<string, Partial<MachineSwitches>>;
export type Link = keyof typeof links;

/** How the link changes during the cancel, each time after so many milliseconds of the machine's clock. */
export const changes: Partial<Record<Link, readonly [after: number, Partial<MachineSwitches>][]>> = {
  'changing roads': [
    [250, { lan: true, cloud: false }],
    [400, { lan: false, cloud: true }],
    [400, { lan: true }],
  ],
  'silent at first': [[250, { silent: false }]],
  'refusing at first': [[100, { refuses: false }]],
  restarting: [
    [20, { power: false }],
    [600, { power: true }],
  ],
};

/** The page's clock against the machines'. */
export const SPEED = 10;

export const moments = [
  'checking',
  'packing',
  'transfer begins',
  'half transferred',
  'all transferred',
  'ordered',
  'waiting',
  'starting',
  'running',
  'paused',
  'resuming',
  'finishing',
  'frame ordered',
  'framing',
] as const;
export type Moment = (typeof moments)[number];

/** Who orders and cancels: the process page, or the native screens by one of their two families of calls. */
export const origins = ['page', 'pm', 'common'] as const;
export type Origin = (typeof origins)[number];

/** What the user taps; "others" is a second phone, which stops the machine or gives it a job of its own. */
export type Tap = 'cancel' | 'cancel upload' | 'stop frame' | 'others stop' | 'others work';

export interface Row {
  moment: Moment;
  link: Link;
  origin: Origin;
  tap: Tap;
}

const uploading: readonly Moment[] = moments.slice(0, 7);
const isFrame = (moment: Moment) => moment === 'framing' || moment === 'frame ordered';

function tapsAt(moment: Moment, link: Link): Tap[] {
  if (isFrame(moment)) return ['cancel', 'stop frame'];
  const own: Tap[] = uploading.includes(moment) ? ['cancel', 'cancel upload'] : ['cancel'];
  if (link !== 'up') return own;
  if (moment === 'running' || moment === 'paused') return [...own, 'others stop'];
  return moment === 'waiting' || moment === 'packing' ? [...own, 'others work'] : own;
}

/** The whole table, for one machine. */
export const allRows: Row[] = moments.flatMap((moment) =>
  (Object.keys(links) as Link[]).flatMap((link) =>
    origins.flatMap((origin) => tapsAt(moment, link).map((tap) => ({ moment, link, origin, tap }))),
  ),
);

export const nameOf = ({ moment, link, origin, tap }: Row) => `${moment}, link ${link}, ${origin}: ${tap}`;

/** The stages that the app may show for each phase of the machine. */
export const stagesOf: Record<JobPhase, readonly string[]> = {
  idle: ['IDLE', 'CANCEL_PROCESS', 'FINISH_PROCESS'],
  done: ['IDLE', 'CANCEL_PROCESS', 'FINISH_PROCESS'],
  ready: ['BEFORE_START', 'FRAME_READY', 'WAIT_START', 'TRANSFERRING'],
  heating: ['HEAT_STARTED'],
  running: ['START_PROCESS', 'FRAME_WORKING'],
  paused: ['PAUSE_PROCESS'],
};
