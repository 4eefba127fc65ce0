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

/** The functions of a canvas that the project's data uses. */
export interface EditorCanvas {
  exportCanvasJSON(): DisplayJSON[];
  updateDisplayConfig(
    config: Partial<ProcessingTypeStyle> & { updateCanvasDisplay: boolean; enableFill: boolean },
  ): void;
  updateMultiDisplayConfig(configs: DisplayConfig[]): void;
  /** Changes the selected displays, or those with the given ids. */
  updateSelectedAttributes(style: ProcessingTypeStyle, ids?: readonly string[]): void;
  clearSelected(): void;
}

export type CanvasManager = ProjectDataSource['canvasManager'] & {
  canvas: ProjectCanvas & EditorCanvas;
  canvasList: Map<string, EditorCanvas>;
};

/** The canvases of the editor module. Without that module there is only a stand-in, whose members are functions. */
export function canvasById(manager: Partial<CanvasManager>, id: string): EditorCanvas | undefined {
  const { canvasList } = manager;
  return canvasList instanceof Map ? canvasList.get(id) : undefined;
}

export function currentCanvas({ canvas }: Partial<CanvasManager>): EditorCanvas | undefined {
  return typeof canvas === 'object' ? canvas : undefined;
}

/**
 * How a canvas draws new displays in a mode with these types. If there are none, as on a printer, filled areas stay filled,
 * because the project may later be used on a laser.
 */
export function modeDisplayConfig(types: ProcessingTypeEntry[], fallback?: ProcessingTypeStyle) {
  const first = types[0] && processingTypeStyles[types[0].value];
  return {
    updateCanvasDisplay: false,
    enableFill: types.length === 0 || types.some(({ isFill }) => isFill),
    ...(first ?? fallback),
  };
}
