/*
 * Makes TEXT displays from strings: in a frame, as a filled and an outlined pair, or line by line.
 * Sizes are known only once a text exists, so each one is made first, then measured, and its
 * measure decides the size of the frame or the place of what follows.
 */
import { splitTextToLines } from '../../../text/graphemes';
import { FRAME, MARK_LOOK, makeDisplay, rectOfDisplays } from '../frame';
import { operation } from '../operation';

/** A text in a frame that is larger by the padding on every side. */
export function textWithFrame(
  text: string,
  { layerColor = '', layerTag = '', marginTop = 0, isFill = false, padding = 20 } = {},
) {
  const [display] = makeDisplay('TEXT', { x: 0, y: 0, text, layerColor, layerTag, isFill });
  const { width, height } = rectOfDisplays(display ? [display] : []);
  // The padding counts on both sides: with 20, a text of 100 by 30 gets a frame of 140 by 70.
  const size = { width: width + 2 * padding, height: height + 2 * padding };
  const frame = makeDisplay('RECT', { x: 0, y: marginTop, ...size, ...MARK_LOOK, layerColor });
  display?.placeAt({ x: padding, y: padding + marginTop }, FRAME);
  return display ? [...frame, display] : frame;
}

/** The text twice, one below the other: filled, and as an outline. */
export const puzzle = operation({ text: 'HELLO', padding: 20 }, (_, { text, padding }) => {
  const first = textWithFrame(text, { ...MARK_LOOK, isFill: true, padding });
  const { y, height } = rectOfDisplays(first);
  // If the first block measures 70 high from y 0, a padding of 20 puts the second frame at 90.
  return [...first, ...textWithFrame(text, { ...MARK_LOOK, marginTop: y + height + padding, padding })];
});

export const createMultilineText = operation(
  { text: '', x: 0, y: 0, lineSpacing: 0, layerColor: '#000000', layerTag: '', isFill: false },
  (_, { text, x, y, lineSpacing, layerColor, layerTag, isFill }) => {
    if (text.trim() === '') return [];
    let top = y;
    return splitTextToLines(text).flatMap((line) => {
      // A blank line makes no display and moves the next one down by lineSpacing alone, so with a
      // spacing of 0 it takes up no room.
      const made =
        line.trim() === '' ? [] : makeDisplay('TEXT', { text: line, layerColor, layerTag, isFill });
      for (const display of made) {
        display.placeAt({ x, y: top }, FRAME);
        top += rectOfDisplays([display]).height;
      }
      top += lineSpacing;
      return made;
    });
  },
);
