/*
 * Turns displays into path texts that all lie in one container's coordinates, each with its fill
 * rule and its source. Displays with children are taken apart recursively, while bitmaps and texts
 * supply outlines in their own way. The three lists share one index, so the entries at the same
 * place belong to the same path.
 */
import type { Container } from 'pixi.js';
import type { FillRule } from '../geometry/fill-rule';
import { DisplayType } from '../vocab/display-types';
import type { BitmapDisplay } from './bitmap/bitmap-display';
import type { Display } from './display';
import { displayPathStringRelative, type OutlinedDisplay } from './display-paths';
import type { TextDisplay } from './text/text-display';
import { matrixIn } from './transforms';

export interface OutlineTexts {
  pathStrings: string[];
  /** The display from which each text was made. */
  pathOrigin: Display[];
  /** The fill rule of each text. The parts of a component may have different ones. */
  fillRules: (FillRule | undefined)[];
  hasBitmap: boolean;
  hasVector: boolean;
}

/** The outlines of displays as path texts, in the container's coordinates. A text gives one for each sign. */
export function collectDisplayPathStrings(displays: readonly Display[], container: Container): OutlineTexts {
  const texts: OutlineTexts = {
    pathStrings: [],
    pathOrigin: [],
    fillRules: [],
    hasBitmap: false,
    hasVector: false,
  };
  for (const display of displays) {
    // Depends only on the type of the listed display, so one whose paths all turn out empty still
    // counts.
    if (display.type === DisplayType.BITMAP) texts.hasBitmap = true;
    else texts.hasVector = true;
    for (const { path, fillRule } of outlineTextsOf(display, container)) {
      // Skipped before any of the three lists grows, which keeps them aligned.
      if (!path) continue;
      texts.pathStrings.push(path);
      texts.fillRules.push(fillRule);
      // This is the listed display, not the child that gave the path: a component with two visible
      // lines is entered twice.
      texts.pathOrigin.push(display);
    }
  }
  return texts;
}

interface OutlineText {
  path: string;
  fillRule?: FillRule;
}

function outlineTextsOf(display: Display, container: Container): OutlineText[] {
  if (display.type === DisplayType.BITMAP) {
    const path = (display as BitmapDisplay).getOutlinePathData();
    return [{ path: path.transform(matrixIn(display, container)).toString() }];
  }
  if (display.type === DisplayType.TEXT) {
    return (display as TextDisplay).computedSVG.map((part) => outlineText(part, container));
  }
  if (display.displays.length > 0) {
    // Hidden children are left out at each depth, but the displays passed in aren't checked
    // themselves.
    return display.displays.flatMap((child) => (child.visible ? outlineTextsOf(child, container) : []));
  }
  return [outlineText(display as OutlinedDisplay, container)];
}

const outlineText = (
  display: OutlinedDisplay & { fillRule?: FillRule },
  container: Container,
): OutlineText => ({
  path: displayPathStringRelative(display, container),
  fillRule: display.fillRule,
});
