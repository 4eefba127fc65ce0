import { shallowRef } from 'vue';
import type { Logger } from '@/common/log';
import type { PlainRecord } from '@/common/records';
import { processingOf } from '@/gcode/job/component-parts';
import { filesOf } from '../../printer-core/phone';
import { InkModeGroup } from '../model/print-parameters';
import type { UvPrinter } from '../uv-printer';
import type { CanvasDisplay } from './canvas-helper';
import { customizeOf, toDisplay } from './element-context';
import { runExclusive } from './exclusive-runs';
import { withModeDefaults } from './mode-defaults';
import { isFilmMode } from './print-settings';

const MODE_TAG = '[PV220][updateCurrentModeData]';
const MOCK_TAG = '[PV220][setupMockData]';

type ProjectPrinter = Pick<
  UvPrinter,
  | 'canvasHelper'
  | 'vyxFilePath'
  | 'canvasId'
  | 'basePath'
  | 'fileHelper'
  | 'createLogger'
  | 'logWarn'
  | 'logError'
>;

/** For the named elements, or for all. */
export interface InkModeRequest {
  vyxPath: string;
  canvasId: string;
  elementIds?: string[];
}

/** How the project that the native screens have open is to be printed. */
export class OpenProject {
  private readonly told = shallowRef<PlainRecord>({});
  private readonly logger: Logger;

  constructor(private readonly ext: ProjectPrinter) {
    this.logger = ext.createLogger(MODE_TAG);
  }

  /** The print parameters in force, with the defaults of their mode. */
  get modeData(): PlainRecord {
    return this.told.value;
  }
  set modeData(data: PlainRecord) {
    this.told.value = withModeDefaults(data);
  }

  /** Never fails: without an answer the settings stay as they are. */
  async readModeData(): Promise<PlainRecord | undefined> {
    try {
      const data = await this.ext.canvasHelper.getCurrentModeData();
      this.modeData = data;
      return data;
    } catch (error) {
      this.ext.logError(MODE_TAG, '读取 currentModeData 失败', error);
      return undefined;
    }
  }

  /** The ink mode that all elements have in common, "MIXED" when they differ, or an empty text. */
  async findInkMode(request: InkModeRequest): Promise<string> {
    const { ext } = this;
    const { vyxPath, canvasId, elementIds } = request;
    const { canvasId: opened } = ext;
    // A print is drawn from the open project until it is ready, so the project changes only after that. By then the user may
    // have turned to another one.
    const open = async () => {
      if (ext.canvasId === opened) Object.assign(ext, { vyxFilePath: vyxPath, canvasId });
    };
    void runExclusive('inkMode', open, this.logger);
    const { mode = '', data, displays } = await ext.canvasHelper.getProcessingData(canvasId);
    if (isFilmMode(mode)) return String(data?.[mode]?.inkMode ?? '');
    const ids = elementIds?.length ? elementIds : [...displays.keys()];
    const named = ids.map((id) => displays.get(id));
    const components = ids.filter((id) => !displays.has(id));
    const parts = components.length ? await this.readParts(components, request) : [];
    const inkModes = new Set(
      [...named, ...parts.map((part) => processingOf(part, displays))].flatMap((display) => {
        const { inkModeGroup, fluorInkMode, inkMode } = (display && customizeOf(toDisplay(display))) ?? {};
        return (inkModeGroup === InkModeGroup.FLUORESCENT && fluorInkMode) || inkMode || [];
      }),
    );
    return inkModes.size > 1 ? 'MIXED' : String([...inkModes][0] ?? '');
  }

  /** The settings may list only the parts of a component, and only the project tells which those are. */
  private readParts(components: readonly string[], project: InkModeRequest): Promise<CanvasDisplay[]> {
    const { ext } = this;
    const read = async () => [...(await ext.canvasHelper.getCanvasDataMap(components, project)).values()];
    return runExclusive('inkMode', read, this.logger).catch((error) => {
      ext.logError(MODE_TAG, 'the parts of components', error);
      return [];
    });
  }

  /** For developers: a design that lies in the app's folder. */
  async openMock(name: string): Promise<void> {
    const { ext } = this;
    const path = `${ext.basePath}/${name}`;
    try {
      const { canvasId } = await filesOf(ext).read2JSON<{ canvasId?: string }>(path);
      if (canvasId) ext.canvasId = canvasId;
      else ext.logWarn(MOCK_TAG, 'vyx 缺少 canvasId 字段');
    } catch (error) {
      ext.logError(MOCK_TAG, '读取 vyx canvasId 失败', error);
    }
    ext.vyxFilePath = path;
    await this.readModeData();
  }
}
