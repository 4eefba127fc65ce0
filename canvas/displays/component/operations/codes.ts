/*
 * Draws bar codes and QR codes on a canvas and returns them as BITMAP displays that carry the
 * image as a data URL. The input displays are ignored; the parameters alone decide the result.
 */
import JsBarcode from 'jsbarcode';
import { encode } from 'uqr';
import { createCanvas } from '../../bitmap/plain-canvas';
import { makeDisplay } from '../frame';
import { operation } from '../operation';

const LEVELS = ['L', 'M', 'Q', 'H'] as const;
const QR_SIZE = 1000;
/** The empty border around the code, in modules. Without it, readers don't find the code. */
const QR_BORDER = 4;

export const oneDimensionalCode = operation(
  { text: '', format: 'CODE128', displayValue: false, margin: 5, width: 4, height: 200 },
  (_, { text, format, displayValue, margin, width, height }) => {
    // The starting size doesn't matter, because JsBarcode resizes the canvas to the code. The
    // canvas size must therefore be read after the drawing.
    const { canvas } = createCanvas({ width: 1, height: 1 });
    let isMade = false;
    // With this callback, JsBarcode reports text that doesn't suit the format instead of throwing
    // its own error.
    const valid = (isValid: boolean) => {
      isMade = isValid;
    };
    JsBarcode(canvas, text, { format, displayValue, margin, width, height, valid });
    if (!isMade) throw new Error(`"${text}" can't be written as ${format}`);
    const originSize = { originWidth: canvas.width, originHeight: canvas.height };
    return makeDisplay('BITMAP', { base64: canvas.toDataURL(), ...originSize });
  },
);

export const QRCode = operation(
  { text: '', errorCorrectionLevel: 'H' },
  (_, { text, errorCorrectionLevel }) => {
    // An unknown level falls back to H, the strongest correction.
    const ecc = LEVELS.find((level) => level === errorCorrectionLevel) ?? 'H';
    const { size, data } = encode(text, { ecc, border: QR_BORDER, boostEcc: false });
    // Modules get a whole number of pixels, so that their edges stay sharp. The size includes the
    // border: 21 modules with 4 on both sides are 29, which gives 34 pixels each and a canvas of
    // 986.
    const side = Math.floor(QR_SIZE / size);
    const { canvas, context } = createCanvas({ width: side * size, height: side * size });
    context.fillStyle = '#ffffff';
    context.fillRect(0, 0, canvas.width, canvas.height);
    context.fillStyle = '#000000';
    data.forEach((cells, row) => {
      cells.forEach((isDark, column) => {
        if (isDark) context.fillRect(column * side, row * side, side, side);
      });
    });
    const originSize = { originWidth: QR_SIZE, originHeight: QR_SIZE };
    return makeDisplay('BITMAP', { base64: canvas.toDataURL(), ...originSize });
  },
);
