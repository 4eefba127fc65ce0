import { copyData } from '@/common/plain-data';
import { operation } from '../operation';

/** A display from the record that the parameters are. */
export const createBasicDisplay = operation({ type: '' }, (_, params, context) =>
  params.type ? context.build([{ ...copyData(params), scale: { x: 1, y: 1 } }]) : [],
);

/** Keeps the input beside what another operation makes of it. */
export const execOptAndReturnInp = operation({ key: '' }, (input, { key, ...params }, context) => [
  ...input,
  ...context.run(key, input, params),
]);
