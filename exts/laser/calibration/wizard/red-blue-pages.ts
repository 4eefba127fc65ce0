/*
 * Holds the content of the red-blue calibration as data: which step title, picture, texts and
 * crosses belong to each page. `hasUv` decides the variant, and the model texts, light names, step
 * titles and pages all depend on it, so they agree for one laser. Only `lightNames` translates its
 * texts here. Nothing keeps state or leads from page to page: `redBluePages` builds a new record
 * with all pages on each call, and its caller has to pick those that apply.
 */
import { translate } from '@/ext-framework/widgets/translate';
import type { SabloMaxDevice } from '../../device/sablo-max-device';
import type { Light } from '../calibration-record';
import type { WizardPicture } from './wizard-pictures';

const TEXT = 'device.lr320.red_blue_text';

/** The pages in their order. A machine without a UV laser measures no distance, and only some look twice for marks. */
export type RedBluePage =
  | 'prepare'
  | 'engrave'
  | 'align'
  | 'alignBlue'
  | 'measure'
  | 'compare'
  | 'adjust1'
  | 'adjust2'
  | 'adjust3'
  | 'done';

interface PageContent {
  /** The step whose title is highlighted. */
  step: 'preparations' | 'align' | 'measure' | 'compare';
  picture?: WizardPicture;
  heading?: string;
  texts: readonly string[];
  /** The lights whose crosses are laid over marks on this page. */
  lights?: readonly Light[];
}

interface ModelTexts {
  title: string;
  introduction: string;
  alignTip: string;
  /** The texts for the light that the red cross stands for. */
  secondTitle: string;
  secondText: string;
}

const uvTexts: ModelTexts = {
  title: 't7k_uv_blue_light',
  introduction: 't7k_ensure_optimal_results',
  alignTip: 't7k_crosshairs_aligned_click',
  secondTitle: 't7k_uv_calibration',
  secondText: 't7k_uv_cross_align',
};

const infraredTexts: ModelTexts = {
  title: `${TEXT}.calibration`,
  introduction: `${TEXT}.before_calibration`,
  alignTip: 'centers_aligned_click',
  secondTitle: 'infrared_light_calibration',
  secondText: 'infrared_cross_align',
};

type Laser = Pick<SabloMaxDevice, 'config'>;

export const hasUv = ({ config }: Laser) => config.laserType.includes('UV');

export const getRedBlueModelTexts = (ext: Laser) => (hasUv(ext) ? uvTexts : infraredTexts);

/** The names that stand beside the crosses. */
export const lightNames = (ext: Laser): Record<Light, string> => ({
  red: translate(hasUv(ext) ? 'device.lr320.uv_light' : 'device.lr320.red_blue_calibration_tile.red_light'),
  blue: translate('device.lr320.red_blue_calibration_tile.blue_light'),
});

/**
 * Without UV, spreading `false` adds no key, so three titles come back instead of four. The cast
 * hides this from the type: `measure` is then undefined, so go by the keys that exist.
 */
export const redBlueStepTitles = (ext: Laser): Record<PageContent['step'], string> => ({
  preparations: 'preparations',
  align: getRedBlueModelTexts(ext).title,
  ...((hasUv(ext) && { measure: 't7k_distance_measurement_calibration' }) as { measure: string }),
  compare: 'caibration_feedback_guidance',
});

/** With `looksTwice`, each light is looked for on a photo of its own. */
export function redBluePages(ext: Laser, looksTwice = false): Readonly<Record<RedBluePage, PageContent>> {
  // One text with UV, two without, so `compare` ends up with three or four texts.
  const spots = hasUv(ext) ? ['t7k_blue_red_light'] : [`${TEXT}.calibration_4_1`, `${TEXT}.calibration_4_2`];
  // Falls back only if the config has null or undefined here; an empty string would be kept.
  const engraveText = ext.config.engraveText ?? `${TEXT}.calibration_2_1`;
  // The adjusting pages and `done` share the step `compare`, so its title stays highlighted up to
  // the end.
  const adjust = (picture: WizardPicture, ...texts: string[]): PageContent => ({
    step: 'compare',
    picture,
    texts,
  });
  // With `looksTwice`, `align` lays only the red cross and leaves blue to `alignBlue`. Without it,
  // `align` has both, yet `alignBlue` is still in the record.
  return {
    prepare: {
      step: 'preparations',
      picture: 'calibrationStep1Img',
      texts: [`${TEXT}.calibration_1_1`, `${TEXT}.calibration_1_note`],
    },
    engrave: { step: 'preparations', picture: 'calibrationStep2Img', texts: [engraveText] },
    align: { step: 'align', texts: [], lights: looksTwice ? ['red'] : ['red', 'blue'] },
    alignBlue: { step: 'align', texts: [], lights: ['blue'] },
    measure: { step: 'measure', picture: 'calibrationStepFocus', texts: ['t7k_clean_flat_close3'] },
    compare: {
      step: 'compare',
      picture: 'calibrationStepResult',
      texts: [...spots, `${TEXT}.calibration_4_3`, `${TEXT}.calibration_4_4`],
    },
    adjust1: adjust('calibrationStep5Img', 't7k_app.back_device_disable'),
    adjust2: adjust('calibrationStep6Img', `${TEXT}.calibration_6_1`, `${TEXT}.calibration_6_note`),
    adjust3: adjust('calibrationStep7Img', `${TEXT}.calibration_7_1`, `${TEXT}.calibration_7_note`),
    done: {
      step: 'compare',
      picture: 'calibrationStepFinish',
      heading: 'calibration_done',
      texts: ['please_perform_calibration2'],
    },
  };
}
