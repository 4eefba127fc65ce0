/*
 * Finds an operation by its text key, completes its parameters and runs it on a list of displays.
 * An unchecked key has to pass isOperationKey first, because runOperation looks it up without a
 * further test. The entries spread in from BOXES and SHAPES share one namespace with the named
 * ones, so a repeated key would replace the entry above it.
 */
import type { Display } from '../display';
import { type Operation, type OperationContext, readParams } from './operation';
import { arrangeVertically, autoLayout, horizontalVertically } from './operations/arrange';
import { linearArray, radialArray } from './operations/arrays';
import { createBasicDisplay, execOptAndReturnInp } from './operations/basic';
import { bool } from './operations/bool';
import { oneDimensionalCode, QRCode } from './operations/codes';
import { decorativePattern } from './operations/decorative-pattern';
import { BOXES } from './operations/finger-joint-boxes';
import { fitToParent, fitWithinBox } from './operations/fit';
import { createBoundingContainer, genBorderOfOddDisplays } from './operations/frames';
import { generateVectorTopHoles, hole } from './operations/holes';
import { offset } from './operations/offset';
import { select } from './operations/select';
import { SHAPES } from './operations/shapes';
import { createMultilineText, puzzle } from './operations/texts';
import { textWeld, textWeldToText } from './operations/weld';

/** The operations of components, by the key that records use. */
const componentOperations = {
  oneDimensionalCode,
  QRCode,
  offset,
  bool,
  linearArray,
  radialArray,
  ...BOXES,
  ...SHAPES,
  select,
  puzzle,
  createMultilineText,
  createBoundingContainer,
  decorativePattern,
  fitToParent,
  hole,
  createBasicDisplay,
  genBorderOfOddDisplays,
  arrangeVertically,
  horizontalVertically,
  execOptAndReturnInp,
  fitWithinBox,
  autoLayout,
  generateVectorTopHoles,
  textWeld,
  textWeldToText,
};

export type OperationKey = keyof typeof componentOperations;

/**
 * Object.hasOwn leaves out inherited names such as "toString", which the `in` operator would
 * accept.
 */
export const isOperationKey = (key: string): key is OperationKey => Object.hasOwn(componentOperations, key);

export function runOperation(
  key: OperationKey,
  input: Display[],
  params: Record<string, unknown>,
  context: OperationContext,
): Display[] {
  // The cast gives up the parameter types of the single operation, since the key is only known as
  // a union here. Defaults and run still fit together because they come from the same entry.
  const { defaults, run } = componentOperations[key] as Operation<Record<string, unknown>>;
  // readParams throws on a missing or non-numeric value before run has touched a display.
  return run(input, readParams(params, defaults), context);
}
