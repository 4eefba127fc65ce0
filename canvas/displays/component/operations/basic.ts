import { copyData } from '@/common/plain-data';
import { operation } from '../operation';

/** Makes a display from the parameters, which are its record. */
export const createBasicDisplay = operation({ type: '' }, (_, params, context) =>
  params.type ? context.build([{ ...copyData(params), scale: { x: 1, y: 1 } }]) : [],
);

/** Returns the input together with the result of another operation. */
export const execOptAndReturnInp = operation({ key: '' }, (input, { key, ...params }, context) => [
  ...input,
  ...context.run(key, input, params),
]);
