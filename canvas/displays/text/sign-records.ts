import type { Container } from 'pixi.js';
import { applyMatrix, multiplyMatrices } from '../../geometry/matrix';
import { settled, transformRecord } from '../display';
import type { PathRecord } from '../path-display';
import { matrixIn } from '../transforms';
import type { TextDisplay } from './text-display';
import type { TextPart } from './text-part';

/**
 * The records of a text's signs. They differ only in outline and place. The rest is computed once, as long texts are
 * recorded while the user types.
 */
export function signRecords(
  text: TextDisplay,
  signs: readonly TextPart[],
  container: Container,
): PathRecord[] {
  const [first] = signs;
  if (!first) return [];
  const { id, groupTag } = text;
  // Fixed values, as the displays of signs are replaced now and then, but the same text must have the same record.
  first.id = `${id}-0`;
  first.groupTag = groupTag;
  const shared = first.toJSON(container);
  const toContainer = matrixIn(text, container);
  return signs.map((sign, at) => {
    sign.updateLocalTransform();
    const matrix = multiplyMatrices(toContainer, sign.localTransform);
    const { x, y, width, height } = sign.getLocalBounds();
    const place = transformRecord(matrix, applyMatrix(matrix, { x, y }), sign.pivot);
    return Object.assign({ ...shared }, place, {
      id: `${id}-${at}`,
      width: settled(place.scale.x * width),
      height: settled(place.scale.y * height),
      graphicX: place.offsetX,
      graphicY: place.offsetY,
      dPath: sign.dPath,
      isClosePath: sign.isClosePath,
      isCompoundPath: sign.isCompoundPath,
    });
  });
}
