import engraving from './programs/engraving.gcode?raw';
import frame from './programs/frame.gcode?raw';

/** Programs to test an LR360 without a design: a grey picture, and the frame around it. */
export const gcodeTxt = engraving;
export const borderTxt = frame;
