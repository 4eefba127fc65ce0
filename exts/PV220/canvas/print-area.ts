/*
 * Chooses by processing mode what is drawn over the canvas: strips to keep free on a plate,
 * quarter lines on a rotary object, or cut lines on a roll. Each drawing starts from the project's
 * settings, completed with the defaults of the mode. Only cut lines also flow back: changes by the
 * user are stored in the settings and recorded for undo, and lines are refitted when the length
 * changes. Storing them may call showPrintArea again, so the roll is redrawn only if the plugin
 * doesn't show these lines already.
 */
import type { CanvasPluginEntry } from '@/ext-framework/contract/definition';
import { pluginOf } from '@/ext-framework/core/base/canvas-plugin';
import { stripOf } from '../../film/canvas/page-margins';
import { withModeDefaults } from '../job/mode-defaults';
import { DTG_INSET } from '../model/limits';
import type { UvPrinter } from '../uv-printer';
import { AttachmentCanvasPlugin } from './attachment-plugin';
import { CUT_LINES, cutLinesOf, fitCuts } from './cut-lines';
import type { KeepOutMargin } from './keep-out';
import { RollMaterialCanvasPlugin, type RollRequest } from './roll-material-plugin';
import { RotaryAttachmentCanvasPlugin } from './rotary-plugin';

const ROLL = 'ROLL_MATERIAL';
const ROTARY = 'ROTATE_ATTACHMENT';
const FLAT_MODES = ['UV_PRINT', 'DTF_PRINT', 'DTG_PRINT'] as const;

type RollOrder = Pick<RollRequest, 'addSingleCut' | 'batchCutInterval'>;

/**
 * Missing or unreadable values count as 0, and numeric text is accepted: '330' gives 330.
 */
const lengthOf = (value: unknown) => Number(value) || 0;

/** How the open project is printed. */
const settingsOf = ({ dataSource, processingMode }: UvPrinter) =>
  withModeDefaults({ ...dataSource?.currentModeData, mode: processingMode });

/** What the plate doesn't cover of the work area, and what the mode leaves free. */
function keepOutOf(ext: UvPrinter, settings: Record<string, unknown>): KeepOutMargin {
  const { width, height } = ext.baseProcessingArea;
  const inset = ext.processingMode === 'DTG_PRINT' ? DTG_INSET : 0;
  // The larger of inset and margin counts, not their sum. The result is negative because the strip
  // reaches inwards.
  const within = (side: string) => -Math.max(inset, lengthOf(settings[`frameMargin${side}`]));
  // The plate starts at the top left, so what it leaves uncovered is added on the right and at the
  // bottom. With a work area 400 wide, a frame of 330 and no margins, right is -70. A frame larger
  // than the work area adds nothing.
  return {
    left: within('Left'),
    top: within('Top'),
    right: within('Right') - Math.max(0, width - lengthOf(settings.frameWidth)),
    bottom: within('Bottom') - Math.max(0, height - lengthOf(settings.frameHeight)),
  };
}

function showKeepOut(ext: UvPrinter, mode: string): void {
  const settings = settingsOf(ext);
  const { width, height } = ext.baseProcessingArea;
  pluginOf(ext.canvas!, mode, () => new AttachmentCanvasPlugin(mode)).drawPageMargin({
    ...{ width, height },
    leftStrip: stripOf(settings.stripPosition, 'left'),
    rightStrip: stripOf(settings.stripPosition, 'right'),
    keepOutMargin: keepOutOf(ext, settings),
  });
}

function showRotary(ext: UvPrinter): void {
  const { frameWidth, frameHeight, modelingType } = settingsOf(ext);
  // Both ends of the unrolled surface are the same line on the object, so -180° and 180° stand at
  // opposite edges.
  pluginOf(ext.canvas!, ROTARY, () => new RotaryAttachmentCanvasPlugin(ROTARY)).drawPageMargin({
    ...{ width: lengthOf(frameWidth), height: lengthOf(frameHeight) },
    modelingType: typeof modelingType === 'string' ? modelingType : undefined,
    orientation: ext.deviceInfo.rotaryOrient,
    ...{ degreeTopLabel: '-180°', degreeTopHalfLabel: '-90°', degreeCenterLabel: '0°' },
    ...{ degreeBottomHalfLabel: '90°', degreeBottomLabel: '180°' },
  });
}

// Cut lines.

function createRollPlugin(ext: UvPrinter): RollMaterialCanvasPlugin {
  const keep = (lines: readonly number[]) => ext.dataSource?.setDeviceFormValues(CUT_LINES, [...lines]);
  // At an undo, the mode may have been left, so that there is another plugin, and the roll may have another length.
  const goTo = (lines: readonly number[], heightThen?: number) => () => {
    // The length is read when the user undoes, not when the step is recorded. heightThen tells
    // fitCuts which line was the end line: 416 at 420 mm becomes 596 at 600 mm.
    keep(fitCuts(lines, lengthOf(settingsOf(ext).frameHeight), heightThen));
    showPrintArea(ext);
    return { skipRedraw: true };
  };
  const plugin = new RollMaterialCanvasPlugin(ROLL, (lines, before) => {
    keep(lines);
    const { height } = plugin;
    const props = { onUndo: goTo(before, height), onRedo: goTo(lines, height) };
    plugin.emit('MESSAGE_TO_MAIN', { eventName: 'RECORD', data: { props }, source: ROLL });
  });
  // Only the default line is stored here, without an undo step. Lines added by the user have
  // already gone through the callback above or are about to, and would be stored twice.
  plugin.on('line-add', (lines, isDefault) => isDefault && keep(lines.map(({ position }) => position)));
  return plugin;
}

function showCutLines(ext: UvPrinter, order?: RollOrder): void {
  const settings = settingsOf(ext);
  const [width, height] = [lengthOf(settings.frameWidth), lengthOf(settings.frameHeight)];
  const plugin = pluginOf(ext.canvas!, ROLL, () => createRollPlugin(ext));
  const known = cutLinesOf(settings);
  // plugin.height is still the length of the last drawing, so it has to be read before
  // drawPageMargin replaces it. On a new plugin it is undefined.
  const lines = fitCuts(known, height, plugin.height);
  // Lines that the user has changed are already shown when the project's settings change with them.
  if (order || !plugin.isShowing({ width, height, lines })) {
    plugin.drawPageMargin({ width, height, lines, ...order });
    // Stored after drawing, so that a call of showPrintArea caused by this finds the lines shown
    // and stops. After an order the plugin has stored its own result, which these older lines
    // would overwrite.
    if (!order && String(lines) !== String(known)) ext.dataSource?.setDeviceFormValues(CUT_LINES, lines);
  }
}

/** To be called again when the project's settings change. An order adds cut lines. */
export function showPrintArea(ext: UvPrinter, order?: RollOrder): void {
  const { canvas, dataSource, processingMode: mode } = ext;
  if (!canvas || !dataSource || !mode) return;
  // Orders matter only for a roll; the other modes ignore them, and an unknown mode draws nothing.
  if (mode === ROLL) showCutLines(ext, order);
  else if (mode === ROTARY) showRotary(ext);
  else if ((FLAT_MODES as readonly string[]).includes(mode)) showKeepOut(ext, mode);
}

const entryOf = (createPluginInstance: (ext: UvPrinter) => unknown): CanvasPluginEntry<UvPrinter> => ({
  createPluginInstance,
  update: ({ ext, data }: { ext: UvPrinter; data?: RollOrder }) => showPrintArea(ext, data),
});

/** What the printer shows over a design, by mode. */
export const uvCanvasPlugins: Record<string, CanvasPluginEntry<UvPrinter>> = {
  ...Object.fromEntries(FLAT_MODES.map((mode) => [mode, entryOf(() => new AttachmentCanvasPlugin(mode))])),
  [ROTARY]: entryOf(() => new RotaryAttachmentCanvasPlugin(ROTARY)),
  [ROLL]: entryOf(createRollPlugin),
};
