import engraving from './programs/engraving.gcode?raw';
import frame from './programs/frame.gcode?raw';

/** Programs for an LR360, for trying a machine without a design: a grey picture, and the frame around it. */
export const gcodeTxt = engraving;
export const borderTxt = frame;
