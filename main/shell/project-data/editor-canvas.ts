import type {
  ProcessingTypeEntry,
  ProjectCanvas,
  ProjectDataSource,
} from '@/ext-framework/contract/project-data';
import { type ProcessingTypeStyle, processingTypeStyles } from './processing-type-styles';
import type { DisplayJSON } from './project-types';

export interface DisplayConfig {
  id: string;
  config: Partial<ProcessingTypeStyle>;
}

/** What the project's data tells a canvas, and asks of it. */
export interface EditorCanvas {
  exportCanvasJSON(): DisplayJSON[];
  updateDisplayConfig(
    config: Partial<ProcessingTypeStyle> & { updateCanvasDisplay: boolean; enableFill: boolean },
  ): void;
  updateMultiDisplayConfig(configs: DisplayConfig[]): void;
  /** Of the selected displays, or of some others. */
  updateSelectedAttributes(style: ProcessingTypeStyle, ids?: readonly string[]): void;
  clearSelected(): void;
}

export type CanvasManager = ProjectDataSource['canvasManager'] & {
  canvas: ProjectCanvas & EditorCanvas;
  canvasList: Map<string, EditorCanvas>;
};

/** The canvases of the editor module. Without that module a stand-in arrives, whose members are operations. */
export function canvasById(manager: Partial<CanvasManager>, id: string): EditorCanvas | undefined {
  const { canvasList } = manager;
  return canvasList instanceof Map ? canvasList.get(id) : undefined;
}

export function currentCanvas({ canvas }: Partial<CanvasManager>): EditorCanvas | undefined {
  return typeof canvas === 'object' ? canvas : undefined;
}

/**
 * How a canvas draws new displays in a mode that offers these types. Where there is none, as on a printer, areas stay areas:
 * the project may go back to a laser.
 */
export function modeDisplayConfig(types: ProcessingTypeEntry[], fallback?: ProcessingTypeStyle) {
  const first = types[0] && processingTypeStyles[types[0].value];
  return {
    updateCanvasDisplay: false,
    enableFill: types.length === 0 || types.some(({ isFill }) => isFill),
    ...(first ?? fallback),
  };
}
