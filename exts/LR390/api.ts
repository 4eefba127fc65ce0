/*
 * Builds the request entries in which the LR390 differs from the other lasers, one list for each
 * protocol. The LR390 definition appends them to the general lists once it is given a device. Both
 * lists share the readers for lens delays, lid sensors and the smoking fan, and differ mainly in
 * addresses and parameters.
 */
import { motionDelaysOf, readLidSensors } from '../laser/api/answers';
import type { LaserEntry } from '../laser/api/requests';
import type { SabloMaxDevice } from '../laser/device/sablo-max-device';

const CAMERA_PORT = 8329;
/**
 * One minute, given to the requests that take a photo or set the exposure.
 */
const CAMERA_MS = 60_000;

/**
 * The small lens is asked for these three delays, the big lens for the same three and five more,
 * eight in all.
 */
const SMALL_LENS_DELAYS = ['openLaserDelay', 'closeLocationDelay', 'closeLaserDelay'];
const BIG_LENS_DELAYS = [
  ...SMALL_LENS_DELAYS,
  'cornerDelay',
  'jumpLocationDelay',
  'jumpDistanceDelay',
  'dotLocationFinish',
  'laserOffJumpSpeed',
];

/** Asks for the motion delays behind both lenses. */
const lensDelays = (url: string, bigLensLaser: 'uv' | 'blue'): LaserEntry => ({
  name: 'getMotionDelayTimeData',
  type: 'post',
  url,
  data: {
    action: 'infoGet',
    data: [
      { type: 'uv', lensType: 'small', params: SMALL_LENS_DELAYS },
      { type: bigLensLaser, lensType: 'big', params: BIG_LENS_DELAYS },
    ],
  },
  // One answer covers both lenses, so it is split by `lensType`.
  transformResult: (answers: unknown) => ({
    small: motionDelaysOf(answers, 'lensType', 'small'),
    big: motionDelaysOf(answers, 'lensType', 'big'),
  }),
});

/**
 * Only the exact state "install" counts as a fan in place. An undefined answer or one without a
 * state gives false, and on false the processor raises the fan hint before an upload.
 */
const readSmokingFan = ({ state }: { state?: string } = {}) => ({ smokingFanStatus: state === 'install' });

/** What this machine answers otherwise than the other lasers. */
export const lr390Network = (ext: SabloMaxDevice): LaserEntry[] => [
  {
    name: 'captureGlobalImage',
    url: '/snap',
    port: CAMERA_PORT,
    timeout: CAMERA_MS,
    responseType: 'blob',
  },
  { name: 'exposure', url: '/camera', port: CAMERA_PORT, timeout: CAMERA_MS },
  lensDelays('/peripheral/motion_control', 'uv'),
  { name: 'gapStatus', url: '/peripheral/gap', transformResult: readLidSensors(ext) },
  { name: 'smokingFanStatus', url: '/peripheral/smoking_fan', transformResult: readSmokingFan },
  {
    name: 'setSharpness',
    type: 'post',
    url: '/camera/all_param',
    port: CAMERA_PORT,
    params: { action: 'set', stream: '0' },
  },
];

/**
 * Here the big lens is asked for with the type "blue", in the older list with "uv".
 */
export const lr390NetworkNew = (ext: SabloMaxDevice): LaserEntry[] => [
  lensDelays('/motion_control/paramter', 'blue'),
  {
    name: 'gapStatus',
    url: '/peripheral/param',
    params: { type: 'gap' },
    transformResult: readLidSensors(ext),
  },
  { name: 'exposure', type: 'post', url: '/camera', timeout: CAMERA_MS },
  {
    name: 'smokingFanStatus',
    url: '/peripheral/param',
    params: { type: 'smoking_fan' },
    transformResult: readSmokingFan,
  },
  { name: 'setSharpness', type: 'put', url: '/camera/params', params: { action: 'set', stream: '0' } },
];
