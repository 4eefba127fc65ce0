import { copyData } from '@/common/plain-data';
import type { PlainRecord } from '@/common/records';
import type { Point } from '../../geometry/types';
import type { DisplayJSON, DisplayPatch } from '../../vocab/display-json';
import { DisplayType, type ViewType } from '../../vocab/display-types';
import { settled } from '../display';
import type { BitmapDisplay } from './bitmap-display';
import { type ImageAttributes, neutralImageAttributes } from './image-attributes';

export type BitmapRecord = DisplayJSON &
  ImageAttributes & {
    type: typeof DisplayType.BITMAP;
    /** The picture as it was loaded. Empty in records without pictures. */
    base64: string;
    width: number;
    height: number;
    /** The picture's size without the display's scale. */
    originWidth: number;
    originHeight: number;
    dpi: { dpiX: number; dpiY: number };
    isFill: boolean;
    /** In the picture's own coordinates. */
    mask: DisplayJSON | null;
    modifyData: PlainRecord;
    /** The strength that was first chosen for the picture. */
    originAutoAdjust: number | null;
    /** Ink channels in addition to the colours, such as white. */
    extraChannels?: unknown;
  };

export type BitmapPatch = Partial<Omit<BitmapRecord, 'mask'>> & {
  mask?: DisplayPatch | null;
  viewType?: ViewType;
  /** Runs all effects, even if nothing has changed. */
  forceUpdate?: boolean;
};

const MM_PER_INCH = 25.4;

/** The fields of a picture's record, except the common ones, the mask and the picture itself. */
export function bitmapFields(bitmap: BitmapDisplay, scale: Point) {
  const { width: originWidth, height: originHeight } = bitmap.getLocalBounds();
  const names = Object.keys(neutralImageAttributes()) as (keyof ImageAttributes)[];
  const attributes = Object.fromEntries(names.map((name) => [name, copyData(bitmap[name])]));
  const { isFill, modifyData, originAutoAdjust, extraChannels } = bitmap;
  return {
    ...(attributes as ImageAttributes),
    type: DisplayType.BITMAP,
    width: settled(scale.x * originWidth),
    height: settled(scale.y * originHeight),
    originWidth,
    originHeight,
    dpi: { dpiX: MM_PER_INCH / scale.x, dpiY: MM_PER_INCH / scale.y },
    isFill,
    modifyData: copyData(modifyData),
    originAutoAdjust,
    ...(extraChannels === undefined ? {} : { extraChannels: copyData(extraChannels) }),
  };
}

/** The original's size according to the record, however many pixels are stored. */
export function statedSize({ originWidth, originHeight, width, height, scale }: BitmapPatch) {
  const sizes = [
    { width: originWidth, height: originHeight },
    {
      width: Number(width) / Math.abs(scale?.x ?? Number.NaN),
      height: Number(height) / Math.abs(scale?.y ?? Number.NaN),
    },
  ];
  return sizes.find((size): size is { width: number; height: number } =>
    [size.width, size.height].every((side) => Number.isFinite(side) && side! > 0),
  );
}
