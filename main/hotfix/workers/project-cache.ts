import type { DisplayJSON } from '@/canvas/vocab/display-json';

export type CachedDisplay = DisplayJSON & { base64?: string; dPath?: string };

export interface DisplayAction {
  display: CachedDisplay;
  action: 'ADD' | 'UPDATE' | 'DELETE';
}

/** The changes of one canvas of the project. */
export interface CanvasActionBatch {
  canvasId: string;
  data: DisplayAction[];
}

export interface ProjectRecord {
  canvas: { id: string; displays: CachedDisplay[] }[];
}

/** Content that must be written before the project that refers to it. */
export interface StableResource {
  /**
   * The display's id. In a shared project it may have been chosen by somebody else, so check it before using it in a path.
   */
  fileName: string;
  fileContent: string;
}

export interface ProjectCacheUpdate {
  projectData: ProjectRecord;
  waitingStableResources: StableResource[];
}

const RESOURCE_SUFFIX = '.avyx';
/** Longer path data is stored in its own file. */
const LONGEST_PATH = 100_000;
const CONTENT_FIELDS = ['base64', 'dPath'] as const;

const referenceTo = ({ id }: CachedDisplay) => id + RESOURCE_SUFFIX;
const isReference = (value: string) => value.endsWith(RESOURCE_SUFFIX);

/** Undefined if the project was only partly written. */
function readProject(text: string): ProjectRecord | undefined {
  try {
    const project: ProjectRecord | null = JSON.parse(text);
    return Array.isArray(project?.canvas) ? project : undefined;
  } catch {
    return undefined;
  }
}

/**
 * The project after the given actions, which come oldest first. Undefined if it lacks one of their canvases; then the whole
 * project has to be saved. All returned content must be written, even if the files exist, as they may be older.
 */
export function fetchProjectCacheUpdateInfo(
  actions: CanvasActionBatch[],
  projectText: string,
): ProjectCacheUpdate | undefined {
  const projectData = readProject(projectText);
  if (!projectData) return undefined;
  const waitingStableResources: StableResource[] = [];
  for (const { canvasId, data } of mergeActions(actions)) {
    const canvas = projectData.canvas.find((known) => known?.id === canvasId);
    if (!Array.isArray(canvas?.displays)) return undefined;
    const saved = new Map(canvas.displays.map((display) => [display.id, display]));
    const others = projectData.canvas.flatMap((other) => (other !== canvas && other?.displays) || []);
    const takenFiles = new Set(others.flatMap((display) => CONTENT_FIELDS.map((field) => display[field])));
    const updated: CachedDisplay[] = [];
    const deleted = new Set<string>();
    for (const { display, action } of data) {
      if (action === 'ADD' || action === 'UPDATE') {
        fillSaved(display, saved.get(display.id));
        const resource = takeOutContent(display, takenFiles);
        if (resource) waitingStableResources.push(resource);
        updated.push(display);
      } else if (action === 'DELETE') {
        deleted.add(display.id);
      }
    }
    const gone = new Set([...deleted, ...updated.map(({ id }) => id)]);
    canvas.displays = [...updated, ...canvas.displays.filter(({ id }) => !gone.has(id))];
  }
  return { projectData, waitingStableResources };
}

/** One batch for each canvas, with only the newest action of each display. */
function mergeActions(batches: CanvasActionBatch[]): CanvasActionBatch[] {
  const byCanvas = new Map<string, DisplayAction[][]>();
  for (const { canvasId, data } of batches) {
    const group = byCanvas.get(canvasId);
    if (group) group.push(data);
    else byCanvas.set(canvasId, [data]);
  }
  return Array.from(byCanvas, ([canvasId, group]) => {
    const taken = new Map<string, DisplayAction>();
    for (const data of group.reverse()) {
      for (const entry of data) {
        const newer = taken.get(entry.display.id);
        if (newer && entry.action !== 'DELETE') fillUnchanged(newer.display, entry.display);
        if (!newer) taken.set(entry.display.id, entry);
      }
    }
    return { canvasId, data: [...taken.values()] };
  });
}

/** Empty content means that it has not changed, so it is taken from the next older action. */
function fillUnchanged(display: CachedDisplay, older: CachedDisplay): void {
  for (const field of CONTENT_FIELDS) if (display[field] === '') display[field] = older[field] ?? '';
}

/**
 * If no action contains the content, it is that of the last save: in the project itself for short paths and pictures of
 * earlier versions, otherwise in its own file.
 */
function fillSaved(display: CachedDisplay, saved?: CachedDisplay): void {
  for (const field of CONTENT_FIELDS) {
    if (display[field] === '') display[field] = saved?.[field] || referenceTo(display);
  }
}

/**
 * Replaces content that is too large for the project record by a reference to a file. It stays in the record if another
 * canvas uses that file: a template has the same ids on each canvas, and a photo edited on one would replace the others.
 */
function takeOutContent(
  display: CachedDisplay,
  takenFiles: ReadonlySet<string | undefined>,
): StableResource | undefined {
  const { id, type, base64, dPath } = display;
  const isTaken = takenFiles.has(referenceTo(display));
  if (type === 'BITMAP') {
    if (base64 === undefined) throw new Error(`The picture ${id} has no content`);
    if (!isTaken && !isReference(base64)) {
      display.base64 = referenceTo(display);
      return { fileName: id, fileContent: base64 };
    }
  }
  if (!isTaken && dPath && !isReference(dPath) && dPath.length > LONGEST_PATH) {
    display.dPath = referenceTo(display);
    return { fileName: id, fileContent: dPath };
  }
  return undefined;
}
