/** Events of the lines at which a roll is cut. */
export const CutLineEvent = {
  LINE_ADD: 'line-add',
  LINE_REMOVE: 'line-remove',
  LINE_POSITION_CHANGE: 'line-position-change',
  LIMIT_MOVE: 'limit-move',
  ADD_SINGLE_CUT_RESULT: 'add-single-cut-result',
  BATCH_CUT_RESULT: 'batch-cut-result',
} as const;
