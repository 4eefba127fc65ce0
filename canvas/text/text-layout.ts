/*
 * Gathers the text functions of several modules into one object and adds a loader that fetches
 * fonts ahead of display. Object.assign writes them onto fontHooks itself and returns it, so
 * TextLayout and fontHooks are one object, and a function set on either is found through both.
 * Code that imports a function such as measureLine directly from its module keeps the one it
 * imported.
 */
import { createTaggedLogger } from '@/common/log';
import { defaultTextStyle } from '../vocab/defaults';
import {
  applyTextCurve,
  calcCurveAnchorX,
  calcCurveAnchorY,
  calcCurveRadiusByHandle,
  calcTextCurvePath,
  updateTextCurveEffect,
} from './curve';
import { fontHooks } from './font-hooks';
import { converStyleToSubFamily, splitFontFamily } from './font-names';
import { splitTextToLines } from './graphemes';
import { createMetric, measureLine, measureLines, measureTextDisplay, measureTextJSON } from './metrics';
import { calcLineAdvWidth, updateGlyphPositions } from './placement';
import {
  adaptMText,
  converHeightToFontSize,
  convertTextJSONToPathJSONs,
  detectSupportTextToPath,
  isTextNeededAdapt,
  type TextPatch,
} from './text-records';
import { calSpaceByFontSize, mmToPT, ptToMM } from './units';

const log = createTaggedLogger('[text]');

/** Loads the fonts of texts before these are shown. */
async function preloadMultiTextFontGlyphs(records: TextPatch[]): Promise<void> {
  // The records are loaded one after another. A failed load rejects the whole call, and the
  // records after it are not loaded.
  for (const { text = '', style } of records) {
    // The record's style is spread last, so it overrides the defaults field by field. A missing
    // style changes nothing.
    const { fontFamily, fontSubfamily, fontSource, isUppercase } = { ...defaultTextStyle, ...style };
    await fontHooks.preloadFontAndGlyphs([text], { fontFamily, fontSubfamily, fontSource, isUppercase });
    log.log('[ Preload Font ]', fontFamily, fontSubfamily);
  }
}

/**
 * All functions for texts, for the host and for extensions. The host's font provider sets its own functions here:
 * `TextLayout.measureText = ...`.
 */
export const TextLayout = Object.assign(fontHooks, {
  adaptMText,
  applyTextCurve,
  calSpaceByFontSize,
  calcCurveAnchorX,
  calcCurveAnchorY,
  calcCurveRadiusByHandle,
  calcLineAdvWidth,
  calcTextCurvePath,
  converHeightToFontSize,
  converStyleToSubFamily,
  convertTextJSONToPathJSONs,
  createMetric,
  detectSupportTextToPath,
  isTextNeededAdapt,
  measureLine,
  measureLines,
  measureTextDisplay,
  measureTextJSON,
  mmToPT,
  preloadMultiTextFontGlyphs,
  ptToMM,
  splitFontFamily,
  splitTextToLines,
  updateGlyphPositions,
  updateTextCurveEffect,
});
