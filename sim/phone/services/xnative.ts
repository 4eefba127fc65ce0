/*
 * Answers questions about the device with fixed values. The pasteboard is the one state: a text in
 * memory, shared by the three pasteboard methods, empty at the start and separate from that of the
 * computer.
 */
import { answer, type NativeService } from '../service';

export const xnative = (): NativeService => {
  let pasteboard = '';
  return {
    updateLanguageType: answer(true),
    deviceDidConnect: answer(true),
    isNetConnection: answer(true),
    isAllowReviews: answer(false),
    showAppReviews: answer(false),
    generateImpactFeedback: answer(true),
    openWebInApp: ([url]: [string]) => {
      console.log(`[phone] the app opens ${url}`);
      return true;
    },
    copyToPasteboard: ([text]: [string]) => {
      pasteboard = text;
      return true;
    },
    pasteFromPasteboard: () => pasteboard,
    pasteboardHaveContent: () => pasteboard !== '',
  };
};
