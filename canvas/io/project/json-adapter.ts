import type { Container } from 'pixi.js';
import { uuid } from '@/common/ids';
import { newGroupTag } from '../../core/group-tags';
import { getMaskObject } from '../../displays/bitmap/bitmap-mask';
import type { Display } from '../../displays/display';
import type { DisplayJSON, DisplayPatch } from '../../vocab/display-json';
import { DisplayType } from '../../vocab/display-types';
import { type Composed, releasedRecords } from '../output-displays';
import { checkAndPreprocessDisplays } from './update-project';

/** Filters that older versions don't know. Project files keep them in a separate list. */
const LATER_FILTERS: readonly string[] = ['halftone', 'colorSeparation'];

type Recordable = Display & { toJSON(container: Container, options?: { texture?: boolean }): DisplayJSON };
type PointShape = Display & { toPathJSON(container: Container): DisplayJSON };

/** The older project format has no stars and similar shapes, so they are saved as paths. */
const isPointShape = (display: Display): display is PointShape => 'toPathJSON' in display;

/** Other displays that the older format doesn't have, or stores differently. */
const OLDER_RECORDS: Partial<Record<string, (display: Display, container: Container) => DisplayJSON[]>> = {
  [DisplayType.COMPONENT](component, container) {
    const groupTag = newGroupTag(uuid);
    return releasedRecords(component as Composed, container).map((record) => ({ ...record, groupTag }));
  },
  [DisplayType.BITMAP](bitmap, container) {
    const record = (bitmap as Recordable).toJSON(container, { texture: true });
    const mask = getMaskObject(bitmap);
    return [mask && isPointShape(mask) ? Object.assign(record, { mask: mask.toPathJSON(bitmap) }) : record];
  },
};

/** Converts records of the canvas to those of project files of this and older versions, and back. */
export class CanvasJsonAdapter {
  private static adapter?: CanvasJsonAdapter;

  static getInstance(): CanvasJsonAdapter {
    CanvasJsonAdapter.adapter ??= new CanvasJsonAdapter();
    return CanvasJsonAdapter.adapter;
  }

  static readonly checkAndPreprocessDisplays = checkAndPreprocessDisplays;

  convertCanvasJSON<R extends DisplayPatch>(records: readonly R[]): R[] {
    return records.map((record) =>
      record.type === DisplayType.BITMAP ? this.adaptBitmapData(record) : record,
    );
  }

  adaptBitmapData<R extends DisplayPatch>(record: R): R {
    const filters = record.filterList as string[] | undefined;
    const isLater = (name: string) => LATER_FILTERS.includes(name);
    return {
      ...record,
      filterList: filters?.filter((name) => !isLater(name)),
      filterList_V2: filters?.filter(isLater),
    };
  }

  adaptToVyxData(displays: readonly Display[], { relativeEle }: { relativeEle: Container }): DisplayJSON[] {
    const plain = (display: Display) => [
      isPointShape(display)
        ? display.toPathJSON(relativeEle)
        : (display as Recordable).toJSON(relativeEle, { texture: true }),
    ];
    return displays.flatMap((display) => (OLDER_RECORDS[display.type] ?? plain)(display, relativeEle));
  }
}
