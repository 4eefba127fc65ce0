import type { CalibrationRecord, FocusStep } from '../calibration-record';
import { LEAST_PLATE } from '../focus-calibration';
import type { WizardPicture } from './wizard-pictures';

interface FocusPage {
  step: FocusStep;
  /** The title in the list of steps. */
  title: string;
  picture?: WizardPicture;
  heading?: string;
  texts: readonly string[];
  /** The text of the button that leads on. */
  next: string;
}

/** In mm, percent or marks. `digits` is the number of decimals. */
export interface NumberField {
  title?: string;
  min: number;
  max: number;
  digits: number;
  unit?: string;
}

const framingTexts = [
  't7k_first_click_the',
  't7k_framing_button_check',
  't7k_framing_button_touchscreen',
  't7k_done_sending_press',
];

const done: FocusPage = {
  step: 'COMPLETE',
  title: 'complete',
  picture: 'calibrationStepFinish',
  heading: 'calibration_done',
  texts: ['please_perform_calibration2'],
  next: 'confirm3',
};

/** For material that lies on the bed itself: numbered squares are engraved. */
const onTheBed: readonly FocusPage[] = [
  {
    step: 'PREPARATIONS',
    title: 'preparations',
    picture: 'focusPrepare',
    texts: ['completing_above_two'],
    next: 'start5',
  },
  { step: 'CARVING', title: 'carving', picture: 'focusFraming', texts: framingTexts, next: 'next' },
  {
    step: 'SELECT_CALIBRATION_VALUE',
    title: 'select_calibration_value',
    texts: ['darkest_numbered_square'],
    next: 'next',
  },
  done,
];

/** For a card on a plate: lines with a number beside each. */
const onAPlate: readonly FocusPage[] = [
  {
    step: 'RESET',
    title: 't7k_reset',
    picture: 'calibrationStepFocus',
    heading: 't7k_reset_zaxis',
    texts: ['t7k_click_button_start'],
    next: 'start5',
  },
  {
    step: 'PREPARATIONS',
    title: 'preparations',
    picture: 'focusPrepare',
    texts: ['t7k_measure_blade_thickness', 't7k_blade_thickness_plate'],
    next: 'next',
  },
  {
    step: 'CARVING',
    title: 'carving',
    picture: 'focusFraming',
    texts: ['t7k_close_lid_start', ...framingTexts],
    next: 'next',
  },
  {
    step: 'SELECT_CALIBRATION_VALUE',
    title: 'select_calibration_value',
    picture: 'calibrationFocusNum',
    texts: ['t7k_please_observe_engraving', 't7k_see_multiple_horizontal'],
    next: 'next',
  },
  done,
];

type Config = Pick<CalibrationRecord, 'needPfThickness' | 'MAX_THICKNESS'>;

export const focusPages = ({ needPfThickness }: Config) => (needPfThickness ? onAPlate : onTheBed);

/** In the order in which the squares lie on the material. */
export const squareNumbers = [3, 2, 1, 0, -1, -2, -3, -4, -5];

export const powerField: NumberField = { title: 't7k_power_range2', min: 1, max: 100, digits: 0 };
export const lineField: NumberField = { min: -5, max: 5, digits: 1 };
/** The distance from one line to the next. */
export const LINE_STEP = 0.5;

export type ThicknessName = 'platformThickness' | 'thickness';

export function thicknessFields({
  needPfThickness,
  MAX_THICKNESS,
}: Config): Partial<Record<ThicknessName, NumberField>> {
  if (!needPfThickness) {
    return {
      thickness: { title: 'enter_material_thickness', min: 0, max: MAX_THICKNESS, digits: 2, unit: 'mm' },
    };
  }
  return {
    platformThickness: { title: 't7k_blade_thickness', min: LEAST_PLATE, max: 18, digits: 2, unit: 'mm' },
    thickness: { title: 't7k_business_card_thickness', min: 0.1, max: 1, digits: 2, unit: 'mm' },
  };
}
