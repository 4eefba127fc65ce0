/*
 * Turns tables of scenes into tables of image addresses under the same keys. A scene names only
 * what differs from a plain printer, so the empty `cover` is just the machine. Everything is drawn
 * once, when the module loads, and both models then share the same objects, so a change to one set
 * would show in the other. `satisfies` checks each row against `FilmScene` but keeps the literal
 * keys, from which the types of the results follow.
 */
import { drawFilmPrinter, type FilmScene, type PictureTheme } from './draw-film-printer';

const commonScenes = {
  cover: {},
  roaster: { machine: 'roaster' },
  powderLowImg: { machine: 'roaster', part: 'powder', sign: 'low' },
} satisfies Record<string, FilmScene>;

/** By what alarms and dialogs call them. */
const scenes = {
  success: { sign: 'done' },
  calibrationProcessingImg: { isMoving: true },
  calibrationCameraError: { part: 'camera', sign: 'error' },
  calibrationPrepareTips: { part: 'film' },
  calibrationStartTips: { part: 'lines' },
  calibrationWorkHeadError: { part: 'head', sign: 'error' },
  calibrationManual: { part: 'lines', sign: 'error' },
  knifeResetImg: { part: 'knife' },
  knifeResetFinishImg: { part: 'knife', sign: 'done' },
  boardsErrorImg: { part: 'board', sign: 'error' },
  cameraNotFoundImg: { part: 'camera', sign: 'missing' },
  carPowerFindExceptionImg: { part: 'power', sign: 'error' },
  cleanTankLowImg: { part: 'tank', sign: 'low' },
  controllerTemHighImg: { part: 'chip', sign: 'high' },
  envTmpHighImg: { part: 'thermometer', sign: 'high' },
  envTmpLowImg: { part: 'thermometer', sign: 'low' },
  filmJamErrorImg: { machine: 'roaster', part: 'crumpled', sign: 'error' },
  filmKnifeExceptionImg: { part: 'knife', sign: 'error' },
  filmLowImg: { part: 'film', sign: 'low' },
  headCollisionCloseImg: { part: 'head', sign: 'missing' },
  heaterAbnormalImg: { machine: 'roaster', part: 'heat', sign: 'error' },
  heaterConvergeFailedImg: { machine: 'roaster', part: 'film', sign: 'error' },
  heaterFilmFullImg: { machine: 'roaster', part: 'film', sign: 'high' },
  humityHighImg: { part: 'drop', sign: 'high' },
  humityLowImg: { part: 'drop', sign: 'low' },
  inkBottleLowImg: { part: 'bottle', sign: 'low' },
  inkStackOpenImg: { part: 'stack', sign: 'error' },
  knifeCompensateErrorImg: { part: 'knife', sign: 'missing' },
  lidOpenImg: { part: 'lid', sign: 'error' },
  powderLowImg: commonScenes.powderLowImg,
  sewageTankHighImg: { part: 'tank', sign: 'high' },
  smokeFanErrorImg: { part: 'fan', sign: 'error' },
  tmpHighImg: { part: 'thermometer', sign: 'high' },
  tmpLowImg: { part: 'thermometer', sign: 'low' },
  workHeadHomeExceptionImg: { part: 'heads', sign: 'error' },
  workHeadMoveExceptionImg: { part: 'lines', sign: 'missing' },
  workHeadNotFoundImg: { part: 'heads', sign: 'missing' },
} satisfies Record<string, FilmScene>;

/**
 * Follows the keys of `scenes`, so a new row there appears in the light and the dark set alike.
 */
export type FilmPictures = Record<keyof typeof scenes, string>;

/** These look the same in both themes. */
const themeless: readonly string[] = [
  'calibrationCameraError',
  'calibrationPrepareTips',
  'calibrationManual',
  'knifeResetImg',
  'knifeResetFinishImg',
  'powderLowImg',
];

/**
 * A key listed in `themeless` is drawn in light colours whatever theme is asked for:
 * `knifeResetImg` is the same string in the light and the dark set.
 */
function draw<K extends string>(rows: Record<K, FilmScene>, tint: string, theme: PictureTheme) {
  const drawn = (Object.entries(rows) as [K, FilmScene][]).map(([key, scene]) => [
    key,
    drawFilmPrinter(scene, tint, themeless.includes(key) ? 'light' : theme),
  ]);
  // `Object.fromEntries` forgets which keys it was given, so the cast restores them.
  return Object.fromEntries(drawn) as Record<K, string>;
}

/** The colour of the printers' hoods. */
const TINT = '#2b8fc4';

/**
 * Drawn in light colours only, for places that don't choose by theme, such as a model's card.
 */
export const pv210CommonRes = draw(commonScenes, TINT, 'light');
export const pv210LightRes: FilmPictures = draw(scenes, TINT, 'light');
export const pv210DarkRes: FilmPictures = draw(scenes, TINT, 'dark');
// Both models look the same.
export { pv210CommonRes as pv230CommonRes, pv210DarkRes as pv230DarkRes, pv210LightRes as pv230LightRes };
