import { nameSet, type ValueOf } from '@/common/value-set';

// Messages for the plugin that draws guide lines, from the canvas and other plugins. The plugin itself is provided from
// outside.

export const GuideLineMessage = nameSet(
  'ADD_EXTRA_COMPARE_TARGET',
  'REMOVE_EXTRA_COMPARE_TARGET',
  'TOGGLE_MODEL',
  'UPDATE_ELEMENTS',
  'CLEAR_LINE',
  'GET_ADSORPTION_OBJECT',
  'REFRESH_ELEMENTS',
  'TOGGLE_GUIDE_LINE_ENABLED',
);
export type GuideLineMessage = ValueOf<typeof GuideLineMessage>;

export const GuideLineModel = {
  NORMAL: 'normal',
  VECTOR_EDITOR: 'vectorEdit',
  TANGENT_LINE: 'tangentLine',
} as const;
export type GuideLineModel = ValueOf<typeof GuideLineModel>;

/** When the guide lines of a model are shown. */
export const GuideLineTrigger = { HOVER: 'hover', DOWN: 'down' } as const;
export type GuideLineTrigger = ValueOf<typeof GuideLineTrigger>;
