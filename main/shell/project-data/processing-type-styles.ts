/*
 * Tells the canvas in which colours, and filled or not, to draw the displays of a processing type.
 */
import type { ProcessingType } from '@/ext-framework/contract/processing';

/** How the canvas draws a display of a processing type. */
export interface ProcessingTypeStyle {
  lineColor: number;
  fillColor: number;
  isFill: boolean;
}

const ORANGE = 0xfa9228;
const PURPLE = 0x9926ff;
const BLUE = 0x27a0f3;

/**
 * The fill colour is given even though nothing is filled, so both colours are set in each style.
 */
const line = (color: number): ProcessingTypeStyle => ({ lineColor: color, fillColor: color, isFill: false });
const area = (color: number): ProcessingTypeStyle => ({ lineColor: color, fillColor: color, isFill: true });

/**
 * Partial, so looking up a type that isn't listed gives undefined. VECTOR_CUTTING, for example,
 * gives 0x9926ff for both colours and no fill.
 */
export const processingTypeStyles: Partial<Record<ProcessingType, ProcessingTypeStyle>> = {
  VECTOR_ENGRAVING: line(ORANGE),
  FILL_VECTOR_ENGRAVING: area(ORANGE),
  VECTOR_CUTTING: line(PURPLE),
  BITMAP_ENGRAVING: area(ORANGE),
  KNIFE_CUTTING: line(BLUE),
  ACTIVE_PRESS: line(BLUE),
  ACTIVE_KNIFE_CUT: line(BLUE),
  ACTIVE_DISC_PRESS: line(BLUE),
  BRUSH_PAINTING_LINE: line(BLUE),
  INK_PRINT: line(BLUE),
  ACTIVE_PRESS_FILL: area(BLUE),
  BRUSH_PAINTING_BLOCK: area(BLUE),
  RELIEF: area(ORANGE),
  INTAGLIO: area(ORANGE),
};
