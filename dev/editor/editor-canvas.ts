/*
 * Builds one canvas for the page and mirrors into a small reactive state what the panels need to
 * know of it. Data flows one way: the canvas emits events, the listeners copy values into the
 * state, and panels read them there or call the canvas directly. Both travel together under the
 * injection key, so useEditorCanvas only works below a component that has provided them.
 */
import { type InjectionKey, inject, onBeforeUnmount, shallowReactive } from 'vue';
import { KCanvas } from '@/canvas';
import type { ToolMode } from '@/canvas/vocab/tools';
import { manyRecords, sampleRecords } from '../shapes/samples';

const DESIGNS: Record<string, typeof sampleRecords> = {
  samples: sampleRecords,
  many: manyRecords,
  empty: [],
};

/** What the panels show of the canvas; the canvas itself is never reactive. */
interface EditorState {
  mode: ToolMode;
  canUndo: boolean;
  canRedo: boolean;
  selected: number;
  /** The type of the selected display, if only one is selected. */
  selectedType: string | undefined;
  isGroup: boolean;
  zoom: number;
}

export interface EditorCanvas {
  canvas: KCanvas;
  state: EditorState;
}

export const EDITOR_CANVAS: InjectionKey<EditorCanvas> = Symbol('editor canvas');

/** For panels. */
export const useEditorCanvas = () => inject(EDITOR_CANVAS)!;

/**
 * Call this during a component's setup, as onBeforeUnmount ties the canvas's end to the component
 * that is being set up.
 */
export function createEditorCanvas(
  view: HTMLCanvasElement,
  resizeTo: HTMLElement,
  design: string,
): EditorCanvas {
  const canvas = new KCanvas({
    appConfig: { view, resizeTo },
    viewportConfig: { worldWidth: 388, worldHeight: 300 },
    textCurveConfig: { styleOpts: { color: 0x00c964, radius: 7 } },
    vectorEditorConfig: { enable: true },
  });
  const state = shallowReactive<EditorState>({
    mode: 'SELECT',
    canUndo: false,
    canRedo: false,
    selected: 0,
    selectedType: undefined,
    isGroup: false,
    zoom: canvas.viewportScaled,
  });

  // The listeners come before the records are added, so whatever the canvas emits while it loads
  // already reaches the state.
  canvas.on('MODE_CHANGE', (mode) => {
    state.mode = mode ?? 'SELECT';
  });
  canvas.on('UNDO_HISTORY_CAN_DO_CHANGE', (canUndo, canRedo) => Object.assign(state, { canUndo, canRedo }));
  canvas.on('SELECT_OBJECT', () => {
    // With nothing selected, `first` is undefined and so is the type; with two or more, `others`
    // isn't empty and the type is dropped.
    const [first, ...others] = canvas.selected;
    state.selected = canvas.selected.length;
    state.selectedType = others.length === 0 ? first?.type : undefined;
    state.isGroup = canvas.isSelectGroup();
  });
  canvas.on('ZOOMED', (zoom) => {
    state.zoom = zoom;
  });
  // As in the app, a tool draws one shape.
  canvas.on('DRAW_DISPLAY_DONE', () => {
    if (state.mode !== 'SELECT') {
      // The selection is read before the mode changes and set again afterwards, so the new shape
      // ends up selected whatever the switch does to the selection.
      const drawn = canvas.selected;
      canvas.updateEditMode('SELECT');
      canvas.selected = drawn;
    }
  });

  // An unknown design name gives an empty canvas, just like `empty`.
  const records = DESIGNS[design] ?? [];
  const displays = canvas.addDisplayToContainerByJSON(records, { fromProjectInit: true });
  canvas.recordOperationLog(displays, { needRecord: false });
  canvas.start();
  // For the browser's console, as in the app.
  Object.assign(globalThis, { KCMG: { canvas } });
  onBeforeUnmount(() => canvas.destroy());
  return { canvas, state };
}
